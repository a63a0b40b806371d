/*
 * Turns a layer at one moment into the area, centre of mass and convex parts of its collider. The
 * outline comes from `colliderSourceRegion` in layer pixels, is brought to composition scale by
 * `collisionFrame`, and is wrapped in a box or hull unless the kind is precise. Area and centre
 * are measured on that wrapped outline, which is then shifted to put the centre at the origin
 * before it is split into parts. This order matters: the shift needs the centre, and the parts
 * must lie in the shifted frame.
 */
import { affineFromTransform, decomposeMatrix2D, multiplyAffine2D } from '../../document/geometry/affine-2d.ts'
import { parentMatrix2D } from '../../document/layers/parent-matrices.ts'
import { readTransform } from '../../document/layers/transform-values.ts'
import { convexHullPoints } from '../../document/paths/convex-hull.ts'
import {
  rectRegion,
  regionArea,
  regionBounds,
  simplifyRegions,
  toRegionRing,
  transformRegions,
} from '../../document/paths/regions.ts'
import { ringSignedArea } from '../../document/paths/rings.ts'
import { simplifyStrokePiece, type StrokePiece, transformStrokePiece } from '../../document/paths/stroke-outlines.ts'
import type { Composition, Project } from '../../document/records/document-types.ts'
import type { Affine2D, Region } from '../../document/records/geometry-types.ts'
import type { Layer } from '../../document/records/layer-types.ts'
import type { RigidBodySettings } from '../../document/records/rigid-body-types.ts'
import type { Vec2 } from '../../document/records/value-types.ts'
import { colliderKindOf } from '../rigid-body-settings.ts'
import { type ColliderSource, colliderSourceRegion } from './collider-source.ts'
import { type ConvexPart, decomposeRegion, decomposeStrokePiece, normalizePolygon, ringPoints } from './convex-parts.ts'

/** What a body collides with: scaled as in the composition, unturned, about its centre of mass. */
export interface ColliderShape {
  parts: readonly ConvexPart[]
  region: Region
  /** The centre of mass, from the layer's anchor point. */
  com: Vec2
  /**
   * Measured on the wrapped region in composition pixels, before it is simplified.
   */
  area: number
  source: ColliderSource['source'] | 'hull'
}

const ORIGIN: Vec2 = { x: 0, y: 0 }

/** From the layer's own pixels to those of the composition, unturned and with the anchor point at the origin. */
export function collisionFrame(comp: Composition, layer: Layer, time: number): Affine2D {
  const scale = readTransform(comp, layer, layer.transform.scale, 'scale', time, true)
  const anchor = readTransform(comp, layer, layer.transform.anchor, 'anchor', time, true)
  const parents = parentMatrix2D(comp, layer, time)
  // Just the scale is taken from the parents, so their turn and position stay out of the shape.
  const { sx, sy } = parents ? decomposeMatrix2D(parents) : { sx: 1, sy: 1 }
  return affineFromTransform(ORIGIN, { x: scale.x * sx, y: scale.y * sy }, 0, anchor)
}

/**
 * A box is the upright bounding rectangle in the unturned frame. Where nothing can be enclosed the
 * result is an empty region, which the area test in `buildColliderShape` turns away.
 */
function wrapRegion(region: Region, kind: RigidBodySettings['collider']): Region {
  if (kind === 'precise') return region
  if (kind === 'box') {
    const bounds = regionBounds(region)
    return bounds ? rectRegion(bounds.min, bounds.max) : []
  }
  // Outer rings alone go into the hull, so holes are filled and separate polygons end up under one
  // outline.
  const hull = convexHullPoints(region.flatMap(([outer]) => ringPoints(outer ?? [])))
  return hull.length >= 3 ? [[toRegionRing(hull)]] : []
}

/**
 * The area must be that of the same region and above zero, as the moments are divided by it.
 */
function centerOfMass(region: Region, area: number): Vec2 {
  const moment = { x: 0, y: 0 }
  for (const polygon of region) {
    for (const [index, ring] of polygon.entries()) {
      // Outer rings add and holes subtract, whichever way a ring happens to run.
      const sign = Math.sign(ringSignedArea(ring)) * (index === 0 ? 1 : -1)
      for (const [i, [x, y]] of ring.entries()) {
        const [nextX, nextY] = ring[(i + 1) % ring.length]!
        // Each edge spans a triangle with the origin: its area is cross / 2 and its centroid (p +
        // q) / 3, hence the 6. A square from 0 to 2 has crosses 0, 4, 4, 0, so moment.x is 16/6 +
        // 8/6 = 4, and over the area of 4 the centre is at x = 1.
        const weight = (sign * (x * nextY - nextX * y)) / 6
        moment.x += (x + nextX) * weight
        moment.y += (y + nextY) * weight
      }
    }
  }
  return { x: moment.x / area, y: moment.y / area }
}

/**
 * Simplified after the transform, so at the size the stroke has in the composition. Caps without
 * area normalize to null and are dropped.
 */
function strokeParts(piece: StrokePiece, toCenter: Affine2D): ConvexPart[] {
  const { outer, inner, closed, caps } = simplifyStrokePiece(transformStrokePiece(piece, toCenter))
  return [...decomposeStrokePiece(outer, inner, closed), ...caps.map(normalizePolygon).filter((cap) => cap !== null)]
}

/** Null when the layer has nothing to collide with. */
export function buildColliderShape(
  comp: Composition,
  project: Project,
  layer: Layer,
  time: number,
): ColliderShape | null {
  const drawn = colliderSourceRegion(comp, project, layer, time, 'collision')
  if (!drawn) return null
  const frame = collisionFrame(comp, layer, time)
  const kind = colliderKindOf(layer)
  const covered = wrapRegion(transformRegions(drawn.region, frame), kind)
  const area = regionArea(covered)
  // Written as a negation so that NaN is turned away too, before anything is divided by it.
  if (!(area > 1e-6)) return null
  const com = centerOfMass(covered, area)
  const toCenter: Affine2D = [1, 0, 0, 1, -com.x, -com.y]
  const region = simplifyRegions(transformRegions(covered, toCenter))
  if (region.length === 0) return null

  // A box or hull is one convex ring and becomes a single part. Should it normalize to null,
  // `pieces` is undefined for these kinds and the region is decomposed instead.
  const wrapped = kind === 'precise' ? null : normalizePolygon(region[0]![0]!)
  // A stroke that was cut by masks carries no pieces, and is decomposed from its region like a
  // fill.
  const pieces = kind === 'precise' ? drawn.strokePieces : undefined
  const parts = wrapped
    ? [wrapped]
    : (pieces?.flatMap((piece) => strokeParts(piece, multiplyAffine2D(toCenter, frame))) ?? decomposeRegion(region))
  const source = kind === 'precise' ? drawn.source : kind === 'box' ? 'box' : 'hull'
  return parts.length > 0 ? { parts, region, com, area, source } : null
}
