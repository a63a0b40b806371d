import { evaluateProperty } from '../../../document/evaluation/evaluate-property.ts'
import { type EvaluationContext, makeEvaluationContext } from '../../../document/evaluation/evaluation-context.ts'
import { dashLengthAt, strokeStyleAt } from '../../../document/evaluation/stroke-style.ts'
import { applyAffine2D, applyAffineLinear2D, IDENTITY_AFFINE } from '../../../document/geometry/affine-2d.ts'
import type { Bounds } from '../../../document/geometry/bounds.ts'
import { linkedOutline } from '../../../document/layers/layer-outlines.ts'
import { drawnMatrix2D, drawnWorldMatrix } from '../../../document/layers/layer-placement.ts'
import { splitRigidInPlane } from '../../../document/layers/layer-planes.ts'
import {
  applyPathEffects,
  gradientBounds,
  shapeLayerPath,
  shapeOutlineValues,
} from '../../../document/layers/shape-outlines.ts'
import { exactPathBounds } from '../../../document/paths/path-bounds.ts'
import { mapPathVertices, pathVertices } from '../../../document/paths/path-model.ts'
import { DEFAULT_STROKE_EXTRAS, type StrokeExtras } from '../../../document/paths/stroke-geometry.ts'
import type { Composition } from '../../../document/records/document-types.ts'
import type { Affine2D, Mat4 } from '../../../document/records/geometry-types.ts'
import type { Layer, ShapeProps, StrokeCap, StrokeJoin, StrokePosition } from '../../../document/records/layer-types.ts'
import { newDocumentLayerColor } from '../../../document/records/new-document-defaults.ts'
import { isLayer3D } from '../../../document/records/three-d-switch.ts'
import { isConnectorOrHull, shapePropsOf } from '../../../document/records/value-predicates.ts'
import type { Color, Paint, PathValue, Vec2 } from '../../../document/records/value-types.ts'
import { copyRecord } from '../working-copy.ts'
import { gradientWithin, placeGradient } from './gradient-places.ts'

const NO_BOUNDS: Bounds = { minX: 0, minY: 0, maxX: 0, maxY: 0 }

export function transformPath(path: PathValue, matrix: Affine2D): PathValue {
  return mapPathVertices(path, (vertex) => ({
    p: applyAffine2D(matrix, vertex.p),
    in: applyAffineLinear2D(matrix, vertex.in),
    out: applyAffineLinear2D(matrix, vertex.out),
  }))
}

export function translatePath(path: PathValue, offset: Vec2): PathValue {
  return transformPath(path, [1, 0, 0, 1, offset.x, offset.y])
}

/** The box round all vertices and the ends of their handles; null when there are none. */
export function pathBounds(path: PathValue): { min: Vec2; max: Vec2 } | null {
  const min = { x: Infinity, y: Infinity }
  const max = { x: -Infinity, y: -Infinity }
  for (const { p, in: arriving, out: leaving } of pathVertices(path)) {
    for (const handle of [{ x: 0, y: 0 }, arriving, leaving]) {
      const [x, y] = [p.x + handle.x, p.y + handle.y]
      if (!Number.isFinite(x) || !Number.isFinite(y)) continue
      min.x = Math.min(min.x, x)
      min.y = Math.min(min.y, y)
      max.x = Math.max(max.x, x)
      max.y = Math.max(max.y, y)
    }
  }
  return min.x <= max.x ? { min, max } : null
}

/** The middle of a drawn path, where its layer has the anchor; null for other layers and empty paths. */
export function pathMiddle({ props }: Layer): Vec2 | null {
  if (props.type !== 'shape' || props.shape.kind !== 'path' || !props.shape.path) return null
  const bounds = pathBounds(props.shape.path.value)
  return bounds && { x: (bounds.min.x + bounds.max.x) / 2, y: (bounds.min.y + bounds.max.y) / 2 }
}

export interface LayerPlacement {
  matrix: Affine2D
  /** Where the plane lies in which the matrix works; only for 3D layers. */
  plane?: Mat4
}

/** From the layer's content to the composition. */
export function layerToCompMatrix(comp: Composition, layer: Layer, time: number): LayerPlacement {
  if (!isLayer3D(layer)) return { matrix: drawnMatrix2D(comp, layer, time) }
  const { rigid, inPlane } = splitRigidInPlane(drawnWorldMatrix(comp, layer, time))
  return { matrix: inPlane, plane: rigid }
}

interface PathInComp {
  path: PathValue
  paint: StaticPathPaint
  plane?: Mat4
}

/** What the gradients of a shape, connector or hull with this outline are measured by, in the outline's space. */
function gradientBox(comp: Composition, layer: Layer, outline: PathValue, time: number): Bounds | null {
  const values = shapeOutlineValues(comp, layer, time)
  return values ? gradientBounds(values, outline) : exactPathBounds(outline)
}

/** The outline of a shape, connector or hull as it is painted, in the layer's own pixels; null for other layers. */
function paintedOutline(comp: Composition, layer: Layer, time: number): PathValue | null {
  if (!isConnectorOrHull(layer)) return shapeLayerPath(comp, layer, time)
  const outline = linkedOutline(comp, layer, time)
  return outline && applyPathEffects(comp, layer, time, outline)
}

/** What the gradients of a layer are measured by, in its own pixels; null for all but shapes, connectors and hulls. */
export function layerGradientBox(comp: Composition, layer: Layer, time: number): Bounds | null {
  const outline = paintedOutline(comp, layer, time)
  return outline && gradientBox(comp, layer, outline, time)
}

/** The outline of a shape, connector or hull in pixels of the composition, painted as it looks; null without one. */
export function layerPathInComp(comp: Composition, layer: Layer, time: number): PathInComp | null {
  const outline = paintedOutline(comp, layer, time)
  if (!outline) return null
  if (isConnectorOrHull(layer)) {
    return { path: outline, paint: placedPaint(comp, layer, time, outline, IDENTITY_AFFINE) }
  }
  const { matrix, plane } = layerToCompMatrix(comp, layer, time)
  const paint = placedPaint(comp, layer, time, outline, matrix)
  return { path: transformPath(outline, matrix), paint, ...(plane && { plane }) }
}

function placedPaint(
  comp: Composition,
  layer: Layer,
  time: number,
  outline: PathValue,
  matrix: Affine2D,
): StaticPathPaint {
  return placePaint(layerPaintSnapshot(comp, layer, time), gradientBox(comp, layer, outline, time) ?? NO_BOUNDS, matrix)
}

export interface StaticPathPaint {
  fill: Color
  stroke: Color
  strokeWidth: number
  fillPaint?: Paint
  strokePaint?: Paint
  strokeCap?: StrokeCap
  strokeJoin?: StrokeJoin
  miterLimit?: number
  strokePosition?: StrokePosition
  fillOverStroke?: true
  /** Percent, of the layer as a whole. */
  opacity?: number
  /** How the stroke is trimmed, dashed and tapered; only what differs from a plain one. */
  extras?: Partial<StrokeExtras>
  /** The ends of gradients are places in the space of the outline, instead of fractions of its box. */
  hasPlacedGradients?: true
}

/** The paint on an outline that is larger by a factor. */
export function scaleStroke(paint: StaticPathPaint, factor: number): StaticPathPaint {
  const { strokeWidth, extras } = paint
  if (!extras) return { ...paint, strokeWidth: strokeWidth * factor }
  const lengths = (['dash', 'dashGap', 'dashOffset'] as const).flatMap((name) =>
    extras[name] === undefined ? [] : [[name, extras[name] * factor]],
  )
  return { ...paint, strokeWidth: strokeWidth * factor, extras: { ...extras, ...Object.fromEntries(lengths) } }
}

/** The paint for another outline, on which the parts that a stroke showed mean nothing. */
export function paintForOtherOutline({ extras, ...paint }: StaticPathPaint): StaticPathPaint {
  if (!extras) return paint
  const { dash = 0, dashGap = 0, dashOffset = 0 } = extras
  return dash > 0 ? { ...paint, extras: { dash, dashGap, dashOffset } } : paint
}

/** A paint of an outline goes along with that. `box` is what its gradients are measured by. */
export function placePaint(paint: StaticPathPaint, box: Bounds, matrix: Affine2D): StaticPathPaint {
  const { fillPaint, strokePaint } = paint
  const [a, b, c, d] = matrix
  return {
    ...scaleStroke(paint, (Math.hypot(a, b) + Math.hypot(c, d)) / 2),
    ...(fillPaint && { fillPaint: placeGradient(fillPaint, box, matrix) }),
    ...(strokePaint && { strokePaint: placeGradient(strokePaint, box, matrix) }),
    hasPlacedGradients: true,
  }
}

/** The paint as a layer with this outline stores it. */
export function paintWithin({ hasPlacedGradients, ...paint }: StaticPathPaint, outline: PathValue): StaticPathPaint {
  const { fillPaint, strokePaint } = paint
  const box = hasPlacedGradients && exactPathBounds(outline)
  if (!box) return paint
  return {
    ...paint,
    ...(fillPaint && { fillPaint: gradientWithin(fillPaint, box) }),
    ...(strokePaint && { strokePaint: gradientWithin(strokePaint, box) }),
  }
}

export function defaultShapePaint(): StaticPathPaint {
  return { fill: newDocumentLayerColor('shapeFill'), stroke: newDocumentLayerColor('shapeStroke'), strokeWidth: 0 }
}

export function opacitySnapshot(comp: Composition, layer: Layer, time: number): Pick<StaticPathPaint, 'opacity'> {
  const opacity = evaluateProperty(layer.transform.opacity, time, makeEvaluationContext(comp))
  return opacity === 100 ? {} : { opacity }
}

function extrasSnapshot(shape: ShapeProps, time: number, context: EvaluationContext): Partial<StrokeExtras> {
  const names = Object.keys(DEFAULT_STROKE_EXTRAS) as (keyof StrokeExtras)[]
  const valueOf = (name: keyof StrokeExtras) =>
    name === 'dash' ? dashLengthAt(shape, time, context) : evaluateProperty(shape[name], time, context)
  const values = names.map((name) => [name, valueOf(name)] as const)
  return Object.fromEntries(values.filter(([name, value]) => value !== DEFAULT_STROKE_EXTRAS[name]))
}

/** How a layer is painted at a time, if it is a shape, connector or hull. */
export function layerPaintSnapshot(comp: Composition, layer: Layer, time: number): StaticPathPaint {
  const shape = shapePropsOf(layer)
  const opacity = opacitySnapshot(comp, layer, time)
  if (!shape) return { ...defaultShapePaint(), ...opacity }
  const { fillPaint, strokePaint, miterLimit } = shape
  const context = makeEvaluationContext(comp)
  const extras = extrasSnapshot(shape, time, context)
  const { cap, join, position, fillOverStroke } = strokeStyleAt(shape, time, context)
  return {
    fill: { ...evaluateProperty(shape.fill, time, context) },
    stroke: { ...evaluateProperty(shape.stroke, time, context) },
    strokeWidth: evaluateProperty(shape.strokeWidth, time, context),
    ...(fillPaint && { fillPaint: copyRecord(fillPaint) }),
    ...(strokePaint && { strokePaint: copyRecord(strokePaint) }),
    // Only what the layer sets itself: the rest is the same on a new layer.
    ...(shape.strokeCap && { strokeCap: cap }),
    ...(shape.strokeJoin && { strokeJoin: join }),
    ...(miterLimit !== undefined && { miterLimit }),
    ...(shape.strokePosition && { strokePosition: position }),
    ...(fillOverStroke && { fillOverStroke }),
    ...opacity,
    ...(Object.keys(extras).length > 0 && { extras }),
  }
}
