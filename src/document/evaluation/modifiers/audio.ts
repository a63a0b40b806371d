import { clamp01 } from '../../color/color-conversions.ts'
import { isLayerActiveAt } from '../../geometry/draw-rules.ts'
import type { Asset } from '../../records/document-types.ts'
import { findLayer } from '../../records/layer-lookup.ts'
import type { Layer } from '../../records/layer-types.ts'
import type { AnimatedProperty, AudioModifier } from '../../records/property-types.ts'
import { mediumOf } from '../../records/value-predicates.ts'
import type { PropertyValue, Vec3 } from '../../records/value-types.ts'
import { type EvaluationContext, evaluationHooks, evaluationStatus } from '../evaluation-context.ts'
import { interpolateKeyframes } from '../keyframe-interpolation.ts'
import { layerVolumeGain } from '../layer-volume.ts'
import { markPassing } from '../nested-evaluation.ts'
import { addAmounts } from './axes.ts'
import { settingAt } from './drift.ts'

interface AudioSource {
  layer: Layer
  asset: Asset
  /** The time within the sound. */
  mediaTimeAt: (t: number) => number
}

/** Evaluates a property with its modifiers, which can't be imported here as it evaluates these. */
type Evaluate = (property: AnimatedProperty<number>, t: number, context: EvaluationContext) => number

const SILENCE: Readonly<Vec3> = { x: 0, y: 0, z: 0 }

/** Adds how loud a band of a layer's sound is, or how much of it was heard so far. */
export function applyAudioLevel(
  value: PropertyValue,
  t: number,
  modifier: AudioModifier,
  context: EvaluationContext,
  evaluate: Evaluate,
): PropertyValue {
  const source = audioSourceOf(modifier, context, evaluate)
  if (!source) return value
  const level = modifier.additive ? accumulatedLevel(t, modifier, source, context) : levelNow(t, modifier, source)
  return level === SILENCE ? value : addAmounts(value, modifier.axis, level.x, level.y, level.z)
}

/** Retimings that are being evaluated. One that follows its own sound hears it as its keyframes have it. */
const runningRetimings = new Set<AnimatedProperty>()

function retimedAt(retiming: AnimatedProperty<number>, t: number, context: EvaluationContext, evaluate: Evaluate) {
  if (runningRetimings.has(retiming)) return interpolateKeyframes(retiming, t)
  runningRetimings.add(retiming)
  try {
    return evaluate(retiming, t, context)
  } finally {
    runningRetimings.delete(retiming)
  }
}

function audioSourceOf({ layerId }: AudioModifier, context: EvaluationContext, evaluate: Evaluate): AudioSource | null {
  const { comp, assets } = context
  const layer = assets && findLayer(comp, layerId)
  if (!layer) return null
  const medium = mediumOf(layer)
  const asset = medium && assets.find(({ id }) => id === medium.assetId)
  if (!asset) return null
  const { timeRemap, startTime } = medium
  const around = { ...context, targetLayer: layer, targetPath: `props.${layer.type}.timeRemap` }
  const mediaTimeAt = (t: number) =>
    timeRemap ? Math.max(0, retimedAt(timeRemap, t, around, evaluate)) : t - layer.inPoint + startTime
  return { layer, asset, mediaTimeAt }
}

/** From 0 to 1; 0 while the layer is silent or its sound is still being analysed. */
function audioLevelAt(t: number, modifier: AudioModifier, source: AudioSource): number {
  const { layer, asset } = source
  const gain = layerVolumeGain(layer, t)
  const { audio } = evaluationHooks
  if (gain === null || !audio) return 0
  const [low, high] = bandOf(modifier)
  const averageTime = Math.max(0, settingAt(modifier.averageTime, t)) / 1000
  return clamp01(
    audio.averagedBandLevel(asset.id, asset.objectUrl, low, high, source.mediaTimeAt(t), averageTime) * gain,
  )
}

function bandOf({ freqLow, freqHigh }: AudioModifier): [low: number, high: number] {
  return freqLow < freqHigh ? [freqLow, freqHigh] : [freqHigh, freqLow]
}

/** Marks the frame as one to draw again when the analysis isn't ready. Call it once a level was asked for. */
function isAnalysed(modifier: AudioModifier, { asset }: AudioSource): boolean {
  const [low, high] = bandOf(modifier)
  const isReady = evaluationHooks.audio?.isBandReady(asset.id, low, high) ?? true
  if (!isReady) {
    evaluationStatus.pendingAudio = true
    markPassing()
  }
  return isReady
}

function levelVector(level: number, t: number, { axis, multiplier, multiplierY, multiplierZ }: AudioModifier): Vec3 {
  if (level === 0) return SILENCE
  const factor = settingAt(multiplier, t)
  const isUnlinked = axis === 'unlinked'
  return {
    x: level * factor,
    y: level * (isUnlinked ? settingAt(multiplierY, t, factor) : factor),
    z: level * (isUnlinked ? settingAt(multiplierZ, t, factor) : factor),
  }
}

function levelNow(t: number, modifier: AudioModifier, source: AudioSource): Vec3 {
  if (!isLayerActiveAt(source.layer, t)) return SILENCE
  const level = audioLevelAt(t, modifier, source)
  isAnalysed(modifier, source)
  return levelVector(level, t, modifier)
}

/** What was heard from the start up to each step: x, y and z by turns. */
interface RunningSum {
  layer: Layer
  asset: Asset
  start: number
  sums: number[]
}

const STEPS_PER_SECOND = 240

/** A later time goes on from where an earlier one ended, until the sound or the modifier changes. */
const runningSums = new WeakMap<AudioModifier, RunningSum>()

function runningSumOf(modifier: AudioModifier, { layer, asset }: AudioSource, start: number): number[] {
  const known = runningSums.get(modifier)
  if (known && known.layer === layer && known.asset === asset && known.start === start) return known.sums
  const sums = [0, 0, 0]
  runningSums.set(modifier, { layer, asset, start, sums })
  return sums
}

function accumulatedLevel(t: number, modifier: AudioModifier, source: AudioSource, context: EvaluationContext): Vec3 {
  const start = Math.max(0, source.layer.inPoint, context.targetLayer?.inPoint ?? 0)
  const end = Math.min(t, source.layer.outPoint)
  if (end <= start) return SILENCE
  audioLevelAt(start, modifier, source)
  if (!isAnalysed(modifier, source)) {
    runningSums.delete(modifier)
    return SILENCE
  }
  const levelAt = (time: number) => levelVector(audioLevelAt(time, modifier, source), time, modifier)
  const sums = runningSumOf(modifier, source, start)
  const steps = (end - start) * STEPS_PER_SECOND
  const whole = Math.floor(steps)
  for (let step = sums.length / 3 - 1; step < whole; step++) {
    const { x, y, z } = levelAt(start + step / STEPS_PER_SECOND)
    const before = step * 3
    sums.push(
      sums[before]! + x / STEPS_PER_SECOND,
      sums[before + 1]! + y / STEPS_PER_SECOND,
      sums[before + 2]! + z / STEPS_PER_SECOND,
    )
  }
  const rest = (steps - whole) / STEPS_PER_SECOND
  const { x, y, z } = levelAt(start + whole / STEPS_PER_SECOND)
  const at = whole * 3
  return { x: sums[at]! + x * rest, y: sums[at + 1]! + y * rest, z: sums[at + 2]! + z * rest }
}
