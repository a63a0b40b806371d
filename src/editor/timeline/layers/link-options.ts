import type { ReactNode } from 'react'

/** A layer that another can be linked to. */
export interface LinkOption {
  value: string
  label: string
  icon?: ReactNode
  /** The ways of linking to it. One with children can't be chosen itself. */
  children?: readonly LinkOption[]
  /** The button shows a child with the label of its parent alone. */
  standalone?: boolean
}

export function holdsValue(option: LinkOption, value: string): boolean {
  return option.children ? option.children.some((child) => child.value === value) : option.value === value
}

/** What the closed picker says. */
export function chosenLabel(options: readonly LinkOption[], value: string, placeholder: string): string {
  const option = options.find((candidate) => holdsValue(candidate, value))
  const child = option?.children?.find((candidate) => candidate.value === value)
  if (!option) return placeholder
  return child && !child.standalone ? `${option.label} · ${child.label}` : option.label
}
