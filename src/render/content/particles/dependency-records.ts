import { isLayerSlotKey } from '../../../document/effects/layer-slots.ts'
import { ARRAY_EFFECT_IDS } from '../../../document/layers/layer-outlines.ts'
import { isPathEffect } from '../../../document/paths/path-effects.ts'
import { isMediaSizedLayer } from '../../../document/paths/path-guides.ts'
import { formingMembers } from '../../../document/records/layer-properties.ts'
import type { EffectInstance, Layer, LayerProps, ShapeProps } from '../../../document/records/layer-types.ts'
import { isLayer3D } from '../../../document/records/three-d-switch.ts'
import { PARTICLE_EMITTER_EFFECT_ID, PARTICLE_RENDER_ONLY_PARAMS } from '../../effects/catalogue/particle-emitter.ts'

/**
 * What particles need of a layer: what they are born from, with or without when, only its outline, or only where and when
 * it is. Cameras count with where they show things, and layers whose values others read with everything.
 */
export type DependencyRole = 'source' | 'birth' | 'geometry' | 'transform' | 'view' | 'whole'

/** What a simulation reads of one layer. */
interface DependencyRecord {
  text: string
  /** Every word in it that may be the id of another layer. */
  words: readonly string[]
  formulas: readonly string[]
}

const records = new WeakMap<Layer, Map<string, DependencyRecord>>()

/** `emitterId` names the emitter on its own layer. Each layer record is only looked through once. */
export function dependencyRecord(layer: Layer, role: DependencyRole, emitterId = ''): DependencyRecord {
  const key = role + emitterId
  let known = records.get(layer)
  if (!known) records.set(layer, (known = new Map()))
  let record = known.get(key)
  if (!record) known.set(key, (record = describe(contentOf(layer, role, emitterId))))
  return record
}

function describe(content: object): DependencyRecord {
  const words = new Set<string>()
  const formulas: string[] = []
  // Everything that has an id names itself with it. Parents are followed apart.
  const text = JSON.stringify(content, (key, value: unknown) => {
    if (typeof value !== 'string' || key === 'id' || key === 'parentId') return value
    if (key === 'expression') formulas.push(value)
    else words.add(value)
    return value
  })
  return { text, words: [...words], formulas }
}

function contentOf(layer: Layer, role: DependencyRole, emitterId: string): object {
  const whole = { ...layer, name: undefined, labelColor: undefined, locked: undefined }
  if (role === 'whole') return whole
  if (role === 'view') return { ...whole, props: sharpProps(layer.props) }
  const transform = { ...layer.transform, opacity: undefined }
  if (role === 'transform') {
    const { inPoint, outPoint } = layer
    const { parentId, parentTrackerId, parentTrackerId2, parentTrackerMode, parentStabilized } = layer
    const threeD = isLayer3D(layer) || undefined
    return {
      transform,
      inPoint,
      outPoint,
      parentId,
      parentTrackerId,
      parentTrackerId2,
      parentTrackerMode,
      parentStabilized,
      threeD,
    }
  }
  const effects = emitterId ? effectsOfEmitter(layer, emitterId) : effectsOfOthers(layer, role)
  const props = role === 'geometry' ? outlineProps(layer.props) : layer.props
  const content = { ...layer, ...UNSEEN, transform, props, effects }
  return role === 'birth' ? { ...content, ...WITHOUT_CUT, effects: effects.map(withoutPreRoll) } : content
}

/** A camera without what only blurs, such as the layer in focus. */
function sharpProps(props: LayerProps): object {
  if (props.type !== 'camera') return props
  const { projection, zoom, lensShift, orthoScale } = props.camera
  return { projection, zoom, lensShift, orthoScale }
}

/** An effect without what moves no particle. */
interface SeenEffect {
  params: object
  [member: string]: unknown
}

/** By these and the pre-roll alone, the pieces of a layer differ after a cut. */
const WITHOUT_CUT = { id: undefined, inPoint: undefined, outPoint: undefined, shakesAs: undefined }

const withoutPreRoll = (effect: SeenEffect): SeenEffect => ({
  ...effect,
  id: undefined,
  params: { ...effect.params, preRoll: undefined },
})

/** Nothing of this moves a particle. */
const UNSEEN = Object.fromEntries(
  [
    ...['name', 'locked', 'solo', 'labelColor', 'visible', 'preSolo', 'motionBlur', 'blendMode', 'rasterize'],
    ...['continuousRaster', 'anchorManual', 'matteLayerId', 'matteSource', 'matteInverted', 'markers'],
  ].map((name) => [name, undefined]),
)

const OUTLINE_MEMBERS: readonly (keyof ShapeProps)[] = ['kind', 'phase', 'layerIds', ...formingMembers('outline')]

function outlineProps(props: LayerProps): object {
  if (!('shape' in props)) return props
  const { type, shape } = props
  return { type, shape: Object.fromEntries(OUTLINE_MEMBERS.map((member) => [member, shape[member]])) }
}

function effectsOfEmitter({ effects }: Layer, emitterId: string): SeenEffect[] {
  const index = effects.findIndex(({ id }) => id === emitterId)
  const before = effects
    .slice(0, Math.max(0, index))
    .filter(({ enabled, effectId }) => enabled && isPathEffect(effectId))
  const emitter = effects[index]
  return [...before.map(withoutLabels), ...(emitter ? [simulatedParams(emitter)] : [])]
}

function effectsOfOthers(layer: Layer, role: DependencyRole): SeenEffect[] {
  const hasMasks = role === 'geometry' && isMediaSizedLayer(layer)
  return layer.effects
    .filter(({ enabled, effectId }) => {
      if (!enabled || effectId === PARTICLE_EMITTER_EFFECT_ID) return false
      if (isPathEffect(effectId)) return true
      return (role === 'geometry' && ARRAY_EFFECT_IDS.includes(effectId)) || (hasMasks && effectId === 'mask')
    })
    .map(withoutLabels)
}

function withoutLabels(effect: EffectInstance): SeenEffect {
  return { ...effect, name: undefined, locked: undefined, labelColor: undefined }
}

const SIZES = new Set(['size', 'sizeVariation', 'endSize'])

/** An emitter without what only changes how its particles look. */
function simulatedParams(emitter: EffectInstance): SeenEffect {
  const stored = emitter.params['selfCollision']?.value
  const collides = typeof stored === 'number' && stored > 0.5
  const params = Object.entries(emitter.params).filter(([id]) => {
    if (isLayerSlotKey(id)) return false
    return !PARTICLE_RENDER_ONLY_PARAMS.has(id) || (collides && SIZES.has(id))
  })
  return { ...withoutLabels(emitter), enabled: undefined, params: Object.fromEntries(params) }
}
