import { INERT_STYLE } from './svg-document.ts'
import { setSvgSize, type SvgSize } from './svg-size.ts'

const POLICY = "default-src 'none'; style-src-attr 'unsafe-inline'; img-src data:; font-src data:"

/**
 * Lets the browser work out styles and places in a copy of a parsed drawing. Nothing of the file may run, load anything
 * or change the editor's own look: it lies in a page of its own that has no rights. The copy is gone after `read`.
 */
export async function layOutSvg<Result>(
  root: Element,
  size: SvgSize,
  read: (drawing: SVGSVGElement, originalOf: (copied: Element) => Element) => Result,
): Promise<Result> {
  const frame = document.createElement('iframe')
  frame.setAttribute('sandbox', 'allow-same-origin')
  Object.assign(frame.style, { position: 'fixed', left: '-100000px', top: '0', border: '0', pointerEvents: 'none' })
  Object.assign(frame.style, { width: `${size.width}px`, height: `${size.height}px` })
  frame.srcdoc = `<!doctype html><meta http-equiv="Content-Security-Policy" content="${POLICY}"><body style="margin:0;overflow:hidden">`
  const loaded = new Promise((resolve) => frame.addEventListener('load', resolve, { once: true }))
  document.body.append(frame)
  try {
    await loaded
    const page = frame.contentDocument!
    const copy = root.cloneNode(true) as SVGSVGElement
    const elements = withDescendants(root)
    const originals = new Map(withDescendants(copy).map((copied, index) => [copied, elements[index]!]))
    for (const element of originals.keys()) disarm(element)
    setSvgSize(copy, size)
    copy.setAttribute('style', `${copy.getAttribute('style') ?? ''};display:block`)
    page.body.append(copy)
    page.adoptedStyleSheets = [styleSheetOf(copy, page)]
    return read(copy, (copied) => originals.get(copied)!)
  } finally {
    frame.remove()
  }
}

const withDescendants = (root: Element) => [root, ...root.querySelectorAll('*')]

function disarm(element: Element) {
  if (element.localName === 'script') element.remove()
  if (element.localName === 'foreignObject') element.replaceChildren()
  for (const attribute of [...element.attributes]) {
    const leadsOutside = attribute.localName === 'href' && !/^\s*(#|data:)/i.test(attribute.value)
    if (leadsOutside || /^on/i.test(attribute.localName)) element.removeAttributeNode(attribute)
  }
}

/** The editor's policy forbids the style elements of files, also in this page. */
function styleSheetOf(drawing: Element, page: Document): CSSStyleSheet {
  const sheet = new (page.defaultView as Window & typeof globalThis).CSSStyleSheet()
  sheet.replaceSync(Array.from(drawing.querySelectorAll(INERT_STYLE), ({ textContent }) => textContent).join('\n'))
  return sheet
}
