import type { Steps } from '../../../base/cooperative-tasks.ts'
import { EffectRegistry } from '../../../document/effects/effect-registry.ts'
import type { EffectPass, ParamCondition, PassUniforms } from '../../../document/effects/effect-types.ts'
import type { EvaluatedEffect } from '../../../document/records/evaluated-types.ts'
import { numberParam } from '../../../document/records/number-param.ts'
import { MINIMAX_REACH_PASSES } from '../../effects/shaders/minimax-shaders.ts'
import type { RenderTarget } from '../../gpu/gpu-types.ts'
import { type EngineContext, type FrameTargets, withTargets } from '../engine/engine-context.ts'
import type { MapLayerInfo } from '../engine/engine-parts.ts'
import { lengthScale } from '../engine/layer-space.ts'
import { asDisplayColors } from '../engine/working-colors.ts'
import { tightenAlphaRect } from './alpha-bounds.ts'
import type { EffectJob } from './effect-job.ts'
import { drawWithSoftEdges } from './map-edges.ts'

/** What a pass reads of other layers. */
export interface PassMaps {
  map: { target: RenderTarget; info: MapLayerInfo } | null
  secondary: RenderTarget | null
  placements: WebGLTexture | null
}

/** Null when a layer that the pass can't do without isn't there. */
export function* drawPassMaps(
  engine: EngineContext,
  own: FrameTargets,
  { effect, job }: EffectJob,
  pass: EffectPass,
): Steps<PassMaps | null> {
  const { maps } = engine.parts
  const { mapLayerParam, secondaryMapLayer: second, pathPlacementParam: guide } = pass
  const layerIn = (param: string) => String(typeof effect.params[param] === 'string' ? effect.params[param] : '')
  let map: PassMaps['map'] = null
  if (mapLayerParam && isOpen(effect, pass.mapLayerGate)) {
    map = yield* maps.render(layerIn(mapLayerParam), job, pass.mapLayerPositionIndependent)
  }
  if (mapLayerParam && !map && !pass.mapLayerOptional) return null
  if (map) map = yield* finishMap(engine, own, effect, pass, map, lengthScale(engine.scope, job.state))
  const other = second && isOpen(effect, second.gate) ? yield* maps.render(layerIn(second.param), job) : null
  const numbers = other && asDisplayColors(engine, own, other.target)
  return {
    map,
    secondary: numbers,
    placements: guide ? maps.placements(layerIn(guide), effect.params, job) : null,
  }
}

function isOpen({ effectId, params }: EvaluatedEffect, gate: ParamCondition | undefined): boolean {
  if (!gate) return true
  const standard = EffectRegistry.get(effectId)?.params.find(({ id }) => id === gate.param)?.default
  return Math.round(numberParam(params, gate.param, typeof standard === 'number' ? standard : 0)) === gate.equals
}

function* finishMap(
  engine: EngineContext,
  own: FrameTargets,
  { params }: EvaluatedEffect,
  pass: EffectPass,
  { target, info }: NonNullable<PassMaps['map']>,
  resScale: number,
): Steps<PassMaps['map']> {
  const isNumbers = pass.mapLayerNumbers?.(params) === true
  let map = isNumbers ? asDisplayColors(engine, own, target) : own.take(target)
  const soften = () => {
    if (isNumbers) map = own.replace(map, drawWithSoftEdges(engine, map, own.next()))
  }
  soften()
  const dilation = pass.mapDilateParam ? numberParam(params, pass.mapDilateParam, 0) : 0
  if (dilation > 0) {
    map = own.replace(map, yield* dilate(engine, map, dilation, resScale))
    soften()
  }
  if (!pass.mapLayerTightRect) return { target: map, info }
  return { target: map, info: { ...info, rect: yield* tightenAlphaRect(engine, map, info.rect) } }
}

/** Widens colour and alpha to all sides, by composition pixels. */
function dilate(engine: EngineContext, map: RenderTarget, radius: number, resScale: number): Steps<RenderTarget> {
  return withTargets(engine, function* (own) {
    const { width, height } = engine.scope
    let current = map
    for (const { key, glsl, uniforms, isNeutral } of MINIMAX_REACH_PASSES) {
      if (isNeutral?.({ radius })) continue
      yield
      const slots = uniforms({ radius }, width, height, 0)
      slots[11] = resScale
      const output = own.next()
      engine.pass(output, `fx-${key}`, glsl, slots, [current.texture])
      current = own.replace(current, output)
    }
    return current
  })
}

export function setMapSlots(uniforms: PassUniforms, pass: EffectPass, { map, secondary, placements }: PassMaps): void {
  const { mapLayerOpacitySlot, mapLayerRectSlot, pathPlacementFlagSlot, secondaryMapLayer } = pass
  if (map && mapLayerOpacitySlot !== undefined) uniforms[mapLayerOpacitySlot] = map.info.opacity
  if (mapLayerRectSlot !== undefined) {
    const { x, y, w, h } = map?.info.rect ?? { x: 0, y: 0, w: 0, h: 0 }
    uniforms.set([x, y, w, h], mapLayerRectSlot)
  }
  if (pathPlacementFlagSlot !== undefined) uniforms[pathPlacementFlagSlot] = placements ? 1 : 0
  if (secondaryMapLayer) {
    const { flagsSlot, availableBit } = secondaryMapLayer
    const flags = Math.round(uniforms[flagsSlot]!) & ~availableBit
    uniforms[flagsSlot] = secondary ? flags | availableBit : flags
  }
}
