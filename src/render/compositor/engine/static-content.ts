import { getEffectDefinition } from '../../../document/effects/effect-definitions.ts'
import { isPinnedToTrackers } from '../../../document/geometry/corner-pin-trackers.ts'
import { activeCameraLayer } from '../../../document/layers/camera-settings.ts'
import { isAnimatedProperty } from '../../../document/records/discrete-properties.ts'
import type { Composition } from '../../../document/records/document-types.ts'
import type { EffectInstance, Layer, LayerType } from '../../../document/records/layer-types.ts'
import type { AnimatedProperty } from '../../../document/records/property-types.ts'
import { isLayer3D } from '../../../document/records/three-d-switch.ts'
import type { LayerJob, LayerState } from '../../content/raster/layer-job.ts'
import { readsLayers } from './effect-lists.ts'

/** Each frame of a film has one picture of its footage, however long the shutter is open. */
const STILL_TYPES: ReadonlySet<LayerType> = new Set(['shape', 'solid', 'text', 'precomp', 'image', 'video'])
/** These show nothing of other layers or compositions. */
const SINGLE_TYPES: ReadonlySet<LayerType> = new Set(['shape', 'solid', 'text', 'image', 'camera'])
const MAX_DEPTH = 16

/** Whether the layer's picture, apart from its place, is the same at all times of one frame. */
export function isStaticContent(state: LayerState): boolean {
  return !state.effects.some(readsLayers) && hasStaticSource(state)
}

/** Whether effects are given other layers, and neither these nor what they make of them changes between two times. */
export function isStaticWithOthers({ state }: LayerJob, from: number, to: number): boolean {
  const { layer, home, effects, spliced } = state
  const readers = effects.filter(readsLayers)
  if (readers.length === 0 || spliced || !hasStaticSource(state)) return false
  const { comp } = home
  const others = comp.layers.filter(({ id }) => readers.some(({ params }) => Object.values(params).includes(id)))
  const camera = [layer, ...others].some(isLayer3D) ? activeCameraLayer(comp) : null
  return [...others, ...(camera ? [camera] : [])].every(
    (other) => other.inPoint <= from && to < other.outPoint && standsByItself(other, comp),
  )
}

/** Whether the layer depends neither on the time nor on other layers. */
function standsByItself(layer: Layer, { layers }: Composition): boolean {
  const { type, parentId, parentTrackerId, cutGroup, matteLayerId, adjustment, effects } = layer
  if (!SINGLE_TYPES.has(type) || parentId || parentTrackerId || cutGroup || matteLayerId || adjustment) return false
  const ids = new Set<unknown>(layers.map(({ id }) => id))
  const isGivenLayers = ({ params }: EffectInstance) => Object.values(params).some(({ value }) => ids.has(value))
  return !isAnimated(layer) && !effects.some((effect) => followsTime(effect) || isGivenLayers(effect))
}

function hasStaticSource({ layer, effects }: LayerState): boolean {
  if (!STILL_TYPES.has(layer.type) || isAnimated(layer.props)) return false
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
