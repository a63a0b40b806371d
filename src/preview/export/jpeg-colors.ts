import { canvasColorSpace, type DisplayedColors } from '../../render/compositor/color/displayed-colors.ts'

const START_OF_PIXELS = 0xda
const PROFILE = 0xe2

/** A canvas writes into its JPG files that they hold sRGB. For what it doesn't know, no word is better than that. */
export async function withoutWrongProfile(file: Blob, colors: DisplayedColors): Promise<Blob> {
  if (colors.primaries === 'bt709' || canvasColorSpace(colors) !== 'srgb') return file
  const bytes = new Uint8Array(await file.arrayBuffer())
  const view = new DataView(bytes.buffer)
  const kept: Uint8Array<ArrayBuffer>[] = [bytes.subarray(0, 2)]
  let at = 2
  while (at + 4 <= bytes.length && bytes[at + 1] !== START_OF_PIXELS) {
    const end = at + 2 + view.getUint16(at + 2)
    if (bytes[at + 1] !== PROFILE) kept.push(bytes.subarray(at, end))
    at = end
  }
  return new Blob([...kept, bytes.subarray(at)], { type: file.type })
}
