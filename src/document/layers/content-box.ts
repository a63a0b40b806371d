import { evaluateProperty } from '../evaluation/evaluate-property.ts'
import {
  evaluatedProject,
  type EvaluationContext,
  evaluationHooks,
  makeEvaluationContext,
} from '../evaluation/evaluation-context.ts'
import { interpolateKeyframes } from '../evaluation/keyframe-interpolation.ts'
import { strokeStyleAt } from '../evaluation/stroke-style.ts'
import { precompSourceTime } from '../evaluation/time-remap.ts'
import type { Bounds } from '../geometry/bounds.ts'
import { strokedPathBounds } from '../paths/path-bounds.ts'
import { intrinsicMediaSize } from '../paths/path-guides.ts'
import { paddedShapeBounds, strokeBoundsPadding } from '../paths/polygon-star-bounds.ts'
import type { Asset, Composition } from '../records/document-types.ts'
import type { Layer, ShapeProps, TextProps } from '../records/layer-types.ts'
import { actsAsAdjustmentLayer, isShapeLike } from '../records/value-predicates.ts'
import type { PathValue, Vec2 } from '../records/value-types.ts'
import { evaluatedProps } from './evaluated-layer.ts'
import { heldSourceOf } from './held-source.ts'
import { linkedOutline } from './layer-outlines.ts'
import type { CenteredRect } from './layer-planes.ts'

/** Where layers find their media and nested compositions: the project, or as much of it as is known. */
export interface MediaSources {
  readonly assets?: readonly Asset[]
  readonly compositions?: readonly Composition[]
}

const ORIGIN: Readonly<Vec2> = { x: 0, y: 0 }

/** The box round what a layer shows, with its strokes, in the layer's own pixels. */
export function layerContentBox(layer: Layer, comp: Composition, project: MediaSources, t: number): CenteredRect {
  const held = heldSourceBox(layer, comp, project, t)
  if (held) return held
  const props = evaluatedProps(layer, comp, t)
  switch (props.type) {
    case 'shape':
      return shapeBox(props.shape, t, makeEvaluationContext(comp))
    case 'connector':
    case 'convexHull':
      return linkedOutlineBox(comp, layer, props.shape, t)
    case 'solid':
      return centered(props.solid.size ?? { x: comp.width, y: comp.height })
    case 'text':
      return centered(textSize({ ...layer, props }, props.text, comp, t))
    case 'image':
    case 'video':
    case 'precomp':
      return centered(intrinsicMediaSize(layer, comp, project.assets, project.compositions) ?? { x: 100, y: 100 })
    default:
      return centered({ x: 2, y: 2 })
  }
}

/** What effects work on: of an adjustment layer, the whole composition. */
export function layerEffectBox(layer: Layer, comp: Composition, project: MediaSources, t: number): CenteredRect {
  return actsAsAdjustmentLayer(layer)
    ? centered({ x: comp.width, y: comp.height })
    : layerContentBox(layer, comp, project, t)
}

/** What is aligned with other layers: of a text without a box, the lines without the margin of its frame. */
export function layerAlignedBox(layer: Layer, comp: Composition, project: MediaSources, t: number): CenteredRect {
  const props = evaluatedProps(layer, comp, t)
  const isInLines = props.type === 'text' && !props.text.boxSize
  const lines = isInLines && evaluationHooks.measureTextFrame?.(comp, { ...layer, props }, t)?.lines
  return lines ? centered(lines) : layerContentBox(layer, comp, project, t)
}

export function layerContentSize(layer: Layer, comp: Composition, project: MediaSources, t: number): Vec2 {
  return layerContentBox(layer, comp, project, t).size
}

export function layerContentCenter(layer: Layer, t: number, comp: Composition): Vec2 {
  const isOffCenter = isShapeLike(layer) || layer.type === 'precomp'
  return isOffCenter ? layerContentBox(layer, comp, evaluatedProject, t).center : ORIGIN
}

function heldSourceBox(layer: Layer, comp: Composition, project: MediaSources, t: number): CenteredRect | null {
  const { props } = layer
  if (props.type !== 'precomp' || !props.precomp.holdsSource) return null
  const child = project.compositions?.find(({ id }) => id === props.precomp.compId)
  const source = heldSourceOf(layer, child)
  return (
    source && layerContentBox(source, child!, project, precompSourceTime(layer, child, t, makeEvaluationContext(comp)))
  )
}

function centered(size: Vec2): CenteredRect {
  return { center: ORIGIN, size }
}

function boxOfBounds({ minX, minY, maxX, maxY }: Bounds): CenteredRect {
  return {
    center: { x: (minX + maxX) / 2, y: (minY + maxY) / 2 },
    size: { x: Math.max(2, maxX - minX), y: Math.max(2, maxY - minY) },
  }
}

const NOTHING: CenteredRect = centered({ x: 2, y: 2 })

function shapeBox(shape: ShapeProps, t: number, context: EvaluationContext): CenteredRect {
  const { position } = strokeStyleAt(shape, t, context)
  const strokeWidth = interpolateKeyframes(shape.strokeWidth, t)
  if (shape.kind === 'path' && shape.path) {
    const bounds = boundsWithStroke(shape, interpolateKeyframes(shape.path, t), strokeWidth, t, context)
    return bounds ? boxOfBounds(bounds) : NOTHING
  }
  const size = interpolateKeyframes(shape.size, t)
  if (shape.kind === 'polygon' || shape.kind === 'star') {
    const points = interpolateKeyframes(shape.points, t)
    const innerRatio = shape.kind === 'star' ? interpolateKeyframes(shape.innerRadius, t) : undefined
    const { min, max } = paddedShapeBounds(size.x, size.y, points, innerRatio, shape.phase, strokeWidth, position)
    return boxOfBounds({ minX: min.x, minY: min.y, maxX: max.x, maxY: max.y })
  }
  const padding = 2 * strokeBoundsPadding(strokeWidth, position)
  return centered({ x: size.x + padding, y: size.y + padding })
}

function boundsWithStroke(
  shape: ShapeProps,
  path: PathValue,
  strokeWidth: number,
  t: number,
  context: EvaluationContext,
): Bounds | null {
  const { cap, join, position } = strokeStyleAt(shape, t, context)
  return strokedPathBounds(path, strokeWidth, cap, join, position)
}

export function linkedStrokeWidth(comp: Composition, layer: Layer, shape: ShapeProps, t: number): number {
  return evaluateProperty(shape.strokeWidth, t, makeEvaluationContext(comp, layer, 'props.shape.strokeWidth'))
}

function linkedOutlineBox(comp: Composition, layer: Layer, shape: ShapeProps, t: number): CenteredRect {
  const path = linkedOutline(comp, layer, t)
  const bounds =
    path && boundsWithStroke(shape, path, linkedStrokeWidth(comp, layer, shape, t), t, makeEvaluationContext(comp))
  return bounds ? boxOfBounds(bounds) : { center: { x: comp.width / 2, y: comp.height / 2 }, size: NOTHING.size }
}

function textSize(layer: Layer, text: TextProps, comp: Composition, t: number): Vec2 {
  if (!text.boxSize) return evaluationHooks.measureTextFrame?.(comp, layer, t)?.size ?? { x: 100, y: 100 }
  const { x, y } = interpolateKeyframes(text.boxSize, t)
  return { x: Math.max(2, x), y: Math.max(2, y) }
}
