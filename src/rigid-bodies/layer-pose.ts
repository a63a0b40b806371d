import {
  affineFromTransform,
  applyAffine2D,
  applyAffineLinear2D,
  decomposeMatrix2D,
} from '../document/geometry/affine-2d.ts'
import { parentMatrix2D } from '../document/layers/parent-matrices.ts'
import { readTransform } from '../document/layers/transform-values.ts'
import { transformRegions } from '../document/paths/regions.ts'
import type { Composition } from '../document/records/document-types.ts'
import type { Affine2D, Region } from '../document/records/geometry-types.ts'
import type { Layer } from '../document/records/layer-types.ts'
import type { Vec2 } from '../document/records/value-types.ts'

/** Where a layer's anchor point is in the composition, and how the layer is turned there. Whole turns add up. */
export interface BodyPose {
  position: Vec2
  rotation: number
}

export const RADIANS_PER_DEGREE = Math.PI / 180

export function layerCompPose(comp: Composition, layer: Layer, time: number): BodyPose {
  const { x, y } = readTransform(comp, layer, layer.transform.position, 'position', time, true)
  const rotation = readTransform(comp, layer, layer.transform.rotation, 'rotation', time, true)
  const parents = parentMatrix2D(comp, layer, time)
  if (!parents) return { position: { x, y }, rotation }
  const { rotDeg, sy } = decomposeMatrix2D(parents)
  // In a mirror the layer turns the other way.
  return { position: applyAffine2D(parents, { x, y }), rotation: rotDeg + (sy < 0 ? -rotation : rotation) }
}

function placement(point: Vec2, rotation: number): Affine2D {
  return affineFromTransform(point, { x: 100, y: 100 }, rotation, { x: 0, y: 0 })
}

/** `com` is the centre of mass, measured from the anchor point of the unturned layer. */
export function bodyCentreFromPose(position: Vec2, rotation: number, com: Vec2): Vec2 {
  return applyAffine2D(placement(position, rotation), com)
}

export function poseFromBodyCentre(center: Vec2, rotation: number, com: Vec2): Vec2 {
  const arm = applyAffineLinear2D(placement(center, rotation), com)
  return { x: center.x - arm.x, y: center.y - arm.y }
}

export function placeRegion(region: Region, point: Vec2, rotation: number): Region {
  return transformRegions(region, placement(point, rotation))
}
