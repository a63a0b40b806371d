/** The id of an effect, as text. */
export const EFFECT_DRAG_TYPE = 'application/x-ostrel-effect'
/** There as well when the effect works on sound only; the data can't be read before the drop. */
export const AUDIO_EFFECT_DRAG_TYPE = 'application/x-ostrel-effect-audio'
/** A JSON list of `ProjectItemRef`. */
export const PROJECT_ITEM_DRAG_TYPE = 'application/x-ostrel-project-item'
/** A JSON list of the ids of all dragged items, where folders are among them. */
export const PROJECT_FOLDERS_DRAG_TYPE = 'application/x-ostrel-project-folders'
/** What the browser calls files from elsewhere. */
export const FILES_DRAG_TYPE = 'Files'

export interface ProjectItemRef {
  kind: 'asset' | 'comp'
  id: string
}

type DragData = Pick<DataTransfer, 'types' | 'getData'>

export function hasDragType(data: Pick<DragData, 'types'> | null, type: string): boolean {
  return data?.types.includes(type) ?? false
}

function isProjectItem(value: unknown): value is ProjectItemRef {
  const { kind, id } = (value ?? {}) as Partial<Record<string, unknown>>
  return (kind === 'asset' || kind === 'comp') && typeof id === 'string'
}

/** The items of the project panel that are dropped. */
export function readProjectItemDrag(data: DragData | null): ProjectItemRef[] {
  try {
    const items: unknown = JSON.parse(data?.getData(PROJECT_ITEM_DRAG_TYPE) || '[]')
    return Array.isArray(items) ? items.filter(isProjectItem).map(({ kind, id }) => ({ kind, id })) : []
  } catch {
    return []
  }
}

let dragged: readonly ProjectItemRef[] = []

/** For the project panel, when a drag of items starts. */
export function setProjectItemDrag(items: readonly ProjectItemRef[]): void {
  clearProjectItemDrag()
  dragged = items
  window.addEventListener('dragend', clearProjectItemDrag)
  window.addEventListener('drop', clearProjectItemDrag)
}

function clearProjectItemDrag(): void {
  dragged = []
  window.removeEventListener('dragend', clearProjectItemDrag)
  window.removeEventListener('drop', clearProjectItemDrag)
}

/** What is being dragged over a panel, whose data can't be read before the drop. */
export function draggedProjectItems(): readonly ProjectItemRef[] {
  return dragged
}
