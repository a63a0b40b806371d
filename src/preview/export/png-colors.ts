import { addPngChunk, pngChunk } from '../../media/shared/png-chunks.ts'
import { canvasColorSpace, type DisplayedColors } from '../../render/compositor/color/displayed-colors.ts'

// The numbers that video formats share.
const PRIMARIES = { bt709: 1, bt2020: 9, smpte432: 12 }
const TRANSFERS = { bt709: 1, 'iec61966-2-1': 13, pq: 16, hlg: 18 }

/** A canvas writes into its PNG files what their colors are, but knows none of HDR. */
export function describePngColors(file: Blob, colors: DisplayedColors): Blob {
  const { primaries, transfer } = colors
  if (primaries === 'bt709' || canvasColorSpace(colors) !== 'srgb') return file
  return addPngChunk(file, pngChunk('cICP', Uint8Array.of(PRIMARIES[primaries], TRANSFERS[transfer], 0, 1)))
}
