/*
 * Works out the area a layer occupies in its own pixels, for collisions or for snapping. Shape
 * layers go through `shapeSource`, which builds fill and stroke in `unmaskedShape` and then clips
 * them by the masks; other layers use their masks, and in collision mode fall back on their
 * content box. Null stands for nothing to touch, and `sourceOf` keeps empty regions from passing
 * as a source, which lets the fallbacks be chained with `??`. `layerSnapRegion` adds the tests for
 * whether a layer is seen and answers an empty region instead of null.
 */
import { evaluateProperty } from '../../document/evaluation/evaluate-property.ts'
import { makeEvaluationContext } from '../../document/evaluation/evaluation-context.ts'
import { strokeStyleAt } from '../../document/evaluation/stroke-style.ts'
import { isLayerActiveAt } from '../../document/geometry/draw-rules.ts'
import { layerContentBox } from '../../document/layers/content-box.ts'
import type { CenteredRect } from '../../document/layers/layer-planes.ts'
import { collectMaskRegions, layerMaskRegion } from '../../document/layers/mask-regions.ts'
import { shapeLayerPath } from '../../document/layers/shape-outlines.ts'
import { readTransform } from '../../document/layers/transform-values.ts'
import { pathHasArea } from '../../document/paths/path-bounds.ts'
import { clipRegionByRegion, fillRegions, rectRegion, unionRegions } from '../../document/paths/regions.ts'
import { DEFAULT_STROKE_EXTRAS, type StrokeExtras } from '../../document/paths/stroke-geometry.ts'
import { piecesToRegions, type StrokePiece, strokeOutlinePieces } from '../../document/paths/stroke-outlines.ts'
import type { Composition, Project } from '../../document/records/document-types.ts'
import type { Region } from '../../document/records/geometry-types.ts'
import type { Layer, ShapeProps } from '../../document/records/layer-types.ts'
import type { AnimatedProperty } from '../../document/records/property-types.ts'
import { isGradientPaint } from '../../document/records/value-predicates.ts'
import type { Color, Paint, PathValue } from '../../document/records/value-types.ts'

/** What a layer is, to others that touch it. */
export interface ColliderSource {
  /** In the layer's own pixels. */
  region: Region
  /** Of a shape that is nothing but a stroke. */
  strokePieces?: readonly StrokePiece[]
  /**
   * Tells which rule gave the region; 'path-fallback' is the area of a path with neither visible
   * fill nor stroke.
   */
  source: 'shape' | 'stroke' | 'path-fallback' | 'masks' | 'box'
}

/** Bodies always have an area to collide with; snapping only sees what is drawn, or cut out by masks. */
type ColliderMode = 'collision' | 'snapping'

export function colliderSourceRegion(
  comp: Composition,
  project: Project,
  layer: Layer,
  t: number,
  mode: ColliderMode,
): ColliderSource | null {
  const box = boxRegion(layerContentBox(layer, comp, project, t))
  if (layer.props.type === 'shape') return shapeSource(comp, layer, layer.props.shape, t, box, mode)
  // Without a content box to fall back on, a layer that isn't a shape can be snapped to by its
  // masks alone.
  if (mode === 'snapping') return sourceOf(layerMaskRegion(comp, layer, t, box), 'masks')
  // Missing masks and masks that leave nothing both end up as an empty region, and so as the box.
  return sourceOf(collectMaskRegions(comp, layer, t, box)?.region ?? [], 'masks') ?? sourceOf(box, 'box')
}

function sourceOf(region: Region, source: ColliderSource['source']): ColliderSource | null {
  return region.length > 0 ? { region, source } : null
}

function boxRegion({ center, size }: CenteredRect): Region {
  // The negated comparisons also catch NaN, which `size.x <= 0` would let through.
  if (!(size.x > 0) || !(size.y > 0)) return []
  const half = { x: size.x / 2, y: size.y / 2 }
  return rectRegion({ x: center.x - half.x, y: center.y - half.y }, { x: center.x + half.x, y: center.y + half.y })
}

/**
 * A gradient counts as visible whatever the plain colour is. A missing paint isn't 'none', so it
 * goes on to the later tests.
 */
function isPaintVisible(paint: Paint | undefined, color: Color): boolean {
  return paint?.type !== 'none' && (isGradientPaint(paint) || color.a > 0.002)
}

function shapeSource(
  comp: Composition,
  layer: Layer,
  shape: ShapeProps,
  t: number,
  box: Region,
  mode: ColliderMode,
): ColliderSource | null {
  const path = shapeLayerPath(comp, layer, t)
  if (!path) return null
  const plain = unmaskedShape(comp, layer, shape, path, t, mode)
  const masks = plain && collectMaskRegions(comp, layer, t, box, mode === 'snapping')
  if (!plain || !masks) return plain
  const clipped = clipRegionByRegion(plain.region, masks.region)
  // The stroke pieces are left out on purpose: they describe the uncut stroke and would give parts
  // outside the masks.
  if (clipped.length > 0) return { region: clipped, source: plain.source }
  // Masks that cut everything away leave nothing to snap to, but a body keeps its unmasked shape,
  // so that it still has an area.
  return mode === 'snapping' ? null : plain
}

function unmaskedShape(
  comp: Composition,
  layer: Layer,
  shape: ShapeProps,
  path: PathValue,
  t: number,
  mode: ColliderMode,
): ColliderSource | null {
  // The name becomes the property path of the evaluation context, so it must match the key in the
  // shape's props.
  const valueOf = <Value extends number | Color>(name: string, property: AnimatedProperty<Value>) =>
    evaluateProperty(property, t, makeEvaluationContext(comp, layer, `props.shape.${name}`))
  const width = valueOf('strokeWidth', shape.strokeWidth)
  const hasStroke = width > 0.01 && isPaintVisible(shape.strokePaint, valueOf('stroke', shape.stroke))
  const pieces = hasStroke ? strokePieces(comp, shape, path, width, t, valueOf) : []
  const stroke = piecesToRegions(pieces)
  // A straight line has nothing to fill, but its stroke is there all the same.
  const enclosed = () => (pathHasArea(path) ? fillRegions(path) : [])
  // A visible fill can still be empty, as for a straight line; the stroke below then decides.
  const fill = isPaintVisible(shape.fillPaint, valueOf('fill', shape.fill)) ? enclosed() : []
  if (fill.length > 0) {
    const joined = unionRegions(fill, stroke)
    // Should the union come back empty, the fill is used without the stroke.
    return sourceOf(joined.length > 0 ? joined : fill, 'shape')
  }
  // A visible stroke settles the matter: if its outline is empty the answer is null, without
  // trying the path's area. The pieces go along so that parts can be built segment by segment.
  if (hasStroke) return stroke.length > 0 ? { region: stroke, strokePieces: pieces, source: 'stroke' } : null
  return mode === 'collision' ? sourceOf(enclosed(), 'path-fallback') : null
}

/**
 * Reads the optional stroke settings by name, then outlines the path with them.
 */
function strokePieces(
  comp: Composition,
  shape: ShapeProps,
  path: PathValue,
  width: number,
  t: number,
  valueOf: (name: string, property: AnimatedProperty<number>) => number,
): StrokePiece[] {
  // A copy, because the loop writes into it and the defaults are shared.
  const extras: StrokeExtras = { ...DEFAULT_STROKE_EXTRAS }
  const members = shape as unknown as Partial<Record<string, AnimatedProperty<number>>>
  for (const name of Object.keys(extras) as (keyof StrokeExtras)[]) {
    // The keys of the extras double as property names of the shape; one that the shape lacks keeps
    // its default.
    const property = members[name]
    if (property) extras[name] = valueOf(name, property)
  }
  const { cap, join } = strokeStyleAt(shape, t, makeEvaluationContext(comp))
  return strokeOutlinePieces(path, width, cap, join, extras)
}

/** What the viewport snaps to, in the layer's own pixels; empty for layers that aren't seen. */
export function layerSnapRegion(comp: Composition, project: Project, layer: Layer, t: number): Region {
  if (!layer.visible || layer.type === 'audio' || !isLayerActiveAt(layer, t)) return []
  // Zero opacity hides the layer, and so does NaN, as the comparison is negated.
  if (!(readTransform(comp, layer, layer.transform.opacity, 'opacity', t, true) > 0)) return []
  return colliderSourceRegion(comp, project, layer, t, 'snapping')?.region ?? []
}
