import { clamp } from '../base/clamp.ts'
import { isLayerActiveAt } from '../document/geometry/draw-rules.ts'
import { decomposeMatrix2D } from '../document/geometry/affine-2d.ts'
import { parentMatrix2D } from '../document/layers/parent-matrices.ts'
import { readTransform } from '../document/layers/transform-values.ts'
import type { Composition } from '../document/records/document-types.ts'
import type { Layer } from '../document/records/layer-types.ts'
import type { ForceFieldSettings, MagnetField } from '../document/records/rigid-body-types.ts'
import type { Vec2 } from '../document/records/value-types.ts'
import { type BodyPose, layerCompPose, RADIANS_PER_DEGREE } from './layer-pose.ts'
import { isForceFieldNull, readForceField } from './rigid-body-settings.ts'
import { valueNoise3 } from './value-noise.ts'

/** Accelerations, so light and heavy bodies move alike. */
interface ForceFieldSample {
  /** Pixels per second squared. */
  ax: number
  ay: number
  /** Per second. */
  damping: number
  /** Radians per second squared. */
  torque: number
}

/** A null's field at one frame. */
export interface ResolvedForceField {
  layerId: string
  settings: ForceFieldSettings
  origin: Vec2
  rotation: number
  /** 0 to 1. */
  opacity: number
  /** Intensity times opacity; 1 is the standard strength. */
  strength: number
  /** How far it acts; 0 for no field and for a wind without limit. */
  radius: number
  sample: (position: Vec2, time: number) => ForceFieldSample
}

/** At strength 1, in pixels per second squared. */
export const FIELD_ACCELERATION = 8000
/** From this spread on a wind has no cone. */
export const FULL_WIND_SPREAD = 179.99
const FIELD_DAMPING = 12
const FIELD_TORQUE = 48
const AT_CENTER = 1e-6
const ZERO_SAMPLE: Readonly<ForceFieldSample> = { ax: 0, ay: 0, damping: 0, torque: 0 }

/** A place within a field, seen from its null. */
interface Probe extends Vec2 {
  distance: number
  time: number
  acceleration: number
  /** Of damping and torque, which grow no further above strength 1. */
  share: number
}

type FieldModel = (settings: ForceFieldSettings, probe: Probe, rotation: number) => ForceFieldSample

function radialFalloff(distance: number, radius: number, falloff: number): number {
  return radius > 0 ? Math.max(0, 1 - (falloff / 100) * clamp(distance / radius, 0, 1)) : 1
}

const sampleWind: FieldModel = ({ wind }, { x, y, distance, time, acceleration, share }, rotation) => {
  const angle = (wind.angle + rotation) * RADIANS_PER_DEGREE
  const [cos, sin] = [Math.cos(angle), Math.sin(angle)]
  let amount = radialFalloff(distance, wind.reach, wind.falloff)
  if (wind.spread < FULL_WIND_SPREAD && distance > AT_CENTER) {
    const edge = Math.cos(wind.spread * RADIANS_PER_DEGREE)
    const inside = (x * cos + y * sin) / distance - edge
    if (inside < 0) return ZERO_SAMPLE
    amount *= Math.min(1, inside / (0.25 * Math.max(1e-6, 1 - edge)))
  }
  if (wind.gust > 0 && wind.gustRate > 0) {
    const depth = wind.gust / 100
    amount *= 1 - depth + depth * (0.5 + 0.5 * Math.sin(2 * Math.PI * wind.gustRate * time - 0.01 * distance))
  }
  const damping = (wind.drag / 100) * FIELD_DAMPING * amount * share
  return { ax: cos * acceleration * amount, ay: sin * acceleration * amount, damping, torque: 0 }
}

const sampleVortex: FieldModel = ({ vortex }, { x, y, distance, acceleration, share }) => {
  const amount = radialFalloff(distance, vortex.radius, vortex.falloff)
  const torque = (vortex.spin < 0 ? -1 : 1) * (vortex.twist / 100) * FIELD_TORQUE * amount * share
  if (distance < AT_CENTER) return { ...ZERO_SAMPLE, torque }
  const perPercent = (acceleration * amount) / distance / 100
  const { spin, pull } = vortex
  return { ax: (-y * spin - x * pull) * perPercent, ay: (x * spin - y * pull) * perPercent, damping: 0, torque }
}

const sampleTurbulence: FieldModel = ({ turbulence }, { x, y, distance, time, acceleration, share }) => {
  const { radius, falloff, scale, evolution, complexity, tumble } = turbulence
  const amount = radialFalloff(distance, radius, falloff)
  const noise = (offsetX: number, offsetY: number, offsetTime: number) =>
    valueNoise3(x / scale + offsetX, y / scale + offsetY, time * evolution + offsetTime, complexity) * amount
  return {
    ax: noise(0, 0, 0) * acceleration,
    ay: noise(31.7, -17.3, 5.5) * acceleration,
    damping: 0,
    torque: noise(-9.1, 44.2, 11.25) * (tumble / 100) * FIELD_TORQUE * share,
  }
}

/** 1 inside the core, 0 at the rim. */
function magnetProfile({ radius, core, falloff }: MagnetField, distance: number): number {
  const inner = Math.max(0.001, Math.min(core, radius))
  const held = clamp(distance, inner, radius)
  if (falloff === 'linear') return radius - inner < 1e-6 ? 1 : (radius - held) / (radius - inner)
  const power = falloff === 'inverse' ? 1 : 2
  const [here, atRim] = [(inner / held) ** power, (inner / radius) ** power]
  if (1 - atRim < 1e-9) return here >= 1 ? 1 : 0
  return clamp((here - atRim) / (1 - atRim), 0, 1)
}

const sampleMagnet: FieldModel = ({ magnet }, { x, y, distance, acceleration, share }) => {
  const damping = distance <= magnet.core ? (magnet.capture / 100) * FIELD_DAMPING * share : 0
  if (distance < AT_CENTER) return { ...ZERO_SAMPLE, damping }
  const outward = ((magnet.polarity === 'repel' ? 1 : -1) * acceleration * magnetProfile(magnet, distance)) / distance
  return { ax: x * outward, ay: y * outward, damping, torque: 0 }
}

const FIELD_MODELS = new Map<string, { model: FieldModel; radiusOf: (settings: ForceFieldSettings) => number }>([
  ['wind', { model: sampleWind, radiusOf: ({ wind }) => wind.reach }],
  ['vortex', { model: sampleVortex, radiusOf: ({ vortex }) => vortex.radius }],
  ['turbulence', { model: sampleTurbulence, radiusOf: ({ turbulence }) => turbulence.radius }],
  ['magnet', { model: sampleMagnet, radiusOf: ({ magnet }) => magnet.radius }],
])

export function layerOpacityFraction(comp: Composition, layer: Layer, time: number): number {
  const opacity = readTransform(comp, layer, layer.transform.opacity, 'opacity', time, true)
  return Number.isFinite(opacity) ? clamp(opacity / 100, 0, 1) : 1
}

/** In a mirrored parent, winds and whirls turn the other way. */
function fieldInComp(comp: Composition, layer: Layer, time: number): ForceFieldSettings {
  const settings = readForceField(layer)
  const parents = parentMatrix2D(comp, layer, time)
  if (!parents || decomposeMatrix2D(parents).sy >= 0) return settings
  const { wind, vortex } = settings
  return { ...settings, wind: { ...wind, angle: -wind.angle }, vortex: { ...vortex, spin: -vortex.spin } }
}

function resolveField(
  { id: layerId }: Layer,
  settings: ForceFieldSettings,
  { position: origin, rotation }: BodyPose,
  opacity: number,
): ResolvedForceField {
  const kind = FIELD_MODELS.get(settings.type)
  const strength = (settings.intensity / 100) * opacity
  const radius = kind?.radiusOf(settings) ?? 0
  const [acceleration, share] = [FIELD_ACCELERATION * strength, Math.min(1, strength)]
  function sample(position: Vec2, time: number): ForceFieldSample {
    const [x, y] = [position.x - origin.x, position.y - origin.y]
    const distance = Math.hypot(x, y)
    if (!kind || strength <= 0 || (radius > 0 && distance > radius)) return ZERO_SAMPLE
    return kind.model(settings, { x, y, distance, time, acceleration, share }, rotation)
  }
  return { layerId, settings, origin, rotation, opacity, strength, radius, sample }
}

/** In stack order, whatever is soloed. `includeInert` also gives the nulls without a field, for drawing. */
export function resolveFrameFields(
  comp: Composition,
  time: number,
  poseOf = (layer: Layer, at: number) => layerCompPose(comp, layer, at),
  { includeInert = false } = {},
): ResolvedForceField[] {
  return comp.layers
    .filter((layer) => isForceFieldNull(layer) && layer.visible && isLayerActiveAt(layer, time))
    .filter((layer) => includeInert || readForceField(layer).type !== 'none')
    .map((layer) => {
      const opacity = layerOpacityFraction(comp, layer, time)
      return resolveField(layer, fieldInComp(comp, layer, time), poseOf(layer, time), opacity)
    })
}
