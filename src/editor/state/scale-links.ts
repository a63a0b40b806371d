import type { EditorStoreState } from './editor-store-types.ts'

export const SCALE_PATH = 'transform.scale'

/** Whether the axes of a property can be edited as one. */
export function isScaleLinkPath(path: string): boolean {
  return path === SCALE_PATH || path === 'props.shape.size'
}

export function scaleLinkKey(layerId: string, path: string): string {
  return path === SCALE_PATH ? layerId : `${layerId}:${path}`
}

export function isScaleLinked(
  state: Pick<EditorStoreState, 'scaleUnlinkedIds'>,
  layerId: string,
  path: string,
): boolean {
  return isScaleLinkPath(path) && !state.scaleUnlinkedIds.includes(scaleLinkKey(layerId, path))
}

/** Copies can be edited axis by axis like their sources. `newIds` leads from the sources to the copies. */
export function copyScaleLinks(
  draft: Pick<EditorStoreState, 'scaleUnlinkedIds'>,
  newIds: ReadonlyMap<string, string>,
): void {
  const copied = draft.scaleUnlinkedIds.flatMap((key) => {
    const [layerId = ''] = key.split(':')
    const copyId = newIds.get(layerId)
    return copyId ? key.replace(layerId, copyId) : []
  })
  if (copied.length > 0) draft.scaleUnlinkedIds = [...draft.scaleUnlinkedIds, ...copied]
}
