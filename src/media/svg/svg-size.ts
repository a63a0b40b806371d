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

export function setSvgSize(root: Element, { width, height }: SvgSize): void {
  root.setAttribute('width', String(width))
  root.setAttribute('height', String(height))
}

export const isSvgFile = ({ name, type }: { name: string; type: string }): boolean =>
  type === SVG_MIME || /\.svg$/i.test(name)

/**
 * Drawings that only tell their proportions get the size of their view box, which browsers would make up otherwise.
 * Null when the file needs nothing, or can't be read.
 */
export async function normalizeSvgFile(file: File): Promise<File | null> {
  const root = parseSvg(await file.text())
  if (!root) return null
  const size = statedSize(root) ? null : svgPixelSize(root)
  // Browsers know drawings only by their type.
  if (!size) return file.type ? null : new File([file], file.name, { type: SVG_MIME })
  setSvgSize(root, size)
  return new File([serializeSvg(root)], file.name, { type: SVG_MIME })
}
