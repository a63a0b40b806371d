import { embedLinkedPictures } from './linked-pictures.ts'
import { parseSvg, serializeSvg, SVG_MIME } from './svg-document.ts'

const PIXELS_PER_UNIT = new Map([
  ['', 1],
  ['px', 1],
  ['pt', 96 / 72],
  ['pc', 16],
  ['mm', 96 / 25.4],
  ['cm', 96 / 2.54],
  ['in', 96],
])

/** In pixels; null for lengths that depend on the page. */
function parseSvgLength(text: string | null): number | null {
  const [, number, unit] = /^\s*([\d.]+)(px|pt|pc|mm|cm|in)?\s*$/.exec(text ?? '') ?? []
  const length = Number(number) * PIXELS_PER_UNIT.get(unit ?? '')!
  return Number.isFinite(length) ? length : null
}

function readViewBox(root: Element): number[] | null {
  const numbers = (root.getAttribute('viewBox') ?? '').split(/[\s,]+/).filter(Boolean)
  const box = numbers.map(Number)
  return box.length === 4 && box.every(Number.isFinite) && box[2]! > 0 && box[3]! > 0 ? box : null
}

function statedSize(root: Element): number[] | null {
  const [width, height] = ['width', 'height'].map((side) => parseSvgLength(root.getAttribute(side)))
  return width && height ? [width, height] : null
}

export interface SvgSize {
  width: number
  height: number
}

/** In whole pixels: as the drawing states it, else that of its view box. Null when it has neither. */
export function svgPixelSize(root: Element): SvgSize | null {
  const [width, height] = (statedSize(root) ?? readViewBox(root)?.slice(2) ?? []).map((side) =>
    Math.max(1, Math.round(side)),
  )
  return width && height ? { width, height } : null
}

/** Of the drawing's own units, in which its shapes are given. */
export function svgPixelsPerUnit(root: Element): number {
  const size = svgPixelSize(root)
  const [, , width, height] = readViewBox(root) ?? []
  return size && width && height ? Math.min(size.width / width, size.height / height) : 1
}

export function setSvgSize(root: Element, { width, height }: SvgSize): void {
  root.setAttribute('width', String(width))
  root.setAttribute('height', String(height))
}

export const isSvgFile = ({ name, type }: { name: string; type: string }): boolean =>
  type === SVG_MIME || /\.svgz?$/i.test(name)

/**
 * As the browser can show it: unpacked, in UTF-8, with the pictures that it links to, and with the size of its view box
 * where it only tells its proportions. Null when the file needs nothing, or can't be read.
 */
export async function normalizeSvgFile(file: File): Promise<File | null> {
  const plain = await unpacked(file)
  const { text, isUtf8 } = decodeText(new Uint8Array(await plain.arrayBuffer()))
  const root = parseSvg(text)
  if (!root) return null
  const size = statedSize(root) ? null : svgPixelSize(root)
  if (size) setSvgSize(root, size)
  if ((await embedLinkedPictures(root, file)) || size || !isUtf8) {
    return new File([serializeSvg(root)], file.name, { type: SVG_MIME })
  }
  // Browsers know drawings only by their type.
  return plain === file && file.type ? null : new File([plain], file.name, { type: SVG_MIME })
}

async function unpacked(file: File): Promise<Blob> {
  const [first, second] = new Uint8Array(await file.slice(0, 2).arrayBuffer())
  if (first !== 0x1f || second !== 0x8b) return file
  const stream = file.stream().pipeThrough(new DecompressionStream('gzip'))
  return new Response(stream).blob().catch(() => file)
}

/** Older programs write drawings in the encodings of their time. Many others state one of these, but write UTF-8. */
function decodeText(bytes: Uint8Array): { text: string; isUtf8: boolean } {
  try {
    return { text: new TextDecoder('utf-8', { fatal: true }).decode(bytes), isUtf8: true }
  } catch {
    const decoder = statedDecoder(bytes)
    return { text: decoder.decode(bytes), isUtf8: decoder.encoding === 'utf-8' }
  }
}

function statedDecoder(bytes: Uint8Array): TextDecoder {
  const [first, second] = bytes
  if (first === 0xff && second === 0xfe) return new TextDecoder('utf-16le')
  if (first === 0xfe && second === 0xff) return new TextDecoder('utf-16be')
  const head = new TextDecoder('latin1').decode(bytes.subarray(0, 200))
  const [, encoding] = /^<\?xml[^>]*\sencoding\s*=\s*["']([^"']+)/.exec(head) ?? []
  try {
    return new TextDecoder(encoding)
  } catch {
    return new TextDecoder()
  }
}
