import { interpolateKeyframes } from '../../../document/evaluation/keyframe-interpolation.ts'
import { type OverlayMapper, overlayMapperForLayer } from '../../../document/layers/overlay-mapper.ts'
import type { Composition } from '../../../document/records/document-types.ts'
import type { EffectInstance, Layer } from '../../../document/records/layer-types.ts'
import { isVec2 } from '../../../document/records/value-predicates.ts'
import { type PinMove, puppetPins } from '../../state/actions/puppet-pins.ts'
import { findLayer, getActiveComp } from '../../state/document-lookups.ts'
import { editorStore } from '../../state/editor-store.ts'
import { isLayerEditable } from '../drawing/selected-effects.ts'

/** The layer that the pin tool works on. */
export interface PuppetTarget {
  layer: Layer
  /** Null until the first pin. */
  effectId: string | null
  /** Where they are now, in the layer's own pixels. */
  pins: readonly PinMove[]
  mapper: OverlayMapper
}

/** The last of the selected layers, while it shows and its pins are free to change. */
export function puppetTarget(comp: Composition, selectedIds: readonly string[], time: number): PuppetTarget | null {
  const layer = findLayer(comp, selectedIds.at(-1))
  if (!layer || !isLayerEditable(comp, layer, time)) return null
  const effect = layer.effects.find(({ effectId }) => effectId === 'puppet')
  if (effect?.locked) return null
  const mapper = overlayMapperForLayer(comp, layer, time)
  return { layer, effectId: effect?.id ?? null, pins: effect ? pinsAt(effect, time) : [], mapper }
}

function pinsAt(effect: EffectInstance, time: number): PinMove[] {
  return puppetPins(effect).flatMap(({ id }) => {
    const pos = interpolateKeyframes(effect.params[id]!, time)
    return isVec2(pos) ? [{ id, pos }] : []
  })
}

export function currentPuppetTarget(): PuppetTarget | null {
  const { project, selectedLayerIds, currentTime } = editorStore.getState()
  const comp = getActiveComp(project)
  return comp && puppetTarget(comp, selectedLayerIds, currentTime)
}
