import { getEffectDefinition } from '../../../document/effects/effect-definitions.ts'
import { initialParamState } from '../../../document/effects/pseudo-effects.ts'
import { staticProperty } from '../../../document/layers/layer-factory.ts'
import { syncPseudoVector3DParams } from '../../../document/layers/pseudo-points-3d.ts'
import { isMeshWarpParamId } from '../../../document/paths/mesh-warp-grid.ts'
import type { Composition } from '../../../document/records/document-types.ts'
import { isVariableAxisParamId, TEXT_ANIMATOR_EFFECT_IDS } from '../../../document/records/font-axis-params.ts'
import type { EffectInstance, Layer } from '../../../document/records/layer-types.ts'
import { isSoloMuted } from '../../../document/records/solo-and-lock.ts'
import { changeLayer } from '../layer-change.ts'
import { centreEffectParams, newLayerLike, resetShapeProps } from '../properties/default-values.ts'
import { pinnedGroupOf, resetPinnedGroup } from '../properties/pinned-groups.ts'
import { plainRecord } from '../working-copy.ts'
import { puppetPins, writePinPosition } from './puppet-pins.ts'

interface EffectResetActions {
  /** Gives effects their first settings again, and groups of the layer's own properties theirs. */
  resetEffects: (layerId: string, ids: readonly string[]) => void
}

function resetGroup(layer: Layer, comp: Composition, id: string) {
  const group = pinnedGroupOf(id)
  if (group === 'shape' && layer.type === 'shape') resetShapeProps(layer, comp)
  else if (group) resetPinnedGroup(layer, newLayerLike(layer, comp), group)
}

/** What effects keep beside the parameters of their definition. */
function resetExtraParams(layer: Layer, effect: EffectInstance, time: number) {
  if (effect.effectId === 'puppet') {
    for (const { id, restX, restY } of puppetPins(effect)) {
      writePinPosition(layer, effect, id, { x: restX, y: restY }, time)
    }
  }
  // Its grid is laid over what the layer shows now.
  if (effect.effectId === 'mesh-warp') delete effect.params['meshData']
  for (const paramId of Object.keys(effect.params)) {
    if (effect.effectId === 'mesh-warp' && isMeshWarpParamId(paramId)) delete effect.params[paramId]
    if (TEXT_ANIMATOR_EFFECT_IDS.has(effect.effectId) && isVariableAxisParamId(paramId)) {
      effect.params[paramId] = staticProperty(0)
    }
  }
}

function resetEffect(layer: Layer, comp: Composition, effect: EffectInstance, time: number) {
  const plainEffect = plainRecord(effect)
  const definition = effect.locked ? undefined : getEffectDefinition(plainEffect)
  if (!definition) return
  const params = definition.params.filter(({ id }) => id !== 'meshData' || !plainEffect.params[id])
  const fresh = Object.fromEntries(params.map((param) => [param.id, initialParamState(param)]))
  Object.assign(effect.params, centreEffectParams(plainRecord(layer), plainRecord(comp), effect.effectId, fresh, time))
  resetExtraParams(layer, effect, time)
}

export const effectResetActions: EffectResetActions = {
  resetEffects: (layerId, ids) =>
    changeLayer(layerId, (layer, comp, { currentTime }) => {
      if (isSoloMuted(plainRecord(layer), plainRecord(comp).layers)) return
      for (const id of ids) resetGroup(layer, comp, id)
      for (const effect of layer.effects) if (ids.includes(effect.id)) resetEffect(layer, comp, effect, currentTime)
      syncPseudoVector3DParams(layer)
    }),
}
