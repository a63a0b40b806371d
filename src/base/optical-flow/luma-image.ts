/** Brightness from 0 to 255, and opacity where matching should respect it. */
export interface LumaImage {
  data: Float32Array
  width: number
  height: number
  alpha?: Float32Array
}

/** From packed pixels with 3 or 4 bytes each; the fourth becomes the opacity. */
export function lumaImage(pixels: Uint8Array | Uint8ClampedArray, width: number, height: number): LumaImage {
  const count = width * height
  const stride = pixels.length / count
  const data = new Float32Array(count)
  for (let i = 0, at = 0; i < count; i++, at += stride) {
    data[i] = 0.299 * pixels[at]! + 0.587 * pixels[at + 1]! + 0.114 * pixels[at + 2]!
  }
  if (stride !== 4) return { data, width, height }
  const alpha = new Float32Array(count)
  for (let i = 0; i < count; i++) alpha[i] = pixels[i * 4 + 3]!
  return { data, width, height, alpha }
}

function halvePlane(data: Float32Array, width: number, height: number): Float32Array {
  const newWidth = Math.max(1, width >> 1)
  const newHeight = Math.max(1, height >> 1)
  const halved = new Float32Array(newWidth * newHeight)
  for (let y = 0, to = 0; y < newHeight; y++) {
    const top = 2 * y * width
    const bottom = Math.min(2 * y + 1, height - 1) * width
    for (let x = 0; x < newWidth; x++, to++) {
      const left = 2 * x
      const right = Math.min(left + 1, width - 1)
      halved[to] = (data[top + left]! + data[top + right]! + data[bottom + left]! + data[bottom + right]!) / 4
    }
  }
  return halved
}

export function halveImage({ data, width, height, alpha }: LumaImage): LumaImage {
  return {
    data: halvePlane(data, width, height),
    width: Math.max(1, width >> 1),
    height: Math.max(1, height >> 1),
    ...(alpha && { alpha: halvePlane(alpha, width, height) }),
  }
}

/** The image and ever smaller ones, while the shorter side allows. */
export function buildPyramid(image: LumaImage): LumaImage[] {
  const levels = [image]
  for (let last = image; levels.length < 6 && Math.min(last.width, last.height) >= 32; levels.push(last)) {
    last = halveImage(last)
  }
  return levels
}

/** Where things move, smaller changes than this may come from them instead of from the light. */
const STEADY_LIGHT = 0.03
const LARGEST_LIGHT_CHANGE = 2
const DARK_LEVEL = 8

/**
 * How much brighter the second image is as a whole, as where a film flickers or its exposure changes. Most of the
 * picture decides, so that a lamp or a passing car doesn't count.
 */
function lightChange(a: LumaImage, b: LumaImage): number {
  const ratios: number[] = []
  for (const [at, value] of a.data.entries()) {
    const other = b.data[at]!
    if (Math.max(value, other) >= DARK_LEVEL) ratios.push((other + 1) / (value + 1))
  }
  ratios.sort((x, y) => x - y)
  const [low = 1, change = 1, high = 1] = [0.1, 0.5, 0.9].map((part) => ratios[Math.floor(part * ratios.length)])
  const isSeenEverywhere = low > 1 || high < 1
  if (Math.abs(change - 1) < STEADY_LIGHT && !isSeenEverywhere) return 1
  return Math.min(LARGEST_LIGHT_CHANGE, Math.max(1 / LARGEST_LIGHT_CHANGE, change))
}

/** The second pyramid in the light of the first, so that the same thing looks alike in both. */
export function inSameLight(a: readonly LumaImage[], b: readonly LumaImage[]): readonly LumaImage[] {
  const change = lightChange(a.at(-1)!, b.at(-1)!)
  return change === 1 ? b : b.map((image) => ({ ...image, data: image.data.map((value) => value / change) }))
}
