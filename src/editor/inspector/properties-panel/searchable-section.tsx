import { useContext, type ReactNode } from 'react'
import { classNames } from '../../kit/class-names.ts'
import { CollapsibleGroup, CollapsibleSection, type CollapsibleSectionProps } from '../../kit/panel/sections.tsx'
import { PropertySearchContext, useSearchMatch } from '../../properties/rows/property-search.ts'
import styles from './searchable-section.module.css'

interface SearchableSectionProps extends CollapsibleSectionProps {
  /** What is in it. A search that finds none of these hides the section; one that does shows it open. */
  searchLabels?: readonly string[]
}

/** A section of the properties panel, which follows the panel's search. */
export function SearchableSection({ searchLabels = [], open, bodyClassName, ...section }: SearchableSectionProps) {
  const isSearching = useContext(PropertySearchContext) !== ''
  if (!useSearchMatch(...searchLabels)) return null
  return (
    <CollapsibleSection
      {...section}
      open={open || isSearching}
      bodyClassName={classNames(styles.body, bodyClassName)}
    />
  )
}

interface SearchableGroupProps {
  title: string
  open: boolean
  onToggle: () => void
  searchLabels?: readonly string[]
  children?: ReactNode
}

/** The same for a heading within a section. */
export function SearchableGroup({ searchLabels = [], open, ...group }: SearchableGroupProps) {
  const isSearching = useContext(PropertySearchContext) !== ''
  if (!useSearchMatch(...searchLabels)) return null
  return <CollapsibleGroup {...group} open={open || isSearching} />
}
