import { isSameValue } from '../../base/same-value.ts'
import { evaluateProperty } from '../evaluation/evaluate-property.ts'
import { evaluatedProject, makeEvaluationContext } from '../evaluation/evaluation-context.ts'
import { applyAffine2D, applyAffineLinear2D } from '../geometry/affine-2d.ts'
import type { Bounds } from '../geometry/bounds.ts'
import { contourCubics, cubicPoint, isStraightCubic } from '../paths/bezier.ts'
import { startMidEdge } from '../paths/contour-start.ts'
import { convexHullPoints } from '../paths/convex-hull.ts'
import { exactPathBounds } from '../paths/path-bounds.ts'
import { applyPathEffect, isPathEffect } from '../paths/path-effects.ts'
import { intrinsicMediaSize } from '../paths/path-guides.ts'
import { listContours } from '../paths/path-model.ts'
import { primitiveShapePath } from '../paths/primitive-shapes.ts'
import { rectRegion } from '../paths/regions.ts'
import { roundPathCorners } from '../paths/round-corners.ts'
import type { Composition } from '../records/document-types.ts'
import type { Affine2D } from '../records/geometry-types.ts'
import type { Layer, ShapeKind } from '../records/layer-types.ts'
import type { PathValue, PathVertex, Vec2 } from '../records/value-types.ts'
import { evaluateLayerEffects } from './layer-effects.ts'
import { clipRegionByMasks } from './mask-regions.ts'

/** The evaluated members of a shape that make its outline. */
interface ShapeOutlineValues {
  kind: ShapeKind
  path?: PathValue | null
  size: Vec2
  points?: number
  innerRadius?: number
  /** Degrees. */
  phase?: number
  cornerRadius?: number
}

/** The last outline for each size record, which stays the same while a shape isn't animated. */
const primitiveOutlines = new WeakMap<Vec2, { values: ShapeOutlineValues; outline: PathValue }>()

/** A shape's outline before its path effects; null for a path that isn't there. */
export function shapeOutline(shape: ShapeOutlineValues): PathValue | null {
  const { kind, size, points = 5, innerRadius, phase = 0, cornerRadius = 0 } = shape
  if (kind === 'path') return shape.path ?? null
  const values = { kind, size: { x: size.x, y: size.y }, points: Math.round(points), innerRadius, phase, cornerRadius }
  const known = primitiveOutlines.get(size)
  if (known && isSameValue(known.values, values)) return known.outline
  const options = { points: values.points, innerRatio: innerRadius, phaseDeg: phase }
  let outline = primitiveShapePath(kind, { x: 0, y: 0 }, values.size, options)
  if (kind === 'rectangle') outline = fromTopMiddle(outline, cornerRadius)
  primitiveOutlines.set(size, { values, outline })
  return outline
}

/** A rectangle with its corners rounded. Like all shapes it starts at the top, where trims and text begin. */
function fromTopMiddle({ vertices }: PathValue, cornerRadius: number): PathValue {
  const closedByTopEdge = { closed: true, vertices: [...vertices.slice(1), vertices[0]!] }
  return { closed: true, vertices: startMidEdge(roundPathCorners(closedByTopEdge, cornerRadius).vertices) }
}

/**
 * What the gradients of a shape are measured by: its whole size, of which the outline of a star covers a part, moved at
 * each side as far as path effects have moved the outline there. Null without an outline.
 */
export function gradientBounds(
  shape: ShapeOutlineValues,
  outline: PathValue,
  bounds: Bounds | null = exactPathBounds(outline),
): Bounds | null {
  const isPartOfSize = shape.kind === 'star' || shape.kind === 'polygon'
  const plain = isPartOfSize ? exactPathBounds(shapeOutline(shape)!) : null
  if (!bounds || !plain) return bounds
  const { x, y } = shape.size
  return {
    minX: bounds.minX - plain.minX - x / 2,
    minY: bounds.minY - plain.minY - y / 2,
    maxX: bounds.maxX - plain.maxX + x / 2,
    maxY: bounds.maxY - plain.maxY + y / 2,
  }
}

export function applyPathEffects(comp: Composition, layer: Layer, t: number, path: PathValue): PathValue {
  if (!layer.effects.some(({ effectId }) => isPathEffect(effectId))) return path
  let changed = path
  for (const { effectId, params } of evaluateLayerEffects(layer, t, comp)) {
    changed = applyPathEffect(changed, effectId, params)
  }
  return changed
}

/** What makes the outline of a shape layer at a time; null for other layers. */
export function shapeOutlineValues(comp: Composition, layer: Layer, t: number): ShapeOutlineValues | null {
  if (layer.props.type !== 'shape') return null
  const { kind, path, size, points, innerRadius, phase, cornerRadius } = layer.props.shape
  const context = makeEvaluationContext(comp)
  return {
    kind,
    path: kind === 'path' && path ? evaluateProperty(path, t, context) : null,
    size: evaluateProperty(size, t, context),
    points: evaluateProperty(points, t, context),
    innerRadius: evaluateProperty(innerRadius, t, context),
    phase,
    cornerRadius: evaluateProperty(cornerRadius, t, context),
  }
}

/** The outline of a shape layer in its own pixels, path effects included; null for other layers. */
export function shapeLayerPath(comp: Composition, layer: Layer, t: number): PathValue | null {
  const values = shapeOutlineValues(comp, layer, t)
  const outline = values && shapeOutline(values)
  return outline && applyPathEffects(comp, layer, t, outline)
}

export function mapPathAffine2D(path: PathValue, matrix: Affine2D): PathValue {
  const mapVertices = (vertices: readonly PathVertex[]) =>
    vertices.map((vertex) => ({
      p: applyAffine2D(matrix, vertex.p),
      in: applyAffineLinear2D(matrix, vertex.in),
      out: applyAffineLinear2D(matrix, vertex.out),
    }))
  return {
    closed: path.closed,
    vertices: mapVertices(path.vertices),
    ...(path.subpaths?.length && {
      subpaths: path.subpaths.map(({ closed, vertices }) => ({ closed, vertices: mapVertices(vertices) })),
    }),
    ...(path.fillRule && { fillRule: path.fillRule }),
  }
}

/** Of the paths that layers last had, which mostly stay the same. */
const outlineHulls = new WeakMap<PathValue, readonly Vec2[]>()

/** The corners of the convex hull of a shape layer's outline, in its own pixels. */
export function shapeOutlinePoints(comp: Composition, layer: Layer, t: number): readonly Vec2[] {
  const path = shapeLayerPath(comp, layer, t)
  if (!path) return []
  let hull = outlineHulls.get(path)
  if (!hull) outlineHulls.set(path, (hull = convexHullPoints(pointsOfCurves(path))))
  return hull
}

const STEPS_PER_CURVE = 16

/** The anchors, and points along the segments that aren't straight. */
function pointsOfCurves(path: PathValue): Vec2[] {
  const points: Vec2[] = []
  for (const contour of listContours(path)) {
    for (const { p } of contour.vertices) points.push(p)
    for (const cubic of contourCubics(contour)) {
      if (isStraightCubic(cubic)) continue
      for (let k = 1; k < STEPS_PER_CURVE; k++) points.push(cubicPoint(cubic, k / STEPS_PER_CURVE))
    }
  }
  return points.filter(({ x, y }) => Number.isFinite(x) && Number.isFinite(y))
}

/** The borders of what an image, video or nested composition shows through its masks. */
export function maskedMediaOutline(comp: Composition, layer: Layer, t: number): Vec2[][] {
  const { assets, compositions } = evaluatedProject
  const size = intrinsicMediaSize(layer, comp, assets, compositions ?? [comp])
  if (!size) return []
  const area = rectRegion({ x: -size.x / 2, y: -size.y / 2 }, { x: size.x / 2, y: size.y / 2 })
  return clipRegionByMasks(comp, layer, t, area).flatMap((polygon) =>
    polygon.map((ring) => ring.map(([x, y]) => ({ x, y }))),
  )
}
