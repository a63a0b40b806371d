import type { CSSProperties, ReactNode } from 'react'

export interface SelectOption<Value extends string | number = string> {
  /** Differs between all options of a menu. */
  value: Value
  /** What the search looks in. */
  label: string
  icon?: ReactNode
  /** Starts a new group. */
  separatorBefore?: boolean
  /** Of the label in the list: shows a font family in its own font. */
  style?: CSSProperties
}

/** The options whose label holds the text. Lines stay only between options that came from different groups. */
export function filterOptions<Value extends string | number>(
  options: readonly SelectOption<Value>[],
  search: string,
): readonly SelectOption<Value>[] {
  const text = search.trim().toLowerCase()
  if (!text) return options
  const found: SelectOption<Value>[] = []
  let group = 0
  let lastGroup: number | null = null
  for (const option of options) {
    if (option.separatorBefore) group++
    if (!option.label.toLowerCase().includes(text)) continue
    found.push({ ...option, separatorBefore: lastGroup !== null && lastGroup !== group })
    lastGroup = group
  }
  return found
}
