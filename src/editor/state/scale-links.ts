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
