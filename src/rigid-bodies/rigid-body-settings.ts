import { clamp } from '../base/clamp.ts'
import type { Composition } from '../document/records/document-types.ts'
import type { Layer, LayerType } from '../document/records/layer-types.ts'
import type {
  ForceFieldSettings,
  MagnetField,
  RigidBodySettings,
  RigidBodyWorldSettings,
  TurbulenceField,
  VortexField,
  WindField,
} from '../document/records/rigid-body-types.ts'
import { isLayer3D } from '../document/records/three-d-switch.ts'

// Stored records may be partial or out of range. Every reader gets a complete, valid copy.

const DEFAULT_RIGID_BODY: Readonly<RigidBodySettings> = {
  enabled: true,
  type: 'passive',
  bounciness: 20,
  friction: 40,
  weight: 50,
  canRotate: true,
  activateOnCollision: false,
  collider: 'precise',
}

export const DEFAULT_FORCE_FIELD: Readonly<ForceFieldSettings> = {
  type: 'none',
  intensity: 50,
  wind: { angle: 0, spread: 180, reach: 400, falloff: 0, gust: 0, gustRate: 1, drag: 0 },
  vortex: { radius: 400, falloff: 60, spin: 100, pull: 20, twist: 40 },
  turbulence: { radius: 400, falloff: 40, scale: 200, evolution: 0.5, complexity: 2, tumble: 30 },
  magnet: { radius: 400, polarity: 'attract', falloff: 'inverse', core: 40, capture: 30 },
}

export const DEFAULT_RIGID_BODY_WORLD: Readonly<RigidBodyWorldSettings> = {
  gravity: 1000,
  gravityAngle: 90,
  airResistance: 2,
  overlapImpulse: 100,
  simulationSpeed: 100,
  accuracy: 5,
  walls: { top: false, bottom: true, left: false, right: false },
}

export const RIGID_BODY_3D_NOTICE =
  "3D layers and 3D force-field nulls can't take part in the Rigid Body simulation. Turn a layer's 3D switch off to include it."

type Ranges<Fields> = { [Name in keyof Fields]: readonly [min: number, max: number] }

const WIND_RANGES: Ranges<WindField> = {
  angle: [-Infinity, Infinity],
  spread: [0, 180],
  reach: [0, 20000],
  falloff: [0, 100],
  gust: [0, 100],
  gustRate: [0, 30],
  drag: [0, 100],
}

const VORTEX_RANGES: Ranges<VortexField> = {
  radius: [1, 20000],
  falloff: [0, 100],
  spin: [-100, 100],
  pull: [-100, 100],
  twist: [0, 100],
}

const TURBULENCE_RANGES: Ranges<TurbulenceField> = {
  radius: [1, 20000],
  falloff: [0, 100],
  scale: [4, 20000],
  evolution: [0, 20],
  complexity: [1, 4],
  tumble: [0, 100],
}

const MAGNET_RANGES: Ranges<Pick<MagnetField, 'radius' | 'core' | 'capture'>> = {
  radius: [1, 20000],
  core: [1, 20000],
  capture: [0, 100],
}

/** Absent means the default; what isn't a number means the least. */
function amount(value: unknown, fallback: number, min: number, max: number): number {
  const given = value ?? fallback
  return typeof given === 'number' && Number.isFinite(given) ? clamp(given, min, max) : min
}

/** What isn't a number means the default. */
function numberWithin(value: unknown, fallback: number, [min, max]: readonly [number, number]): number {
  return clamp(typeof value === 'number' && Number.isFinite(value) ? value : fallback, min, max)
}

function readNumbers<Fields extends object>(
  stored: Partial<Fields> | undefined,
  defaults: Fields,
  ranges: Ranges<Fields>,
): Fields {
  const names = Object.keys(ranges) as (keyof Fields)[]
  const entries = names.map((name) => [name, numberWithin(stored?.[name], defaults[name] as number, ranges[name])])
  return Object.fromEntries(entries) as Fields
}

export function readRigidBody({ rigidBody }: Layer): RigidBodySettings {
  const defaults = DEFAULT_RIGID_BODY
  return {
    enabled: rigidBody?.enabled ?? defaults.enabled,
    type: rigidBody?.type ?? defaults.type,
    bounciness: amount(rigidBody?.bounciness, defaults.bounciness, 0, 100),
    friction: amount(rigidBody?.friction, defaults.friction, 0, 100),
    weight: amount(rigidBody?.weight, defaults.weight, 0, 100),
    canRotate: rigidBody?.canRotate ?? defaults.canRotate,
    activateOnCollision: rigidBody?.activateOnCollision ?? defaults.activateOnCollision,
    collider: rigidBody?.collider ?? defaults.collider,
  }
}

export function readForceField({ rigidBodyField }: Layer): ForceFieldSettings {
  const defaults = DEFAULT_FORCE_FIELD
  const magnet = rigidBodyField?.magnet
  const turbulence = readNumbers(rigidBodyField?.turbulence, defaults.turbulence, TURBULENCE_RANGES)
  return {
    type: rigidBodyField?.type ?? defaults.type,
    intensity: amount(rigidBodyField?.intensity, defaults.intensity, 0, 500),
    wind: readNumbers(rigidBodyField?.wind, defaults.wind, WIND_RANGES),
    vortex: readNumbers(rigidBodyField?.vortex, defaults.vortex, VORTEX_RANGES),
    turbulence: { ...turbulence, complexity: Math.round(turbulence.complexity) },
    magnet: {
      ...readNumbers(magnet, defaults.magnet, MAGNET_RANGES as Ranges<MagnetField>),
      polarity: magnet?.polarity === 'repel' ? 'repel' : 'attract',
      falloff: magnet?.falloff === 'linear' || magnet?.falloff === 'inverseSquare' ? magnet.falloff : 'inverse',
    },
  }
}

export function readRigidBodyWorld({ rigidBodyWorld: world }: Composition): RigidBodyWorldSettings {
  const defaults = DEFAULT_RIGID_BODY_WORLD
  // Only a composition without a record has the default floor.
  const walls = world ? world.walls : defaults.walls
  return {
    gravity: amount(world?.gravity, defaults.gravity, 0, 20000),
    gravityAngle: numberWithin(world?.gravityAngle, defaults.gravityAngle, [-Infinity, Infinity]),
    airResistance: amount(world?.airResistance, defaults.airResistance, 0, 100),
    overlapImpulse: numberWithin(world?.overlapImpulse, defaults.overlapImpulse, [0, 500]),
    simulationSpeed: numberWithin(world?.simulationSpeed, defaults.simulationSpeed, [0, 500]),
    accuracy: Math.round(amount(world?.accuracy, defaults.accuracy, 1, 10)),
    walls: {
      top: Boolean(walls?.top),
      bottom: Boolean(walls?.bottom),
      left: Boolean(walls?.left),
      right: Boolean(walls?.right),
    },
  }
}

const BODY_TYPES: readonly LayerType[] = ['shape', 'image', 'video', 'precomp']

function canCollide(layer: Layer): boolean {
  return !layer.isNull && !layer.bornAdjustment && BODY_TYPES.includes(layer.type)
}

export function isRigidBodyCandidate(layer: Layer): boolean {
  return canCollide(layer) && !isLayer3D(layer)
}

export function isForceFieldNull(layer: Layer): boolean {
  return layer.isNull === true && !isLayer3D(layer)
}

export function isRigidBodyParticipant(layer: Layer): boolean {
  return isRigidBodyCandidate(layer) || isForceFieldNull(layer)
}

/** Whether the layer collides as its box, whatever its collider says. */
export function hasNoColliderGeometry(layer: Layer): boolean {
  const isMasked = layer.effects.some(({ effectId, enabled }) => effectId === 'mask' && enabled)
  return isRigidBodyCandidate(layer) && layer.props.type !== 'shape' && !isMasked
}

/** What the layer really collides as. */
export function colliderKindOf(layer: Layer): RigidBodySettings['collider'] {
  return hasNoColliderGeometry(layer) ? 'box' : readRigidBody(layer).collider
}

export function rigidBodyLayers(comp: Composition): Layer[] {
  return comp.layers.filter(isRigidBodyParticipant)
}

/** The layers that only their 3D switch keeps out of the simulation. */
export function excludedThreeDLayers(comp: Composition): Layer[] {
  return comp.layers.filter((layer) => isLayer3D(layer) && (layer.isNull === true || canCollide(layer)))
}
