import type { Steps } from '../../../base/cooperative-tasks.ts'
import { EffectRegistry } from '../../../document/effects/effect-registry.ts'
import type { EvaluatedEffect } from '../../../document/records/evaluated-types.ts'
import { numberParam } from '../../../document/records/number-param.ts'
import { OCIO_EFFECT_IDS } from '../../effects/catalogue/lut-and-ocio.ts'
import type { RenderTarget } from '../../gpu/gpu-types.ts'
import { intersectPixels } from '../../gpu/pixel-rect.ts'
import { currentLutFiles } from '../color/color-providers.ts'
import { scaledSize } from '../engine/buffer-space.ts'
import { type EngineContext, withTargets } from '../engine/engine-context.ts'
import type { EffectRenderer } from '../engine/engine-parts.ts'
import { lengthScale } from '../engine/layer-space.ts'
import { penMaskRaster } from '../engine/track-mattes.ts'
import { runMatte } from '../passes/matte-pass.ts'
import { drawBlurMap, drawLensBlur } from './blur-effects.ts'
import { drawDither } from './dither-diffusion.ts'
import { type DrawEffect, type EffectJob, shownPixels } from './effect-job.ts'
import { runEffectPasses } from './effect-passes.ts'
import { drawParticleField } from './particle-field-layers.ts'
import { isShownLater } from './pass-regions.ts'
import { drawTuringPattern } from './turing-effect.ts'

/** How an effect is drawn; null when it has nothing to do with pictures, or isn't known. */
export function drawingOf({ effectId }: EvaluatedEffect): DrawEffect | null {
  const special = SPECIAL_EFFECTS.get(effectId)
  if (special) return special
  const hasPasses = (EffectRegistry.get(effectId)?.passes.length ?? 0) > 0
  return hasPasses ? runEffectPasses : null
}

/** All masks of a layer work together, where the first one stands. */
function drawMasks(engine: EngineContext, effectJob: EffectJob): Steps<RenderTarget | null> {
  return withTargets(engine, function* (own) {
    yield* []
    const { input, index, job } = effectJob
    const { effects } = job.state
    if (effects.findIndex(({ effectId }) => effectId === 'mask') !== index) return null
    const masks = effects.filter(({ effectId }) => effectId === 'mask')
    const mask = penMaskRaster(engine, job.state, masks)
    if (!mask) return null
    const output = own.next()
    const kept = isShownLater(effectJob) ? input.drawn : intersectPixels(input.drawn, mask.region)
    const region = intersectPixels(kept, shownPixels(effectJob))
    runMatte(engine.pass, { layer: input, matte: mask.texture, output, region })
    return output
  })
}

function drawColorTransform(engine: EngineContext, effectJob: EffectJob): Steps<RenderTarget | null> {
  return withTargets(engine, function* (own) {
    yield* []
    const { effect, input } = effectJob
    const mix = Math.min(1, Math.max(0, numberParam(effect.params, 'mix', 100) / 100))
    const { color } = engine.parts
    const transform = mix > 0 ? color.effectTransform(effect.effectId, effect.params, currentLutFiles() ?? []) : null
    if (!transform) return null
    const output = own.next()
    color.runEffect(transform, input.drawnTexture, output, mix, intersectPixels(input.drawn, shownPixels(effectJob)))
    return output
  })
}

const byPart =
  (rendererOf: (engine: EngineContext) => EffectRenderer): DrawEffect =>
  (engine, { input, effect, job, index }) =>
    rendererOf(engine)(input, effect, job, index)

function drawGlow(engine: EngineContext, effectJob: EffectJob): Steps<RenderTarget | null> {
  const { input, effect, job } = effectJob
  const { scope, parts } = engine
  const resScale = lengthScale(scope, job.state)
  const shown = shownPixels(effectJob)
  const { blendsLight } = parts.color
  return parts.renderers.glow.render({ input, shown, params: effect.params, resScale, blendsLight })
}

function* drawDistanceToEdge(engine: EngineContext, { input, effect, job }: EffectJob): Steps<RenderTarget | null> {
  const { distanceToEdge } = engine.parts.renderers
  const { padOffset, resScale } = engine.scope
  const { width: w, height: h } = scaledSize(job.drawn, resScale)
  const frame = { x: padOffset?.x ?? 0, y: padOffset?.y ?? 0, w, h }
  return yield* distanceToEdge.render({
    ...{ input, params: effect.params, frame },
    resScale: lengthScale(engine.scope, job.state),
  })
}

const SPECIAL_EFFECTS: ReadonlyMap<string, DrawEffect> = new Map<string, DrawEffect>([
  ['mask', drawMasks],
  ...[...OCIO_EFFECT_IDS].map((id): [string, DrawEffect] => [id, drawColorTransform]),
  ['audio-spectrum', byPart(({ parts }) => parts.spectra.render)],
  ['puppet', byPart(({ parts }) => parts.deformations.puppet)],
  ['mesh-warp', byPart(({ parts }) => parts.deformations.meshWarp)],
  ['sand', drawParticleField],
  ['dither', drawDither],
  ['glow', drawGlow],
  ['distance-to-edge', drawDistanceToEdge],
  ['lens-blur', drawLensBlur],
  ['blur-map', drawBlurMap],
  ['turing-pattern', drawTuringPattern],
])
