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
