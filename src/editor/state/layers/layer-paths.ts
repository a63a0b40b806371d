import { evaluateProperty } from '../../../document/evaluation/evaluate-property.ts'
import { setEvaluationComp } from '../../../document/evaluation/evaluation-context.ts'
import { hasStabilizeScaleToFit } from '../../../document/evaluation/stabilization.ts'
import { strokeStyleAt } from '../../../document/evaluation/stroke-style.ts'
import { applyAffine2D, applyAffineLinear2D, multiplyAffine2D } from '../../../document/geometry/affine-2d.ts'
import { affine2DToMat4, multiplyMat4 } from '../../../document/geometry/matrix-math.ts'
import { connectorPath } from '../../../document/layers/connector-path.ts'
import { layerWorldMatrix } from '../../../document/layers/layer-matrices.ts'
import { convexHullPath } from '../../../document/layers/layer-outlines.ts'
import { layerMatrix2D } from '../../../document/layers/layer-placement.ts'
import { splitRigidInPlane } from '../../../document/layers/layer-planes.ts'
import { applyPathEffects, shapeLayerPath } from '../../../document/layers/shape-outlines.ts'
import { stabilizationMatrix } from '../../../document/layers/tracker-matrices.ts'
import { mapPathVertices, pathVertices } from '../../../document/paths/path-model.ts'
import type { Composition } from '../../../document/records/document-types.ts'
import type { Affine2D, Mat4 } from '../../../document/records/geometry-types.ts'
import type { Layer, StrokeCap, StrokeJoin, StrokePosition } from '../../../document/records/layer-types.ts'
import { newDocumentLayerColor } from '../../../document/records/new-document-defaults.ts'
import { isLayer3D } from '../../../document/records/three-d-switch.ts'
import { isConnectorOrHull, shapePropsOf } from '../../../document/records/value-predicates.ts'
import type { Color, Paint, PathValue, Vec2 } from '../../../document/records/value-types.ts'
import { copyRecord } from '../working-copy.ts'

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

/** A picture that is fitted to the frame has its stabilisation in its content already. */
function contentStabilization(layer: Layer, time: number): Affine2D | null {
  return hasStabilizeScaleToFit(layer) ? null : stabilizationMatrix(layer, time)
}

/** From the layer's content to the composition. */
export function layerPathMatrix(comp: Composition, layer: Layer, time: number): Affine2D {
  const matrix = layerMatrix2D(comp, layer, time)
  const stabilization = contentStabilization(layer, time)
  return stabilization ? multiplyAffine2D(matrix, stabilization) : matrix
}

export interface LayerPlacement {
  matrix: Affine2D
  /** Where the plane lies in which the matrix works; only for 3D layers. */
  plane?: Mat4
}

export function layerToCompMatrix(comp: Composition, layer: Layer, time: number): LayerPlacement {
  if (!isLayer3D(layer)) return { matrix: layerPathMatrix(comp, layer, time) }
  const world = layerWorldMatrix(comp, layer, time, new Set([layer.id]), true)
  const stabilization = contentStabilization(layer, time)
  const { rigid, inPlane } = splitRigidInPlane(
    stabilization ? multiplyMat4(world, affine2DToMat4(stabilization)) : world,
  )
  return { matrix: inPlane, plane: rigid }
}

interface PathInComp {
  path: PathValue
  /** By how much widths of strokes grow. */
  strokeScale: number
  plane?: Mat4
}

/** The outline of a shape, connector or hull in pixels of the composition; null for other layers and without one. */
export function layerPathInComp(comp: Composition, layer: Layer, time: number): PathInComp | null {
  setEvaluationComp(comp)
  if (isConnectorOrHull(layer)) {
    const outlineOf = layer.props.type === 'connector' ? connectorPath : convexHullPath
    const outline = outlineOf(comp, layer, time)
    return outline && { path: applyPathEffects(layer, time, outline), strokeScale: 1 }
  }
  const outline = shapeLayerPath(layer, time)
  if (!outline) return null
  const { matrix, plane } = layerToCompMatrix(comp, layer, time)
  const [a, b, c, d] = matrix
  const strokeScale = (Math.hypot(a, b) + Math.hypot(c, d)) / 2
  return { path: transformPath(outline, matrix), strokeScale, ...(plane && { plane }) }
}

export interface StaticPathPaint {
  fill: Color
  stroke: Color
  strokeWidth: number
  fillPaint?: Paint
  strokePaint?: Paint
  strokeCap?: StrokeCap
  strokeJoin?: StrokeJoin
  strokePosition?: StrokePosition
  fillOverStroke?: true
}

export function defaultShapePaint(): StaticPathPaint {
  return { fill: newDocumentLayerColor('shapeFill'), stroke: newDocumentLayerColor('shapeStroke'), strokeWidth: 0 }
}

/** How a shape, connector or hull is painted at a time. */
export function layerPaintSnapshot(layer: Layer, time: number, strokeScale = 1): StaticPathPaint {
  const shape = shapePropsOf(layer)
  if (!shape) return defaultShapePaint()
  const { fillPaint, strokePaint } = shape
  const { cap, join, position, fillOverStroke } = strokeStyleAt(shape, time)
  return {
    fill: { ...evaluateProperty(shape.fill, time) },
    stroke: { ...evaluateProperty(shape.stroke, time) },
    strokeWidth: evaluateProperty(shape.strokeWidth, time) * strokeScale,
    ...(fillPaint && { fillPaint: copyRecord(fillPaint) }),
    ...(strokePaint && { strokePaint: copyRecord(strokePaint) }),
    // Only what the layer sets itself: the rest is the same on a new layer.
    ...(shape.strokeCap && { strokeCap: cap }),
    ...(shape.strokeJoin && { strokeJoin: join }),
    ...(shape.strokePosition && { strokePosition: position }),
    ...(fillOverStroke && { fillOverStroke }),
  }
}
