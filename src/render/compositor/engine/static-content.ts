import { getEffectDefinition } from '../../../document/effects/effect-definitions.ts'
import { isPinnedToTrackers } from '../../../document/geometry/corner-pin-trackers.ts'
import { isAnimatedProperty } from '../../../document/records/discrete-properties.ts'
import type { EffectInstance, Layer, LayerType } from '../../../document/records/layer-types.ts'
import type { AnimatedProperty } from '../../../document/records/property-types.ts'
import type { LayerState } from '../../content/raster/layer-job.ts'
import { readsLayers } from './effect-lists.ts'

/** Each frame of a film has one picture of its footage, however long the shutter is open. */
const STILL_TYPES: ReadonlySet<LayerType> = new Set(['shape', 'solid', 'text', 'precomp', 'image', 'video'])
const MAX_DEPTH = 16

/** Whether the layer's picture, apart from its place, is the same at all times of one frame. */
export function isStaticContent({ layer, effects }: LayerState): boolean {
  if (!STILL_TYPES.has(layer.type) || isAnimated(layer.props) || effects.some(readsLayers)) return false
  const applied = new Set(effects.map(({ instanceId }) => instanceId))
  return !layer.effects.some((effect) => effect.enabled && applied.has(effect.id) && isDynamicEffect(effect))
}

/** Records of the document are replaced, never changed. Some hold long paths or thousands of tracked points. */
const knownProperties = new WeakMap<object, readonly AnimatedProperty[]>()

/** The properties within a record that have keyframes or modifiers. */
export function animatedProperties(record: object): readonly AnimatedProperty[] {
  let known = knownProperties.get(record)
  if (known === undefined) {
    const found: AnimatedProperty[] = []
    collectAnimated(record, 0, found)
    knownProperties.set(record, (known = found))
  }
  return known
}

function collectAnimated(value: unknown, depth: number, found: AnimatedProperty[]): void {
  if (typeof value !== 'object' || value === null || depth > MAX_DEPTH) return
  if (!isAnimatedProperty(value)) for (const member of Object.values(value)) collectAnimated(member, depth + 1, found)
  else if (isFilled(value.keyframes) || isFilled(value.modifiers)) found.push(value)
}

export function isAnimated(record: object): boolean {
  return animatedProperties(record).length > 0
}

function isFilled(list: unknown): boolean {
  return Array.isArray(list) && list.length > 0
}

/** Whether the effect may give another picture at another time. */
export function isDynamicEffect(effect: EffectInstance): boolean {
  return followsTime(effect) || hasAnimatedParams(effect)
}

/** Whether the same parameters give another picture at another time. */
export function followsTime(effect: EffectInstance): boolean {
  const definition = getEffectDefinition(effect)
  if (definition?.timeDriven || definition?.timeEffect || definition?.textOnly) return true
  return effect.effectId === 'particle-emitter' || effect.effectId === 'audio-spectrum'
}

function hasAnimatedParams(effect: EffectInstance): boolean {
  if (isPinnedToTrackers(effect)) return true
  return Object.values(effect.params).some(({ keyframes, modifiers }) => isFilled(keyframes) || isFilled(modifiers))
}

/** Whether an enabled effect gives another picture at another time of the shutter. */
export function hasAnimatedEffects({ effects }: Layer): boolean {
  return effects.some(
    (effect) => effect.enabled && (getEffectDefinition(effect)?.timeDriven || hasAnimatedParams(effect)),
  )
}
