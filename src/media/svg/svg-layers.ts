import { BLEND_MODES } from '../../document/effects/blend-mode-menus.ts'
import type { BlendMode } from '../../document/records/layer-types.ts'
import type { Rect } from '../../document/records/value-types.ts'
import { nameWithoutExtension } from '../import/import-media.ts'
import { INERT_STYLE, parseSvg, SVG_NAMESPACE } from './svg-document.ts'
import { layOutSvg } from './svg-layout.ts'
import { svgPixelSize, type SvgSize } from './svg-size.ts'

/** One thing that a drawing is split into. */
export interface SvgLayer {
  name: string
  /** In the parsed file. Null for the colour that the drawing as a whole has behind it. */
  element: Element | null
  /** In the drawing's pixels. Null when it may paint beyond its outline, so that only drawing it tells. */
  box: Rect | null
  blendMode: BlendMode
  /** Percent. */
  opacity: number
}

export interface LayeredSvg extends SvgSize {
  name: string
  /** The root, then the groups that wrap all layers. */
  shells: Element[]
  background: string
  /** The bottom layer first. */
  layers: SvgLayer[]
}

const SVG_SKIPPED_ELEMENTS = new Set([
  ...['defs', 'metadata', 'title', 'desc', INERT_STYLE, 'script', 'namedview', 'pattern', 'marker', 'symbol'],
  ...['filter', 'lineargradient', 'radialgradient', 'clippath', 'mask', 'view'],
])
const SHELLS = new Set(['g', 'switch'])
const SPILLING_STYLES = ['filter', 'marker-start', 'marker-mid', 'marker-end']
const SPILLING_ELEMENTS = new Set(['use', 'text'])
const MARGIN = 2
/** In pixels. By thicker strokes a box would be much too large where they don't reach as far as they may. */
const MAX_STROKE_REACH = 8
const MAX_SIDE = 16_384
const TRANSPARENT = 'rgba(0, 0, 0, 0)'

export const isSvgLayerElement = ({ namespaceURI, localName }: Element): boolean =>
  namespaceURI === SVG_NAMESPACE && !SVG_SKIPPED_ELEMENTS.has(localName.toLowerCase())

/** In a drawing that is laid out: of a switch, the browser shows one child only. */
const drawnChildren = (element: Element) =>
  [...element.children].filter(
    (child) => isSvgLayerElement(child) && (element.localName !== 'switch' || child.checkVisibility()),
  )
const styleOf = (element: Element) => element.ownerDocument.defaultView!.getComputedStyle(element)

/** Null when fewer than two things at the top of the drawing show, or it can't be read. */
export async function splitLayeredSvg(text: string, fileName: string): Promise<LayeredSvg | null> {
  const root = parseSvg(text)
  const size = root && svgPixelSize(root)
  if (!size || Math.max(size.width, size.height) > MAX_SIDE) return null
  return layOutSvg(root, size, (drawing, originalOf) => {
    const shells = unwrapSvgShells(drawing)
    const layers = drawnChildren(shells.at(-1)!).flatMap((element, index): SvgLayer[] => {
      const box = measure(element, size)
      if (box === 'empty') return []
      const opacity = Math.round(100 * Number(styleOf(element).opacity))
      const name = svgLayerName(element) ?? `Layer ${index + 1}`
      return [{ name, element: originalOf(element), box, blendMode: blendModeOf(element), opacity }]
    })
    if (layers.length < 2) return null
    const background = styleOf(drawing).backgroundColor
    if (background !== TRANSPARENT) {
      const box = { x: 0, y: 0, w: size.width, h: size.height }
      layers.unshift({ name: 'Background', element: null, box, blendMode: 'normal', opacity: 100 })
    }
    return { name: nameWithoutExtension(fileName), ...size, shells: shells.map(originalOf), background, layers }
  })
}

/** Whether the children are put together before the group is drawn, so that they would look different apart. */
function isDrawnAsWhole(group: Element): boolean {
  const { opacity, filter } = styleOf(group)
  return opacity !== '1' || filter !== 'none'
}

function onlyChild(element: Element): Element | null {
  const [child, other] = drawnChildren(element)
  return child && !other ? child : null
}

function unwrapSvgShells(element: Element): Element[] {
  const child = onlyChild(element)
  const isShell = child && SHELLS.has(child.localName) && child.childElementCount > 0 && !isDrawnAsWhole(child)
  return isShell ? [element, ...unwrapSvgShells(child)] : [element]
}

/** As the browser has worked it out, also from classes. A plain group lets its only child blend with what is below. */
function blendModeOf(element: Element): BlendMode {
  const { mixBlendMode, isolation, clipPath, maskImage } = styleOf(element)
  if (mixBlendMode !== 'normal') return BLEND_MODES.find((mode) => mode === mixBlendMode) ?? 'normal'
  const isPlain = !isDrawnAsWhole(element) && isolation === 'auto' && clipPath === 'none' && maskImage === 'none'
  const child = isPlain ? onlyChild(element) : null
  return child ? blendModeOf(child) : 'normal'
}

function measure(element: Element, size: SvgSize): Rect | null | 'empty' {
  if (styleOf(element).display === 'none') return 'empty'
  // The drawing lies in the corner of its page.
  const outline = element.getBoundingClientRect()
  if (outline.width === 0 && outline.height === 0) return 'empty'
  let reach = reachBeyondOutline(element)
  for (const inner of element.querySelectorAll('*')) reach = Math.max(reach, reachBeyondOutline(inner))
  const isKnown = reach <= MAX_STROKE_REACH
  const more = isKnown ? reach : 0
  const { left, top, right, bottom } = outline
  const grown = { left: left - more, top: top - more, right: right + more, bottom: bottom + more }
  const box = boxWithMargin(grown, size) ?? 'empty'
  return isKnown || box === 'empty' ? box : null
}

/** The browser's boxes leave out strokes, markers and what filters add. In pixels; infinite where only drawing tells. */
function reachBeyondOutline(element: Element): number {
  const style = styleOf(element)
  if (SPILLING_ELEMENTS.has(element.localName)) return Infinity
  if (SPILLING_STYLES.some((name) => style.getPropertyValue(name) !== 'none')) return Infinity
  const { stroke, strokeWidth, strokeLinejoin, strokeMiterlimit, vectorEffect } = style
  const matrix = stroke === 'none' ? null : (element as SVGGraphicsElement).getScreenCTM?.()
  if (!matrix) return 0
  if (strokeWidth.endsWith('%')) return Infinity
  const isScaled = vectorEffect !== 'non-scaling-stroke'
  const scale = isScaled ? Math.max(Math.hypot(matrix.a, matrix.b), Math.hypot(matrix.c, matrix.d)) : 1
  const corner = strokeLinejoin === 'miter' ? Number(strokeMiterlimit) : Math.SQRT2
  return (Number.parseFloat(strokeWidth) / 2) * scale * Math.max(corner, Math.SQRT2)
}

/** In whole pixels, cut to the drawing. Null when nothing is left. */
export function boxWithMargin(
  { left, top, right, bottom }: Pick<DOMRect, 'left' | 'top' | 'right' | 'bottom'>,
  { width, height }: SvgSize,
): Rect | null {
  const x = Math.max(0, Math.floor(left - MARGIN))
  const y = Math.max(0, Math.floor(top - MARGIN))
  const w = Math.min(width, Math.ceil(right + MARGIN)) - x
  const h = Math.min(height, Math.ceil(bottom + MARGIN)) - y
  return w >= 1 && h >= 1 ? { x, y, w, h } : null
}

/** As drawing programs keep the name that the user gave. */
function svgLayerName(element: Element): string | undefined {
  const id = element.getAttribute('id') ?? ''
  return [
    element.getAttribute('data-name'),
    element.getAttribute('serif:id') ?? element.getAttributeNS('http://www.serif.com/', 'id'),
    element.getAttributeNS('http://www.inkscape.org/namespaces/inkscape', 'label'),
    element.getAttribute('inkscape:label'),
    id
      .replace(/_x([\da-f]{2})_/gi, (_, code: string) => String.fromCharCode(Number.parseInt(code, 16)))
      .replaceAll('_', ' '),
    id,
  ]
    .map((name) => name?.trim())
    .find(Boolean)
}
