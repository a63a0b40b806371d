const SVG_MIME = 'image/svg+xml'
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
export function parseSvgLength(text: string | null): number | null {
  const [, number, unit] = /^\s*([\d.]+)(px|pt|pc|mm|cm|in)?\s*$/.exec(text ?? '') ?? []
  const length = Number(number) * PIXELS_PER_UNIT.get(unit ?? '')!
  return Number.isFinite(length) ? length : null
}

function readViewBox(root: Element): number[] | null {
  const numbers = (root.getAttribute('viewBox') ?? '').split(/[\s,]+/).filter(Boolean)
  const box = numbers.map(Number)
  return box.length === 4 && box.every(Number.isFinite) && box[2]! > 0 && box[3]! > 0 ? box : null
}

export const isSvgFile = ({ name, type }: { name: string; type: string }): boolean =>
  type === SVG_MIME || /\.svg$/i.test(name)

/**
 * Drawings that only tell their proportions get the size of their view box, which browsers would make up otherwise.
 * Null when the file needs nothing, or can't be read.
 */
export async function normalizeSvgFile(file: File): Promise<File | null> {
  const drawing = new DOMParser().parseFromString(await file.text(), SVG_MIME)
  const root = drawing.documentElement
  if (root.localName !== 'svg' || drawing.querySelector('parsererror')) return null
  const [width, height] = ['width', 'height'].map((side) => parseSvgLength(root.getAttribute(side)))
  const viewBox = readViewBox(root)
  // Browsers know drawings only by their type.
  if ((width && height) || !viewBox) return file.type ? null : new File([file], file.name, { type: SVG_MIME })
  root.setAttribute('width', String(Math.max(1, Math.round(viewBox[2]!))))
  root.setAttribute('height', String(Math.max(1, Math.round(viewBox[3]!))))
  const text = `<?xml version="1.0" encoding="UTF-8"?>\n${new XMLSerializer().serializeToString(root)}`
  return new File([text], file.name, { type: SVG_MIME })
}
