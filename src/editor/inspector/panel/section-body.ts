export interface SectionBodyProps {
  /** Shown as a panel of its own, not in the inspector. */
  docked: boolean
}
