// Chromium's own conversion to RGBA adds too little blue to films of BT.709: 243 in place of 255.

let isBlueLost: Promise<boolean> | null = null

/** Whether frames of these colours come out with too little blue. Later browsers may have mended it. */
export function losesBlue({ matrix, primaries, fullRange }: VideoColorSpace): Promise<boolean> | boolean {
  if (matrix !== 'bt709' || primaries !== 'bt709' || fullRange !== false) return false
  return (isBlueLost ??= convertsBlueWrongly())
}

async function convertsBlueWrongly(): Promise<boolean> {
  const colorSpace = { matrix: 'bt709', primaries: 'bt709', transfer: 'bt709', fullRange: false } as const
  const planes = Uint8Array.of(32, 32, 32, 32, 240, 118)
  const frame = new VideoFrame(planes, { format: 'I420', codedWidth: 2, codedHeight: 2, timestamp: 0, colorSpace })
  const pixels = new Uint8Array(16)
  await frame.copyTo(pixels, { format: 'RGBA' }).finally(() => frame.close())
  return pixels[2]! < 250
}

/**
 * Of the blue difference, only 2 parts were added in place of 2.112. How large it was follows from the three colours.
 * In whole numbers, as this runs for every pixel of a film.
 */
export function brightenBlue(data: Uint8Array): void {
  for (let at = 2; at < data.length; at += 4) {
    const blue = (68_940 * data[at]! - 2_624 * data[at - 1]! - 780 * data[at - 2]! + 32_768) >> 16
    data[at] = blue < 0 ? 0 : blue > 255 ? 255 : blue
  }
}
