import type { Layer } from '../../../document/records/layer-types.ts'

/** New layers stand below the cameras and adjustment layers at the top of the stack. */
export function firstContentIndex(layers: readonly Layer[]): number {
  const index = layers.findIndex(({ type, adjustment }) => type !== 'camera' && adjustment !== true)
  return index < 0 ? layers.length : index
}
