/** The colour of a property's value: keyframes and modifiers each have their own, and so have both together. */
export function valueStateClass(isAnimated: boolean, isModified: boolean): string {
  if (isAnimated && isModified) return 'text-prop-value-animated-modified'
  if (isModified) return 'text-prop-value-modified'
  return isAnimated ? 'text-prop-value-animated' : 'text-prop-value'
}

/** The same for the toggle icon of a property row, which is muted while nothing is set. */
export function valueStateIconClass(isAnimated: boolean, isModified: boolean): string {
  return isAnimated || isModified ? valueStateClass(isAnimated, isModified) : 'text-muted-icon'
}
