import type { Rect } from '../../document/records/value-types.ts'
import { INERT_STYLE, serializeSvg, SVG_MIME, SVG_NAMESPACE } from './svg-document.ts'
import { boxWithMargin, isSvgLayerElement, type LayeredSvg, type SvgLayer } from './svg-layers.ts'
import { setSvgSize, type SvgSize } from './svg-size.ts'

/** Never part of what is drawn. */
const LEFT_OUT = new Set(['metadata', 'title', 'desc', 'script'])
const REFERENCE = /(?:href="|url\(\s*(?:["']|&quot;)?)#([^"'&)\s]+)/g
/** In a style sheet that looks at what stands beside an element. */
const NEIGHBOUR_SELECTOR = /[+~]|:(?:first|last|nth|only)-/
const MEASURED_SIDE = 1024

/** A drawing of its own that shows one layer, without the layer's opacity and blend mode, and where it lies. */
export async function cutSvgPart(drawing: LayeredSvg, layer: SvgLayer): Promise<{ blob: Blob; box: Rect }> {
  const whole = { x: 0, y: 0, w: drawing.width, h: drawing.height }
  const frame = isolateLayer(drawing, layer)
  const box = layer.box ?? (await paintedBox(showBox(frame, whole), drawing).catch(() => null)) ?? whole
  return { blob: showBox(frame, box), box }
}

function showBox(frame: Element, { x, y, w, h }: Rect): Blob {
  frame.setAttribute('viewBox', `${x} ${y} ${w} ${h}`)
  setSvgSize(frame, { width: w, height: h })
  return new Blob([serializeSvg(frame)], { type: SVG_MIME })
}

function addStyle(element: Element, declarations: string) {
  element.setAttribute('style', `${element.getAttribute('style') ?? ''};${declarations}`)
}

/**
 * The file's root stays what it is inside a new one that chooses the part to show: so percentages, the fit of the view
 * box and all that is inherited from the root mean what they meant.
 */
function isolateLayer({ shells, background, ...size }: LayeredSvg, { element }: SvgLayer): Element {
  const source = shells[0]!.ownerDocument
  const frame = source.createElementNS(SVG_NAMESPACE, 'svg')
  frame.setAttribute('style', `background:${element ? 'none' : background}!important`)
  if (!element) return frame
  const root = shells[0]!.cloneNode() as Element
  for (const name of ['x', 'y']) root.removeAttribute(name)
  setSvgSize(root, size)
  const definitions = root.cloneNode() as Element
  // They count wherever they lie, and in this order.
  const styles = [...source.querySelectorAll(INERT_STYLE)]
  const areNeighboursSeen = styles.some(({ textContent }) => NEIGHBOUR_SELECTOR.test(textContent))
  const neighbours = new Map<Element, Element>()
  let parent = root
  for (const [index, shell] of shells.entries()) {
    const way = shells[index + 1] ?? element
    const copy = way.cloneNode(way === element) as Element
    for (const child of shell.children) {
      if (child === way) parent.append(copy)
      else if (isShared(child)) parent.append(child.cloneNode(true))
      // A switch would choose the first.
      else if (areNeighboursSeen && shell.localName !== 'switch') {
        neighbours.set(parent.appendChild(source.createElementNS(child.namespaceURI, child.nodeName)), child)
      }
    }
    parent = copy
  }
  addStyle(parent, 'opacity:1!important;mix-blend-mode:normal!important')
  addReferencedElements(definitions, [root, ...styles])
  for (const [neighbour, { id, classList }] of neighbours) {
    neighbour.id = id
    neighbour.setAttribute('class', classList.value)
    neighbour.setAttribute('style', 'display:none!important')
  }
  // References take the first of an id, so they lead to what is whole.
  if (definitions.hasChildNodes()) frame.append(definitions)
  frame.append(root)
  for (const style of frame.querySelectorAll(INERT_STYLE)) style.textContent = ''
  frame.prepend(...styles.map((style) => style.cloneNode(true)))
  return frame
}

const isShared = (element: Element) =>
  element.namespaceURI === SVG_NAMESPACE && !isSvgLayerElement(element) && !LEFT_OUT.has(element.localName)

/** Below the root, what a pattern or mask holds takes its colors from the groups around it. */
function copyWithInherited(element: Element): Element {
  let copy = element.cloneNode(true) as Element
  const root = element.ownerDocument.documentElement
  for (let group = element.parentElement; group && group !== root; group = group.parentElement) {
    const around = group.cloneNode() as Element
    around.removeAttribute('id')
    around.append(copy)
    copy = around
  }
  return copy
}

/** Gradients, clip paths and cloned shapes may lie inside any other layer. */
function addReferencedElements(parent: Element, pending: Element[]) {
  const source = parent.ownerDocument
  const definitions = source.createElementNS(SVG_NAMESPACE, 'defs')
  const known = new Set<string>()
  for (const element of pending) {
    for (const { id } of [element, ...element.querySelectorAll('[id]')]) known.add(id)
    for (const [, id] of serializeSvg(element).matchAll(REFERENCE)) {
      const wanted = known.has(id!) ? null : source.getElementById(id!)
      known.add(id!)
      if (!wanted) continue
      definitions.append(copyWithInherited(wanted))
      pending.push(wanted)
    }
  }
  if (definitions.hasChildNodes()) parent.append(definitions)
}

/** Around all pixels that are not transparent; null without any. */
async function paintedBox(drawing: Blob, size: SvgSize): Promise<Rect | null> {
  const scale = Math.min(1, MEASURED_SIDE / Math.max(size.width, size.height))
  const { data, width } = await drawPixels(drawing, size, scale)
  let [left, top, right, bottom] = [Infinity, Infinity, -Infinity, -Infinity]
  for (let pixel = 0; pixel < data.length / 4; pixel++) {
    if (data[pixel * 4 + 3] === 0) continue
    const x = pixel % width
    const y = (pixel - x) / width
    left = Math.min(left, x)
    right = Math.max(right, x + 1)
    top = Math.min(top, y)
    bottom = y + 1
  }
  return boxWithMargin({ left: left / scale, top: top / scale, right: right / scale, bottom: bottom / scale }, size)
}

/** An image element never runs scripts and loads nothing else. */
async function drawPixels(drawing: Blob, size: SvgSize, scale: number): Promise<ImageData> {
  const image = new Image()
  image.src = URL.createObjectURL(drawing)
  try {
    await image.decode()
    const canvas = new OffscreenCanvas(Math.ceil(size.width * scale), Math.ceil(size.height * scale))
    const context = canvas.getContext('2d', { willReadFrequently: true })!
    context.drawImage(image, 0, 0, size.width * scale, size.height * scale)
    return context.getImageData(0, 0, canvas.width, canvas.height)
  } finally {
    URL.revokeObjectURL(image.src)
  }
}
