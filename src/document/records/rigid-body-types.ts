// Stored records may be partial: the rigid-body readers fill in the defaults.

export interface RigidBodySettings {
  enabled: boolean
  type: 'passive' | 'active'
  bounciness: number
  friction: number
  weight: number
  canRotate: boolean
  activateOnCollision: boolean
  collider: 'precise' | 'hull' | 'box'
}

export interface WindField {
  angle: number
  spread: number
  reach: number
  falloff: number
  gust: number
  gustRate: number
  drag: number
}

export interface VortexField {
  radius: number
  falloff: number
  spin: number
  pull: number
  twist: number
}

export interface TurbulenceField {
  radius: number
  falloff: number
  scale: number
  evolution: number
  complexity: number
  tumble: number
}

export interface MagnetField {
  radius: number
  polarity: 'attract' | 'repel'
  falloff: 'linear' | 'inverse' | 'inverseSquare'
  core: number
  capture: number
}

export interface ForceFieldSettings {
  type: 'none' | 'wind' | 'vortex' | 'turbulence' | 'magnet'
  /** Percent. */
  intensity: number
  wind: WindField
  vortex: VortexField
  turbulence: TurbulenceField
  magnet: MagnetField
}

export interface RigidBodyWalls {
  top: boolean
  bottom: boolean
  left: boolean
  right: boolean
}

export interface RigidBodyWorldSettings {
  /** Pixels per second squared. */
  gravity: number
  gravityAngle: number
  airResistance: number
  overlapImpulse: number
  simulationSpeed: number
  accuracy: number
  walls: RigidBodyWalls
}
