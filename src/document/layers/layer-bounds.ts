/*
 * Works out where a layer lies at a given time, either as a box in the composition or as bounds in
 * the layer's own pixels. For the box, the 2D matrix and the content box are found first, then a
 * test decides whether the layer is seen in perspective. If not, the matrix maps the corners; if
 * so, they are projected through the camera and cut at its near plane, with fallbacks for whatever
 * cannot be projected. The local bounds leave the camera out and return the 2D matrix beside an
 * unmapped rectangle, so the caller does the mapping.
 */
import { evaluateProperty } from '../evaluation/evaluate-property.ts'
import { makeEvaluationContext } from '../evaluation/evaluation-context.ts'
import { withFrameMemory } from '../evaluation/frame-memory.ts'
import { interpolateKeyframes } from '../evaluation/keyframe-interpolation.ts'
import { applyAffine2D, IDENTITY_AFFINE } from '../geometry/affine-2d.ts'
import { rectCorners } from '../geometry/bounds.ts'
import {
  clipToNearPlane,
  projectLayerPoint,
  projectViewPoint,
  projectViewPointClamped,
} from '../geometry/camera-projection.ts'
import { multiplyMat4, transformPoint3 } from '../geometry/matrix-math.ts'
import { exactPathBounds } from '../paths/path-bounds.ts'
import type { Composition } from '../records/document-types.ts'
import type { Affine2D, CameraView, Mat4 } from '../records/geometry-types.ts'
import type { Layer } from '../records/layer-types.ts'
import { isLayer3D } from '../records/three-d-switch.ts'
import { isConnectorOrHull } from '../records/value-predicates.ts'
import type { PathValue, Vec2, Vector } from '../records/value-types.ts'
import { layerContentBox, type MediaSources } from './content-box.ts'
import { evaluatedProps } from './evaluated-layer.ts'
import { compCameraView, layerWorldMatrix } from './layer-matrices.ts'
import { linkedOutline } from './layer-outlines.ts'
import { layerMatrix2D } from './layer-placement.ts'
import { type CenteredRect, isAffineProjection } from './layer-planes.ts'
import { type OverlayMapper, projectedOverlayMapper } from './overlay-mapper.ts'

/** A 3D layer that a camera sees in perspective. */
interface LayerPlaneProjection {
  world: Mat4
  camera: CameraView
  plane: OverlayMapper
}

/** The box round a layer's content, as it appears in the composition. */
export interface LayerBox {
  layer: Layer
  /**
   * Maps `centerLocal` and `size` onto `corners` only when `plane` is absent. In perspective the
   * corners come from the camera instead, and `surfaceBox` puts the identity here.
   */
  matrix: Affine2D
  size: Vec2
  /** The middle of the content, in the layer's own pixels. */
  centerLocal: Vec2
  /** Upper left, upper right, lower right, lower left. */
  corners: [Vec2, Vec2, Vec2, Vec2]
  anchorComp: Vec2
  /** Only in perspective: what of the box lies before the camera. */
  outline?: Vec2[]
  /**
   * Set together with `outline`, so its presence tells that the corners were projected.
   */
  plane?: OverlayMapper
}

/** What the layer's shape covers without strokes. */
export interface LocalBounds {
  /**
   * Still to be applied: `origin` and `size` are measured before it.
   */
  matrix: Affine2D
  /** The upper left corner, in the layer's own pixels. */
  origin: Vec2
  /**
   * Both sides are at least `SMALLEST_SIDE`, even for a flat line.
   */
  size: Vec2
}

/** Null when the layer is 2D, or looks just as its 2D matrix has it. */
export function layerPlaneProjection(
  comp: Composition,
  layer: Layer,
  t: number,
  matrix: Affine2D,
  box: CenteredRect,
): LayerPlaneProjection | null {
  // Connectors and hulls are handled as flat even when their 3D switch is on.
  if (!isLayer3D(layer) || isConnectorOrHull(layer)) return null
  const world = layerWorldMatrix(comp, layer, t, null, true)
  const camera = compCameraView(comp, t)
  // Where the camera view amounts to the 2D matrix, null sends the caller down the plain matrix
  // path, which needs no clipping and no fallbacks.
  if (isAffineProjection(world, camera, matrix, box)) return null
  return { world, camera, plane: projectedOverlayMapper(world, camera) }
}

/**
 * True only for real perspective: a 3D layer that looks just as its 2D matrix has it gives false.
 * The 2D test comes first, so flat layers never have their content measured here.
 */
export function hasVisible3DPlane(comp: Composition, project: MediaSources, layer: Layer, t: number): boolean {
  if (!isLayer3D(layer)) return false
  const box = layerContentBox(layer, comp, project, t)
  return layerPlaneProjection(comp, layer, t, layerMatrix2D(comp, layer, t), box) !== null
}

/**
 * `boxOf` lets a caller measure the content in another way. The same box then serves the
 * perspective test and the corners, so the two cannot disagree.
 */
export function layerBox(
  comp: Composition,
  project: MediaSources,
  layer: Layer,
  t: number,
  boxOf = layerContentBox,
): LayerBox {
  return withFrameMemory(() => {
    const matrix = layerMatrix2D(comp, layer, t)
    const box = boxOf(layer, comp, project, t)
    const { size, center } = box
    const anchor = isConnectorOrHull(layer) ? center : anchorAt(comp, layer, t)
    const projection = layerPlaneProjection(comp, layer, t, matrix, box)
    // Both branches give `corners` and `anchorComp`; only the projected one adds `outline` and
    // `plane`, which the spread below passes on. The flat box therefore lacks these members
    // altogether.
    const shown = projection
      ? projectedCorners(projection, box, anchor)
      : {
          corners: rectCorners(box.center, box.size).map((corner) =>
            applyAffine2D(matrix, corner),
          ) as LayerBox['corners'],
          anchorComp: applyAffine2D(matrix, anchor),
        }
    return { layer, matrix, size, centerLocal: center, ...shown }
  })
}

/** The box of a surface in space, as a view with a camera of its own shows it. */
export function surfaceBox(
  layer: Layer,
  surface: CenteredRect & { world: Mat4 },
  camera: CameraView,
  anchor: Vector,
): LayerBox {
  const { world, size, center } = surface
  const projection = { world, camera, plane: projectedOverlayMapper(world, camera) }
  // The corners are already in the pixels of this camera's view, so the identity keeps a caller
  // from moving them again.
  return { layer, matrix: IDENTITY_AFFINE, size, centerLocal: center, ...projectedCorners(projection, surface, anchor) }
}

function anchorAt(comp: Composition, layer: Layer, t: number): Vector {
  return evaluateProperty(layer.transform.anchor, t, makeEvaluationContext(comp, layer, 'transform.anchor'))
}

/**
 * Finds the corners by three steps of fallback: the four projected corners, then the upright
 * rectangle round the visible outline, then one point repeated four times. The result thus has
 * four corners even when the box lies wholly behind the camera.
 */
function projectedCorners({ world, camera, plane }: LayerPlaneProjection, box: CenteredRect, anchor: Vector) {
  // The product applies `world` first and `camera.view` second, taking points from layer to world
  // to camera in one step.
  const toView = multiplyMat4(camera.view, world)
  const inView = rectCorners(box.center, box.size).map(({ x, y }) => transformPoint3(toView, { x, y, z: 0 }))
  // One sum tests three numbers, since a NaN or an infinity in x, y or z carries through to it.
  // Such a box skips clipping and projection and gets an empty outline.
  const isFinite = inView.every(({ x, y, z }) => Number.isFinite(x + y + z))
  // Clipping must come before projection: a corner behind the camera has no usable image, but the
  // edges leading to it may still be partly in view. With no piece left, the default makes the
  // outline empty.
  const [clipped = []] = isFinite ? clipToNearPlane(inView, camera.near) : []
  const outline = clipped.map((point) => projectViewPointClamped(camera, point))
  // Unlike `outline`, this keeps one entry per corner, null where the corner cannot be projected.
  // A single null rejects all four, as a mixture would no longer match the order of the corners.
  const projected = isFinite ? inView.map((point) => flatPoint(projectViewPoint(camera, point))) : []
  const anchorPoint = flatPoint(projectLayerPoint(world, camera, anchor))
  const corners =
    projected.length === 4 && projected.every((point) => point !== null)
      ? (projected as LayerBox['corners'])
      : outline.length > 0
        ? cornersAround(outline)
        : fourTimes(anchorPoint ?? { x: camera.centerX, y: camera.centerY })
  // The anchor falls back on its own: to the mean of the outline's points, then to a copy of the
  // first corner. The copy keeps the two from being one object.
  return { corners, outline, anchorComp: anchorPoint ?? middleOf(outline) ?? { ...corners[0] }, plane }
}

/**
 * Copies just x and y, so nothing else the projection may carry ends up in the box.
 */
function flatPoint(point: Vec2 | null): Vec2 | null {
  return point && { x: point.x, y: point.y }
}

function fourTimes(point: Vec2): LayerBox['corners'] {
  return [{ ...point }, { ...point }, { ...point }, { ...point }]
}

/**
 * The upright rectangle round the points. With x from 10 to 30 and y from 0 to 40 the centre is
 * (20, 20) and the size 20 by 40. Needs at least one point, because `Math.min()` of nothing is
 * Infinity; the caller checks the length.
 */
function cornersAround(points: readonly Vec2[]): LayerBox['corners'] {
  const xs = points.map(({ x }) => x)
  const ys = points.map(({ y }) => y)
  const [left, right] = [Math.min(...xs), Math.max(...xs)]
  const [top, bottom] = [Math.min(...ys), Math.max(...ys)]
  return rectCorners({ x: (left + right) / 2, y: (top + bottom) / 2 }, { x: right - left, y: bottom - top })
}

/**
 * The mean of the points, not the centroid of the area: many points close together pull it their
 * way. The test for an empty list must stay first, since `reduce` without a start value throws on
 * one.
 */
function middleOf(points: readonly Vec2[]): Vec2 | null {
  if (points.length === 0) return null
  const sum = points.reduce((a, b) => ({ x: a.x + b.x, y: a.y + b.y }))
  return { x: sum.x / points.length, y: sum.y / points.length }
}

/** No side is shorter than this, so that it can be scaled. */
const SMALLEST_SIDE = 1e-4

/** Null for a path without vertices. */
export function layerLocalBounds(
  comp: Composition,
  project: MediaSources,
  layer: Layer,
  t: number,
): LocalBounds | null {
  const props = evaluatedProps(layer, comp, t)
  const matrix = layerMatrix2D(comp, layer, t)
  // Asked before the type of the props, because the outline of these layers follows from the
  // layers they link and not from a size of their own.
  if (isConnectorOrHull(layer)) return pathBounds(linkedOutline(comp, layer, t), matrix)
  if (props.type === 'shape') {
    // A path shape that has no path yet goes on to its `size` below.
    if (props.shape.kind === 'path' && props.shape.path) {
      return pathBounds(interpolateKeyframes(props.shape.path, t), matrix)
    }
    return centeredBounds(interpolateKeyframes(props.shape.size, t), matrix)
  }
  return centeredBounds(layerContentBox(layer, comp, project, t).size, matrix)
}

/**
 * Sets the rectangle round the layer's origin. A size of 400 by 0 becomes 400 by 0.0001 with its
 * origin at (-200, -0.00005). The sides are raised before they are halved, so the rectangle stays
 * centred.
 */
function centeredBounds({ x, y }: Vec2, matrix: Affine2D): LocalBounds {
  const size = { x: Math.max(SMALLEST_SIDE, x), y: Math.max(SMALLEST_SIDE, y) }
  return { matrix, origin: { x: -size.x / 2, y: -size.y / 2 }, size }
}

/**
 * Unlike `centeredBounds`, the origin is where the path begins, which can be anywhere. A level
 * line from (10, 20) to (60, 20) gives origin (10, 20) and size 50 by 0.0001: the raised side
 * grows downwards and the origin stays.
 */
function pathBounds(path: PathValue | null, matrix: Affine2D): LocalBounds | null {
  const bounds = path && exactPathBounds(path)
  if (!bounds) return null
  const { minX, minY, maxX, maxY } = bounds
  const size = { x: Math.max(SMALLEST_SIDE, maxX - minX), y: Math.max(SMALLEST_SIDE, maxY - minY) }
  return { matrix, origin: { x: minX, y: minY }, size }
}
