import { gradientColorAt } from '../../../document/color/gradients.ts'
import { applyAffine2D, IDENTITY_AFFINE, multiplyAffine2D } from '../../../document/geometry/affine-2d.ts'
import { type Bounds, sizeOfBounds } from '../../../document/geometry/bounds.ts'
import type { Affine2D } from '../../../document/records/geometry-types.ts'
import type { Color, GradientStop, Paint, Vec2 } from '../../../document/records/value-types.ts'
import { SVG_NAMESPACE } from '../../../media/svg/svg-document.ts'
import { parseCssColor } from '../../kit/theme/css-color.ts'
import { linearEnds } from '../../state/layers/gradient-places.ts'

/** Pixels, and parts of a gradient, that nobody sees. */
const FLAT = 0.001

/** What a shape of a drawing is filled or stroked with. */
export interface SvgPaint {
  color: Color
  /** Only for gradients. */
  paint?: Paint
  /** What the paint can't show of a gradient, in words. */
  lost?: string
}

interface PaintedShape {
  element: SVGGraphicsElement
  /** From the element's own pixels to those of the drawing. */
  matrix: Affine2D
  /** Round its outline, in pixels of the drawing. */
  bounds: Bounds
  /** What its colours are faded by. */
  opacity: number
}

/** Null when nothing is painted, and "unknown" for patterns and the like. */
export function readSvgPaint(shape: PaintedShape, side: 'fill' | 'stroke'): SvgPaint | 'unknown' | null {
  const style = styleOf(shape.element)
  const value = style.getPropertyValue(side)
  const alpha = Number(style.getPropertyValue(`${side}-opacity`) || 1) * shape.opacity
  const [, id] = /^url\([^#]*#(.+?)["']?\)/.exec(value) ?? []
  if (id === undefined) {
    const color = value === 'none' ? null : parseCssColor(value)
    return color && fade(color, alpha)
  }
  const server = shape.element.ownerDocument.getElementById(id)
  return (server && readGradient(server, shape, alpha)) ?? 'unknown'
}

const styleOf = (element: Element) => element.ownerDocument.defaultView!.getComputedStyle(element)

function fade(color: Color, alpha: number): SvgPaint | null {
  const a = color.a * alpha
  return a > 0.001 ? { color: { ...color, a } } : null
}

/** Of the element and all groups round it, but not of the page. */
export function groupOpacity(element: Element | null): number {
  if (element?.namespaceURI !== SVG_NAMESPACE) return 1
  return Number(styleOf(element).opacity) * groupOpacity(element.parentElement)
}

function readGradient(server: Element, { element, matrix, bounds }: PaintedShape, alpha: number): SvgPaint | null {
  const chain = withTemplates(server)
  const stops = chain.map((each) => readStops(each, alpha)).find(({ length }) => length > 0)
  if (!stops) return null
  const attribute = (name: string) => chain.find((each) => each.hasAttribute(name))?.getAttribute(name)
  const number = (name: string, otherwise: number) => {
    const text = attribute(name) ?? ''
    const value = Number.parseFloat(text) / (text.endsWith('%') ? 100 : 1)
    return Number.isFinite(value) ? value : otherwise
  }
  const box = element.getBBox()
  const isInBox = attribute('gradientUnits') !== 'userSpaceOnUse'
  const toElement: Affine2D = isInBox ? [box.width, 0, 0, box.height, box.x, box.y] : IDENTITY_AFFINE
  const toDrawing = multiplyAffine2D(matrix, multiplyAffine2D(toElement, transformOf(chain)))
  const size = sizeOfBounds(bounds)
  const inBounds = ({ x, y }: Vec2): Vec2 => ({
    x: (x - bounds.minX) / (size.x || 1),
    y: (y - bounds.minY) / (size.y || 1),
  })
  const color = stops[0]!.color
  const isRepeated = /^(?:reflect|repeat)$/.test(attribute('spreadMethod') ?? '')
  const lost = isRepeated ? { lost: 'repeated gradients' } : {}
  if (server.localName === 'linearGradient') {
    const from = { x: number('x1', 0), y: number('y1', 0) }
    const [start, end] = linearEnds(from, { x: number('x2', 1), y: number('y2', 0) }, toDrawing)
    const isFlat = Math.min(size.x, size.y) < FLAT
    if (isFlat && !isInBox) return { ...paintAlongLine(bounds, start, end, stops), ...lost }
    return { color, paint: { type: 'linear', start: inBounds(start), end: inBounds(end), stops }, ...lost }
  }
  const [x, y] = [number('cx', 0.5), number('cy', 0.5)]
  const [start, end] = [x, x + number('r', 0.5)].map((at) => inBounds(applyAffine2D(toDrawing, { x: at, y })))
  const paint = { type: 'radial' as const, start: start!, end: end!, stops }
  if (!keepsCircles(toDrawing)) return { color, paint, lost: 'oval gradients' }
  const isCentered = number('fx', x) === x && number('fy', y) === y
  return { color, paint, ...(isCentered ? lost : { lost: 'off-center gradients' }) }
}

/** The ends of gradients are parts of a box. Upright and level lines have none: only what changes along them counts. */
function paintAlongLine({ minX, minY, maxX, maxY }: Bounds, start: Vec2, end: Vec2, stops: GradientStop[]): SvgPaint {
  const way = { x: end.x - start.x, y: end.y - start.y }
  const positionAt = (x: number, y: number) =>
    ((x - start.x) * way.x + (y - start.y) * way.y) / (way.x ** 2 + way.y ** 2 || 1)
  const from = positionAt(minX, minY)
  const change = positionAt(maxX, maxY) - from
  if (Math.abs(change) < FLAT) return { color: gradientColorAt(stops, from) }
  const [first, last] = [-from / change, (1 - from) / change]
  const paint: Paint = { type: 'linear', start: { x: first, y: first }, end: { x: last, y: last }, stops }
  return { color: stops[0]!.color, paint }
}

function keepsCircles([a, b, c, d]: Affine2D): boolean {
  const [width, height] = [Math.hypot(a, b), Math.hypot(c, d)]
  return Math.abs(width - height) < 0.02 * width && Math.abs(a * c + b * d) < 0.02 * width * height
}

/** A gradient takes what it doesn't say itself from the one that it refers to. */
function withTemplates(gradient: Element): Element[] {
  const chain = new Set<Element>()
  for (let each: Element | null = gradient; each && each.localName.endsWith('Gradient') && !chain.has(each);) {
    chain.add(each)
    const link: string | undefined = [...each.attributes].find(({ localName }) => localName === 'href')?.value
    each = link ? each.ownerDocument.getElementById(link.replace('#', '')) : null
  }
  return [...chain]
}

function readStops(gradient: Element, alpha: number): GradientStop[] {
  let reached = 0
  return [...gradient.children].flatMap((element) => {
    if (element.localName !== 'stop') return []
    const { offset } = element as SVGStopElement
    reached = Math.min(1, Math.max(reached, offset.baseVal))
    const style = styleOf(element)
    const color = parseCssColor(style.stopColor) ?? { r: 0, g: 0, b: 0, a: 0 }
    return { pos: reached, color: { ...color, a: color.a * Number(style.stopOpacity) * alpha } }
  })
}

function transformOf(chain: readonly Element[]): Affine2D {
  const own = chain.find((each) => each.hasAttribute('gradientTransform')) as SVGGradientElement | undefined
  const matrix = own?.gradientTransform.baseVal.consolidate()?.matrix
  return matrix ? [matrix.a, matrix.b, matrix.c, matrix.d, matrix.e, matrix.f] : IDENTITY_AFFINE
}
