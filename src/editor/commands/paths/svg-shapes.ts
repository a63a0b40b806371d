import { applyAffine2D, applyAffineLinear2D } from '../../../document/geometry/affine-2d.ts'
import type { Affine2D } from '../../../document/records/geometry-types.ts'
import type { Contour, Vec2 } from '../../../document/records/value-types.ts'
import { parseSvg, SVG_NAMESPACE } from '../../../media/svg/svg-document.ts'
import { layOutSvg } from '../../../media/svg/svg-layout.ts'
import { svgPixelSize } from '../../../media/svg/svg-size.ts'
import { parseSvgPathData, svgShapeToPathData } from './svg-path-data.ts'

/** Shapes of one drawing that look alike, in the drawing's own pixels. */
export interface SvgShapeGroup {
  contours: Contour[]
  hasFill: boolean
  /** 0 without a stroke. */
  strokeWidth: number
  evenOdd: boolean
}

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
  ['clip-path', 'clip paths'],
  ['mask', 'masks'],
  ['filter', 'filters'],
] as const
const DEFINITIONS = 'defs, clipPath, mask, pattern, marker, symbol'
const INVISIBLE = 0.001

/** Null when the text is no SVG drawing, or has no size. */
export async function readSvgDrawing(text: string): Promise<SvgDrawing | null> {
  const root = parseSvg(text)
  const size = root && svgPixelSize(root)
  if (!size) return null
  return layOutSvg(root, size, (drawing) => ({ size: { x: size.width, y: size.height }, ...convertElements(drawing) }))
}

/** Children don't inherit `display`, yet nothing in a hidden group is drawn. */
function isInHiddenGroup(element: Element, view: Window): boolean {
  for (let each: Element | null = element; each; each = each.parentElement) {
    if (view.getComputedStyle(each).display === 'none') return true
  }
  return false
}

function convertElements(drawing: SVGSVGElement): Pick<SvgDrawing, 'groups' | 'skipped'> {
  const groups = new Map<string, SvgShapeGroup>()
  const skipped = new Set<string>()
  const view = drawing.ownerDocument.defaultView!
  for (const element of drawing.querySelectorAll('*')) {
    if (element.namespaceURI !== SVG_NAMESPACE || element.closest(DEFINITIONS)) continue
    if (isInHiddenGroup(element, view)) continue
    const phrase = SKIPPED_ELEMENTS.get(element.localName)
    if (phrase) skipped.add(phrase)
    const data = phrase ? null : svgShapeToPathData(element)
    const style = view.getComputedStyle(element)
    if (!data || style.visibility === 'hidden') continue
    const matrix = matrixOf(element as SVGGraphicsElement, drawing)
    const contours = parseSvgPathData(data).map((contour) => mapContour(contour, matrix))
    if (contours.length === 0) continue
    for (const [property, name] of SKIPPED_STYLES) {
      if (!['', 'none'].includes(style.getPropertyValue(property))) skipped.add(name)
    }
    const look = readLook(style, matrix)
    if (!look.hasFill && look.strokeWidth === 0) continue
    const key = `${look.hasFill}|${look.strokeWidth.toFixed(2)}|${look.evenOdd}`
    const group = groups.get(key)
    if (group) group.contours.push(...contours)
    else groups.set(key, { ...look, contours })
  }
  return { groups: [...groups.values()], skipped: [...skipped] }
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

function readLook(style: CSSStyleDeclaration, [a, b, c, d]: Affine2D): Omit<SvgShapeGroup, 'contours'> {
  const number = (property: string) => {
    const value = Number.parseFloat(style.getPropertyValue(property))
    return Number.isFinite(value) ? value : 1
  }
  const isVisible = (property: string) =>
    isVisiblePaint(style.getPropertyValue(property)) && number(`${property}-opacity`) > INVISIBLE
  const width = number('stroke-width') * ((Math.hypot(a, b) + Math.hypot(c, d)) / 2)
  return {
    hasFill: isVisible('fill'),
    strokeWidth: isVisible('stroke') && width > INVISIBLE ? width : 0,
    evenOdd: style.getPropertyValue('fill-rule') === 'evenodd',
  }
}

function isVisiblePaint(paint: string): boolean {
  if (['', 'none', 'transparent'].includes(paint)) return false
  const [, alpha] = /^rgba?\([^,/]+[, ][^,/]+[, ][^,/]+[,/]\s*([\d.]+)\s*\)$/.exec(paint) ?? []
  return alpha === undefined || Number(alpha) > INVISIBLE
}
