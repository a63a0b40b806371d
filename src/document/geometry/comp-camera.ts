import type { Composition } from '../records/document-types.ts'
import type { Layer } from '../records/layer-types.ts'
import { isCameraLayer } from '../records/three-d-switch.ts'

/**
 * Keeps one camera in a composition: the first, on top and from start to end. What followed another one follows it
 * instead. Changes the composition in place, but copies the layers that change.
 */
export function normalizeCompCamera(comp: Composition): void {
  const camera = comp.layers.find(isCameraLayer)
  if (!camera) return
  const dropped = new Set(comp.layers.filter((layer) => layer !== camera && isCameraLayer(layer)).map(({ id }) => id))
  const isRetimed = camera.inPoint !== 0 || camera.outPoint !== comp.duration
  if (dropped.size === 0 && comp.layers[0] === camera && !isRetimed) return
  const kept = withoutDroppedCameras(camera, dropped, null)
  comp.layers = [
    isRetimed ? { ...kept, inPoint: 0, outPoint: comp.duration } : kept,
    ...comp.layers
      .filter((layer) => layer !== camera && !dropped.has(layer.id))
      .map((layer) => withoutDroppedCameras(layer, dropped, camera.id)),
  ]
}

function withoutDroppedCameras(layer: Layer, dropped: ReadonlySet<string>, newParentId: string | null): Layer {
  const losesParent = layer.parentId !== null && dropped.has(layer.parentId)
  const losesMatte = Boolean(layer.matteLayerId) && dropped.has(layer.matteLayerId!)
  if (!losesParent && !losesMatte) return layer
  return { ...layer, ...(losesParent && { parentId: newParentId }), ...(losesMatte && { matteLayerId: null }) }
}
