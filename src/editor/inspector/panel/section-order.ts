import { readJsonSetting, writeJsonSetting } from '../../../base/settings-storage.ts'
import { INSPECTOR_SECTIONS, type InspectorSectionId } from '../../state/dock/dock-panels.ts'

const STORAGE_KEY = 'quorvel:inspector-order'

/** Where a dragged section is dropped: before another one, or after the last. */
export type SectionDropTarget = InspectorSectionId | '__end'

/** The user's order. Sections that it doesn't know yet stand next to the one that precedes them by default. */
export function completeSectionOrder(stored: unknown): InspectorSectionId[] {
  if (!Array.isArray(stored)) return [...INSPECTOR_SECTIONS]
  const known = stored.filter((id): id is InspectorSectionId => INSPECTOR_SECTIONS.includes(id as InspectorSectionId))
  const order = [...new Set(known)]
  INSPECTOR_SECTIONS.forEach((id, index) => {
    if (order.includes(id)) return
    const before = INSPECTOR_SECTIONS.slice(0, index).findLast((other) => order.includes(other))
    order.splice(before ? order.indexOf(before) + 1 : 0, 0, id)
  })
  return order
}

export const readSectionOrder = (): InspectorSectionId[] => readJsonSetting(STORAGE_KEY, completeSectionOrder)
export const storeSectionOrder = (order: readonly InspectorSectionId[]): void => writeJsonSetting(STORAGE_KEY, order)

export function moveSection(
  order: readonly InspectorSectionId[],
  moved: InspectorSectionId,
  target: SectionDropTarget,
): readonly InspectorSectionId[] {
  if (moved === target) return order
  const others = order.filter((id) => id !== moved)
  const place = target === '__end' ? others.length : others.indexOf(target)
  return others.toSpliced(place, 0, moved)
}

/** What a click on a section's header leaves open. The last one counts where only one may be open. */
export function toggleSection(
  open: readonly InspectorSectionId[],
  clicked: InspectorSectionId,
  isMultiple: boolean,
): readonly InspectorSectionId[] {
  if (!isMultiple) return open.at(-1) === clicked ? [] : [clicked]
  return open.includes(clicked) ? open.filter((id) => id !== clicked) : [...open, clicked]
}
