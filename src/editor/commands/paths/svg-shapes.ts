import { applyAffine2D, applyAffineLinear2D, averageAffineScale } from '../../../document/geometry/affine-2d.ts'
import { type Bounds, growBounds, intersectBounds, uniteBounds } from '../../../document/geometry/bounds.ts'
import { contourCubics, endTangent, isStraightCubic, startTangent } from '../../../document/paths/bezier.ts'
import { flattenContour } from '../../../document/paths/flatten.ts'
import { canEncloseArea, exactPathBounds } from '../../../document/paths/path-bounds.ts'
import { cornerVertex, rebuildPath } from '../../../document/paths/path-model.ts'
import { polygonArea } from '../../../document/paths/polylines.ts'
import type { StrokeExtras } from '../../../document/paths/stroke-geometry.ts'
import type { Affine2D } from '../../../document/records/geometry-types.ts'
import type { StrokeCap, StrokeJoin } from '../../../document/records/layer-types.ts'
import { newDocumentLayerColor } from '../../../document/records/new-document-defaults.ts'
import type { Contour, PathValue, Vec2 } from '../../../document/records/value-types.ts'
import { parseSvg, SVG_NAMESPACE } from '../../../media/svg/svg-document.ts'
import { layOutSvg } from '../../../media/svg/svg-layout.ts'
import { svgPixelSize } from '../../../media/svg/svg-size.ts'
import { groupOpacity, readSvgPaint, type SvgPaint } from './svg-paint.ts'
import { parseSvgPathData, svgShapeToPathData } from './svg-path-data.ts'

/** Shapes of one drawing that look alike, in the drawing's own pixels. */
export interface SvgShapeGroup {
  contours: Contour[]
  /** Null when it isn't filled. */
  fill: SvgPaint | null
  /** Null without a stroke. */
  stroke: (SvgPaint & StrokeEnds & { width: number; dashes?: Dashes }) | null
  evenOdd: boolean
  fillOverStroke?: true
  /** Percent, of fill and stroke as a whole. */
  opacity?: number
}

interface StrokeEnds {
  cap: StrokeCap
  join: StrokeJoin
  /** Only for mitred corners. */
  miterLimit?: number
}

type Dashes = Pick<StrokeExtras, 'dash' | 'dashGap' | 'dashOffset'>

interface SvgDrawing {
  size: Vec2
  groups: SvgShapeGroup[]
  /** What couldn't be converted, in words. */
  skipped: string[]
}

const SKIPPED_ELEMENTS: ReadonlyMap<string, string> = new Map([
  ['text', 'text'],
  ['tspan', 'text'],
  ['textPath', 'text on a path'],
  ['image', 'embedded images'],
  ['foreignObject', 'embedded HTML'],
  ['use', 'cloned <use> references'],
])
const SKIPPED_STYLES = [
  ['mask', 'masks'],
  ['filter', 'filters'],
  ['mix-blend-mode', 'blend modes'],
] as const
const MARKERS = ['marker-start', 'marker-mid', 'marker-end']
const PLAIN_VALUES: readonly string[] = ['', 'none', 'normal']
const DEFINITIONS = 'defs, clipPath, mask, pattern, marker, symbol'
const INVISIBLE = 0.001
const DOT_LENGTH = 0.01
const NO_PATH: PathValue = { closed: true, vertices: [] }

/** Null when the text is no SVG drawing, or has no size. */
export async function readSvgDrawing(text: string): Promise<SvgDrawing | null> {
  const root = parseSvg(text)
  const size = root && svgPixelSize(root)
  if (!size) return null
  return layOutSvg(root, size, (drawing) => ({ size: { x: size.width, y: size.height }, ...convertElements(drawing) }))
}

/** Of an element and the groups around it. */
function stylesAround(element: Element, view: Window): CSSStyleDeclaration[] {
  const styles: CSSStyleDeclaration[] = []
  for (let each: Element | null = element; each; each = each.parentElement) styles.push(view.getComputedStyle(each))
  return styles
}

function convertElements(drawing: SVGSVGElement): Pick<SvgDrawing, 'groups' | 'skipped'> {
  const groups = new ShapeGroups()
  const skipped = new Set<string>()
  const fadedGroups = new Map<Element, Bounds[]>()
  const view = drawing.ownerDocument.defaultView!
  for (const element of drawing.querySelectorAll<SVGGraphicsElement>('*')) {
    if (element.namespaceURI !== SVG_NAMESPACE || element.closest(DEFINITIONS)) continue
    const styles = stylesAround(element, view)
    // Children don't inherit `display`, yet nothing in a hidden group is drawn.
    if (styles.some(({ display }) => display === 'none')) continue
    const phrase = SKIPPED_ELEMENTS.get(element.localName)
    if (phrase) skipped.add(phrase)
    const data = phrase ? null : svgShapeToPathData(element)
    const style = view.getComputedStyle(element)
    if (!data || style.visibility === 'hidden') continue
    const matrix = matrixOf(element, drawing)
    const outline = parseSvgPathData(data).map((contour) => withLength(mapContour(contour, matrix)))
    const width = strokeWidthOf(element, style, matrix)
    const reach = style.strokeLinecap === 'square' ? width / 2 : 0
    // Longer lines would fill another area.
    const isFilled = style.fill !== 'none' && outline.some(({ vertices }) => canEncloseArea(vertices))
    const isLengthened = reach > 0 && !isFilled
    const contours = isLengthened ? outline.map((contour) => lengthenContour(contour, reach)) : outline
    const bounds = exactPathBounds(rebuildPath(NO_PATH, contours))
    if (!bounds) continue
    const drawn = growBounds(bounds, width / 2, width / 2)
    if (clippedElements(element, view).some((each) => !isWithinClip(each, drawing, drawn))) skipped.add('clip paths')
    for (const [property, name] of SKIPPED_STYLES) {
      if (styles.some((each) => !PLAIN_VALUES.includes(each.getPropertyValue(property)))) skipped.add(name)
    }
    if (hasMarkers(element, style)) skipped.add('arrowheads')
    const opacity = groupOpacity(element)
    // Faded by itself, the fill would show through the stroke.
    const fadesAsWhole = opacity > INVISIBLE && opacity < 1 && width > INVISIBLE && style.fill !== 'none'
    const paintOf = (side: 'fill' | 'stroke'): SvgPaint | null => {
      const paint = readSvgPaint({ element, matrix, bounds, opacity: fadesAsWhole ? 1 : opacity }, side)
      if (paint !== 'unknown') {
        if (paint?.lost) skipped.add(paint.lost)
        return paint
      }
      skipped.add('patterns')
      return { color: newDocumentLayerColor(side === 'fill' ? 'shapeFill' : 'shapeStroke') }
    }
    const strokePaint = width > INVISIBLE ? paintOf('stroke') : null
    if (strokePaint && hasUnevenDashes(style)) skipped.add('uneven dashes')
    const fill = paintOf('fill')
    if (!fill && !strokePaint) continue
    // Shapes that fade one by one show through each other.
    if (coversOthersInGroup(element, drawn, fadedGroups)) skipped.add('transparency of groups')
    const dashes = strokePaint && lengthenDashes(dashesOf(style, matrix), reach, isLengthened)
    const stroke = strokePaint && { ...strokePaint, width, ...strokeEndsOf(style), ...(dashes && { dashes }) }
    const evenOdd = style.getPropertyValue('fill-rule') === 'evenodd'
    const isFillOnTop = stroke && /^(?:markers )?stroke/.test(style.getPropertyValue('paint-order'))
    const shape = {
      ...{ contours, fill, stroke, evenOdd },
      ...(isFillOnTop && { fillOverStroke: true as const }),
      ...(fadesAsWhole && { opacity: 100 * opacity }),
    }
    groups.add(shape, drawn)
  }
  return { groups: groups.list, skipped: [...skipped] }
}

/** Shapes inherit them from their groups, but only lines have them. */
function hasMarkers({ localName }: Element, style: CSSStyleDeclaration): boolean {
  const isLine = /^(?:path|line|polyline|polygon)$/.test(localName)
  return isLine && MARKERS.some((name) => !PLAIN_VALUES.includes(style.getPropertyValue(name)))
}

/** Whether a half transparent group round the element has drawn in the same place before; remembers what this one draws. */
function coversOthersInGroup(element: Element, drawn: Bounds, fadedGroups: Map<Element, Bounds[]>): boolean {
  let coversOthers = false
  for (let group = element.parentElement; group && groupOpacity(group) < 1; group = group.parentElement) {
    const others = fadedGroups.get(group) ?? []
    coversOthers ||= others.some((other) => intersectBounds(other, drawn) !== null)
    others.push(drawn)
    fadedGroups.set(group, others)
  }
  return coversOthers
}

/** Gathers shapes that look alike, as long as that doesn't change what covers what. */
class ShapeGroups {
  readonly #groups: { group: SvgShapeGroup; look: string | null; bounds: Bounds }[] = []

  get list(): SvgShapeGroup[] {
    return this.#groups.map(({ group }) => group)
  }

  add(shape: SvgShapeGroup, bounds: Bounds): void {
    const { contours, ...paints } = shape
    // A gradient spans one shape.
    const isPlain = !shape.fill?.paint && !shape.stroke?.paint
    // Where filled shapes of one path overlap, they add up if they run the same way round.
    const canOverlap = shape.fill?.color.a === 1 && !shape.stroke && !shape.evenOdd
    const look = isPlain ? JSON.stringify([paints, canOverlap && isClockwise(contours)]) : null
    for (const known of this.#groups.toReversed()) {
      const overlaps = intersectBounds(known.bounds, bounds) !== null
      if (isPlain && known.look === look && (canOverlap || !overlaps)) {
        known.group.contours.push(...contours)
        known.bounds = uniteBounds(known.bounds, bounds)
        return
      }
      if (overlaps) break
    }
    this.#groups.push({ group: shape, look, bounds })
  }
}

/** By the larger ones; the others are holes. */
function isClockwise(contours: readonly Contour[]): boolean {
  return contours.reduce((sum, contour) => sum + polygonArea(flattenContour(contour)), 0) > 0
}

/** An element and the groups around it, as far as they have a clip path. */
function clippedElements(element: Element, view: Window): SVGGraphicsElement[] {
  const clipped: Element[] = []
  for (let each: Element | null = element; each; each = each.parentElement) {
    if (!PLAIN_VALUES.includes(view.getComputedStyle(each).clipPath)) clipped.push(each)
  }
  return clipped as SVGGraphicsElement[]
}

/** Many programs clip all that they export to its frame, which cuts nothing away. */
function isWithinClip(clipped: SVGGraphicsElement, drawing: SVGSVGElement, drawn: Bounds): boolean {
  const { ownerDocument: document } = clipped
  const [, id = ''] = /#(.+?)["']?\)/.exec(document.defaultView!.getComputedStyle(clipped).clipPath) ?? []
  const clip = document.getElementById(id)
  const [frame, ...others] = clip?.children ?? []
  const isPlain = frame?.localName === 'rect' && others.length === 0 && !clip!.hasAttribute('clipPathUnits')
  if (!isPlain || [clip!, frame].some((each) => each.hasAttribute('transform')) || frame.hasAttribute('rx'))
    return false
  const matrix = matrixOf(clipped, drawing)
  if (matrix[1] !== 0 || matrix[2] !== 0) return false
  const contours = parseSvgPathData(svgShapeToPathData(frame) ?? '').map((contour) => mapContour(contour, matrix))
  const box = exactPathBounds(rebuildPath(NO_PATH, contours))
  const isInside = (side: 'X' | 'Y') =>
    box![`min${side}`] <= drawn[`min${side}`] + INVISIBLE && box![`max${side}`] >= drawn[`max${side}`] - INVISIBLE
  return box !== null && isInside('X') && isInside('Y')
}

/** To the drawing's upper left corner. */
function matrixOf(element: SVGGraphicsElement, drawing: SVGSVGElement): Affine2D {
  const matrix = element.getScreenCTM()
  if (!matrix) return [1, 0, 0, 1, 0, 0]
  const { left, top } = drawing.getBoundingClientRect()
  return [matrix.a, matrix.b, matrix.c, matrix.d, matrix.e - left, matrix.f - top]
}

function mapContour({ closed, vertices }: Contour, matrix: Affine2D): Contour {
  return {
    closed,
    vertices: vertices.map((vertex) => ({
      ...vertex,
      p: applyAffine2D(matrix, vertex.p),
      in: applyAffineLinear2D(matrix, vertex.in),
      out: applyAffineLinear2D(matrix, vertex.out),
    })),
  }
}

function strokeWidthOf(element: SVGElement, style: CSSStyleDeclaration, matrix: Affine2D): number {
  if (style.stroke === 'none') return 0
  const width = Number.parseFloat(style.strokeWidth)
  const unit = style.strokeWidth.endsWith('%') ? diagonalAround(element) / Math.SQRT2 / 100 : 1
  return (Number.isFinite(width) ? width * unit : 1) * strokeScaleOf(style, matrix)
}

/** Of the drawing, or of the one nested in it that the element belongs to. */
function diagonalAround({ ownerSVGElement: drawing }: SVGElement): number {
  const { width, height } = drawing!.viewBox.baseVal
  return width > 0 ? Math.hypot(width, height) : Math.hypot(drawing!.width.baseVal.value, drawing!.height.baseVal.value)
}

/** Drawings may keep their lines as thick as they are, however large the shapes are drawn. */
function strokeScaleOf({ vectorEffect }: CSSStyleDeclaration, matrix: Affine2D): number {
  return vectorEffect === 'non-scaling-stroke' ? 1 : averageAffineScale(matrix)
}

const dashLengths = ({ strokeDasharray }: CSSStyleDeclaration): number[] =>
  strokeDasharray.split(',').map((length) => Number.parseFloat(length) || 0)

function hasUnevenDashes(style: CSSStyleDeclaration): boolean {
  const lengths = dashLengths(style)
  // A pattern with an odd number of lengths goes on with dashes and gaps exchanged.
  const pattern = lengths.length % 2 === 0 ? lengths : [...lengths, ...lengths]
  return pattern.some((length, index) => length !== pattern[index % 2])
}

/** Layers draw shorter dashes as a solid line. */
const SHORTEST_DASH = 0.02

/** Of a pattern with several lengths the first dash and gap. Dashes without length are dots, made by their ends. */
function dashesOf(style: CSSStyleDeclaration, matrix: Affine2D): Dashes | null {
  const [dash = 0, gap = dash] = dashLengths(style)
  if (dash < 0 || gap <= 0) return null
  const scale = strokeScaleOf(style, matrix)
  const offset = Number.parseFloat(style.strokeDashoffset) || 0
  return { dash: Math.max(SHORTEST_DASH, dash * scale), dashGap: gap * scale, dashOffset: -offset * scale }
}

/** A bevelled corner is a mitred one that may never reach out. */
function strokeEndsOf({ strokeLinecap, strokeLinejoin, strokeMiterlimit }: CSSStyleDeclaration): StrokeEnds {
  const cap = strokeLinecap === 'round' ? 'round' : 'butt'
  if (strokeLinejoin === 'round') return { cap, join: 'round' }
  return { cap, join: 'miter', miterLimit: strokeLinejoin === 'bevel' ? 1 : Number(strokeMiterlimit) || 4 }
}

/** Canvases leave out lines without length, which drawings have for dots. */
function withLength(contour: Contour): Contour {
  const [first, ...others] = contour.vertices
  const isDot = first && others.every(({ p }) => Math.hypot(p.x - first.p.x, p.y - first.p.y) < DOT_LENGTH / 2)
  if (!isDot || contourCubics(contour).some((cubic) => !isStraightCubic(cubic))) return contour
  const { x, y } = first.p
  return { closed: false, vertices: [cornerVertex(x - DOT_LENGTH / 2, y), cornerVertex(x + DOT_LENGTH / 2, y)] }
}

// Sharp ends of layers are cut off where the line ends. Square ones reach further, for which the line gets longer.

function lengthenContour(contour: Contour, reach: number): Contour {
  const { closed, vertices } = contour
  const segments = contourCubics(contour)
  const [first, last] = [segments[0], segments.at(-1)]
  if (closed || !first || !last) return contour
  const [back, on] = [startTangent(first), endTangent(last)]
  const [start, end] = [first[0], last[3]]
  const between = vertices.slice(isStraightCubic(first) ? 1 : 0, isStraightCubic(last) ? -1 : undefined)
  return {
    closed,
    vertices: [
      cornerVertex(start.x - back.x * reach, start.y - back.y * reach),
      ...between,
      cornerVertex(end.x + on.x * reach, end.y + on.y * reach),
    ],
  }
}

/** Null when they meet. */
function lengthenDashes(dashes: Dashes | null, reach: number, isLengthened: boolean): Dashes | null {
  if (!dashes || reach === 0) return dashes
  const { dash, dashGap, dashOffset } = dashes
  if (dashGap <= 2 * reach) return null
  return {
    dash: dash + 2 * reach,
    dashGap: dashGap - 2 * reach,
    dashOffset: isLengthened ? dashOffset : dashOffset - reach,
  }
}
