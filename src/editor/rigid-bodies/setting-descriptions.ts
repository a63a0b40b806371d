import type { ForceFieldSettings, RigidBodySettings } from '../../document/records/rigid-body-types.ts'

export const COLLIDER_DESCRIPTIONS: Readonly<Record<RigidBodySettings['collider'], string>> = {
  precise: "The layer's real geometry, fills, stroke bands, holes and masks all collide as drawn",
  hull: 'The outline wrapped tight: one convex shape, so every concavity is filled in',
  box: "The outline's bounding box, rotating with the body",
}

export const FIELD_DESCRIPTIONS: Readonly<Record<ForceFieldSettings['type'], string>> = {
  none: 'This null does nothing in the simulation',
  wind: 'A steady push in one direction, out of the null',
  vortex: 'A swirl about the null, with an optional inward or outward pull',
  turbulence: 'A smoothly varying random field that churns in place',
  magnet: 'A point that attracts or repels everything in range',
}
