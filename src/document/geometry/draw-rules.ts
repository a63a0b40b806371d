import type { Composition } from '../records/document-types.ts'
import type { Layer } from '../records/layer-types.ts'
import { isSoloMuted } from '../records/solo-and-lock.ts'
import { hasReached } from '../records/time-reached.ts'

export function isLayerActiveAt(layer: Layer, t: number): boolean {
  return hasReached(t, layer.inPoint) && !hasReached(t, layer.outPoint)
}

/** What uses a layer as its matte uses the pieces that were cut from it, too. */
function servesAsMatte({ id, cutGroup }: Layer, { layers }: Composition): boolean {
  return layers.some(({ id: userId, matteLayerId }) => {
    if (!matteLayerId || userId === id) return false
    return (
      matteLayerId === id ||
      (cutGroup !== undefined && layers.find((other) => other.id === matteLayerId)?.cutGroup === cutGroup)
    )
  })
}

/** Whether the layer shows in the picture, itself or as a matte, so that it can be picked and has handles. */
export function isLayerDrawn(layer: Layer, comp?: Composition): boolean {
  if (!comp) return layer.visible
  if (isSoloMuted(layer, comp.layers)) return false
  return layer.visible || servesAsMatte(layer, comp)
}

/** Whether the composition inside this layer may be drawn as part of the composition around it. */
export function isContinuousRasterPrecomp(layer: Layer, comp?: Composition): boolean {
  if (layer.props.type !== 'precomp' || !layer.continuousRaster || layer.adjustment) return false
  if (layer.props.precomp.holdsSource) return false
  if (!comp) return true
  return !comp.layers.some(
    (other) =>
      other.id !== layer.id &&
      (stencilsWithLayer(other, layer.id) || (!layer.visible && other.matteLayerId === layer.id)),
  )
}

function stencilsWithLayer(layer: Layer, stencilId: string): boolean {
  return layer.effects.some(
    (effect) => effect.enabled && effect.effectId === 'stencil' && effect.params['stencilLayer']?.value === stencilId,
  )
}
