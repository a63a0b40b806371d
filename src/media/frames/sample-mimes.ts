// How the coding of one sample is written as a MIME text.

const PRORES_MIME = 'video/prores'
const PRORES_FOURCCS = ['ap4x', 'ap4h', 'apch', 'apcn', 'apcs', 'apco'] as const
const QT_UNCOMPRESSED_MIME = 'video/x-qt-uncompressed'
const QT_RLE_MIME = 'video/x-qt-rle'

export type UncompressedFormat = 'raw' | 'bgra' | 'b64a'

export interface PackedPicture {
  width: number
  height: number
  /** Bits a pixel. */
  depth: number
}

/**
 * Depths at which a pixel fills whole bytes and for which the raw reader table has an entry; both
 * parsers turn down other depths where the text has to supply one.
 */
export const isPackedDepth = (depth: number): boolean => depth === 16 || depth === 24 || depth === 32

/**
 * The semicolon is part of the test, so the bare type without parameters gives null too. Each part
 * is cut at its first `=`, and of a name that comes twice the Map keeps the last value.
 */
function parseParameters(mime: string, prefix: string): Map<string, string> | null {
  if (!mime.startsWith(`${prefix};`)) return null
  return new Map(
    mime
      .slice(prefix.length + 1)
      .split(';')
      .map((part) => {
        const at = part.indexOf('=')
        return [part.slice(0, at), part.slice(at + 1)]
      }),
  )
}

function pictureOf(parameters: Map<string, string>): PackedPicture | null {
  // A missing parameter turns into NaN, which the check of the sides rejects. Depth passes
  // unchecked here, so callers have to test or replace it.
  const [width, height, depth] = ['width', 'height', 'depth'].map((name) => Number(parameters.get(name)))
  const isValid = [width, height].every((side) => Number.isInteger(side) && side! > 0)
  return isValid ? { width: width!, height: height!, depth: depth! } : null
}

export function uncompressedMime(format: UncompressedFormat, { width, height, depth }: PackedPicture): string {
  return `${QT_UNCOMPRESSED_MIME};format=${format};width=${width};height=${height};depth=${depth}`
}

export function parseUncompressedMime(mime: string): (PackedPicture & { format: UncompressedFormat }) | null {
  const parameters = parseParameters(mime, QT_UNCOMPRESSED_MIME)
  const picture = parameters && pictureOf(parameters)
  const format = parameters?.get('format')
  if (!picture) return null
  // For these two formats the layout settles the depth, whatever the text says:
  // `format=bgra;depth=24` still yields 32. Only `raw` depends on the depth that was written.
  if (format === 'bgra') return { ...picture, format, depth: 32 }
  if (format === 'b64a') return { ...picture, format, depth: 64 }
  return format === 'raw' && isPackedDepth(picture.depth) ? { ...picture, format } : null
}

export function rleMime({ width, height, depth }: PackedPicture): string {
  return `${QT_RLE_MIME};width=${width};height=${height};depth=${depth}`
}

export function parseRleMime(mime: string): PackedPicture | null {
  const parameters = parseParameters(mime, QT_RLE_MIME)
  const picture = parameters && pictureOf(parameters)
  return picture && isPackedDepth(picture.depth) ? picture : null
}

export interface ProResCoding {
  code: (typeof PRORES_FOURCCS)[number]
  /** Primaries, transfer and matrix as the file names them, by their numbers in ITU-T H.273; empty when it doesn't. */
  color: readonly number[]
}

export const isProResCode = (code: unknown): code is ProResCoding['code'] => PRORES_FOURCCS.some((own) => own === code)

/**
 * The numbers are joined by commas, as semicolons part the parameters: [9, 16, 9] becomes
 * `color=9,16,9`, which the parser splits again.
 */
export const proResMime = ({ code, color }: ProResCoding): string =>
  `${PRORES_MIME};codecs=${code};color=${color.join()}`

export function parseProResMime(mime: string): ProResCoding | null {
  const parameters = parseParameters(mime, PRORES_MIME)
  const code = parameters?.get('codecs')
  return isProResCode(code) ? { code, color: parameters?.get('color')?.split(',').map(Number) ?? [] } : null
}
