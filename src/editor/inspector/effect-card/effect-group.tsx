import type { ReactNode } from 'react'
import { effectPartKey, useExpansion } from '../properties-panel/expansion.ts'
import { SearchableGroup } from '../properties-panel/searchable-section.tsx'

interface EffectGroupProps {
  layerId: string
  /** The id of the effect's instance. */
  fxId: string
  /** The end of the key under which the project remembers whether it is open. */
  part: string
  title: string
  labels: readonly string[]
  isOpenAtFirst: boolean
  children: ReactNode
}

/** A heading within an effect's card. */
export function EffectGroup({ layerId, fxId, part, title, labels, isOpenAtFirst, children }: EffectGroupProps) {
  const expansion = useExpansion(effectPartKey(layerId, fxId, part), isOpenAtFirst)
  return (
    <SearchableGroup title={title} searchLabels={labels} {...expansion}>
      {children}
    </SearchableGroup>
  )
}
