import { createContext, useContext } from 'react'

/** What the panel around is searched for, trimmed and in lower case. */
export const PropertySearchContext = createContext('')

export function matchesPropertySearch(label: string, query: string): boolean {
  return query === '' || label.toLowerCase().includes(query)
}

/** Whether the search leaves a line with this label, or with one of several, in view. */
export function useSearchMatch(...labels: readonly string[]): boolean {
  const query = useContext(PropertySearchContext)
  return query === '' || labels.some((label) => matchesPropertySearch(label, query))
}
