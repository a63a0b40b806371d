export const SVG_MIME = 'image/svg+xml'
export const SVG_NAMESPACE = 'http://www.w3.org/2000/svg'
/**
 * What style elements are called in a parsed drawing. The editor's content policy forbids those of files, and reports
 * each one that is merely parsed.
 */
export const INERT_STYLE = 'quorvel-style'

const tagsNamed = (name: string) => new RegExp(`(</?(?:[\\w.-]+:)?)${name}(?=[\\s/>])`, 'g')

/** The root, in a document in which nothing runs or loads. Null when the text is no SVG drawing. */
export function parseSvg(text: string): Element | null {
  const drawing = new DOMParser().parseFromString(text.replace(tagsNamed('style'), `$1${INERT_STYLE}`), SVG_MIME)
  const root = drawing.documentElement
  return root.localName === 'svg' && !drawing.querySelector('parsererror') ? root : null
}

/** The text of a file. */
export function serializeSvg(root: Element): string {
  const text = new XMLSerializer().serializeToString(root).replace(tagsNamed(INERT_STYLE), '$1style')
  return `<?xml version="1.0" encoding="UTF-8"?>\n${text}`
}
