import type { Affine2D } from '../../../document/geometry/geometry-types.ts'
import { applyAffine2D, applyAffineLinear2D } from '../../../document/geometry/affine-2d.ts'
import type { Contour, Vec2 } from '../../../document/records/value-types.ts'
import { parseSvgPathData, svgShapeToPathData } from './svg-path-data.ts'

/** Shapes of one drawing that look alike, in the drawing's own pixels. */
export interface SvgShapeGroup {
  contours: Contour[]
  hasFill: boolean
  /** 0 without a stroke. */
  strokeWidth: number
  evenOdd: boolean
}

export interface SvgDrawing {
  size: Vec2
  groups: SvgShapeGroup[]
  /** What couldn't be converted, in words. */
  skipped: string[]
}

const SVG_NAMESPACE = 'http://www.w3.org/2000/svg'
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
  const parsed = new DOMParser().parseFromString(text, 'image/svg+xml')
  const root = parsed.documentElement
  const size = root.localName === 'svg' && !parsed.querySelector('parsererror') ? readSize(root) : null
  if (!size) return null
  root.setAttribute('width', String(size.x))
  root.setAttribute('height', String(size.y))
  return layOutAside(new XMLSerializer().serializeToString(root), size, (drawing) => ({
    size,
    ...convertElements(drawing),
  }))
}

function readSize(root: Element): Vec2 | null {
  const [x, y] = ['width', 'height'].map((name) => Number.parseFloat(root.getAttribute(name) ?? '')) as [number, number]
  const isRelative = ['width', 'height'].some((name) => root.getAttribute(name)?.includes('%'))
  if (x > 0 && y > 0 && Number.isFinite(x + y) && !isRelative) return { x, y }
  const box = (root.getAttribute('viewBox') ?? '')
    .split(/[\s,]+/)
    .filter(Boolean)
    .map(Number)
  const isBox = box.length === 4 && box.every(Number.isFinite) && box[2]! > 0 && box[3]! > 0
  return isBox ? { x: box[2]!, y: box[3]! } : null
}

/**
 * Lets the browser work out styles and places. Nothing of the file may run, load anything or change the editor's own
 * look: it lies in a page of its own that has no rights.
 */
async function layOutAside<Result>(svg: string, size: Vec2, read: (drawing: SVGSVGElement) => Result): Promise<Result> {
  const frame = document.createElement('iframe')
  frame.setAttribute('sandbox', 'allow-same-origin')
  Object.assign(frame.style, { position: 'fixed', left: '-100000px', top: '0', border: '0', pointerEvents: 'none' })
  Object.assign(frame.style, { width: `${size.x}px`, height: `${size.y}px` })
  const policy = "default-src 'none'; style-src-attr 'unsafe-inline'"
  frame.srcdoc = `<!doctype html><meta http-equiv="Content-Security-Policy" content="${policy}"><body style="margin:0">`
  const loaded = new Promise((resolve) => frame.addEventListener('load', resolve, { once: true }))
  document.body.append(frame)
  try {
    await loaded
    const page = frame.contentDocument!
    const parsed = new DOMParser().parseFromString(svg, 'image/svg+xml')
    const drawing = page.importNode(parsed.documentElement, true) as unknown as SVGSVGElement
    drawing.style.display = 'block'
    page.body.append(drawing)
    page.adoptedStyleSheets = [styleSheetOf(drawing, page)]
    return read(drawing)
  } finally {
    frame.remove()
  }
}

/** The editor's policy forbids the style elements of files, also in this page. */
function styleSheetOf(drawing: Element, page: Document): CSSStyleSheet {
  const sheet = new (page.defaultView as Window & typeof globalThis).CSSStyleSheet()
  sheet.replaceSync(Array.from(drawing.querySelectorAll('style'), ({ textContent }) => textContent).join('\n'))
  return sheet
}

function convertElements(drawing: SVGSVGElement): Pick<SvgDrawing, 'groups' | 'skipped'> {
  const groups = new Map<string, SvgShapeGroup>()
  const skipped = new Set<string>()
  const view = drawing.ownerDocument.defaultView!
  for (const element of drawing.querySelectorAll('*')) {
    if (element.namespaceURI !== SVG_NAMESPACE || element.closest(DEFINITIONS)) continue
    const phrase = SKIPPED_ELEMENTS.get(element.localName)
    if (phrase) skipped.add(phrase)
    const data = phrase ? null : svgShapeToPathData(element)
    const style = view.getComputedStyle(element)
    if (!data || style.display === 'none' || style.visibility === 'hidden') continue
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
