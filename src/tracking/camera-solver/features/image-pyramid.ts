/** Brightness from 0 to 1, row by row. The middle of pixel (i, j) is at (i + 0.5, j + 0.5). */
export interface LumaImage {
  width: number
  height: number
  data: Float32Array<ArrayBuffer>
}

/** The frame itself, then pictures of half the size each. */
export type ImagePyramid = LumaImage[]

export function createLumaImage(width: number, height: number): LumaImage {
  return { width, height, data: new Float32Array(width * height) }
}

/** Beyond the edges, the outermost pixels go on. */
export function sampleBilinear({ width, height, data }: LumaImage, x: number, y: number): number {
  const clampedX = Math.min(width - 1, Math.max(0, x - 0.5))
  const clampedY = Math.min(height - 1, Math.max(0, y - 0.5))
  const column = Math.min(width - 2, clampedX | 0)
  const row = Math.min(height - 2, clampedY | 0)
  const at = row * width + column
  const top = data[at]! + (data[at + 1]! - data[at]!) * (clampedX - column)
  const bottom = data[at + width]! + (data[at + width + 1]! - data[at + width]!) * (clampedX - column)
  return top + (bottom - top) * (clampedY - row)
}

/** Writes the square of 2·radius + 1 samples a side around a point, row by row. */
export function samplePatch(image: LumaImage, x: number, y: number, radius: number, patch: Float32Array): void {
  const { width, height, data } = image
  const side = 2 * radius + 1
  const left = Math.floor(x - radius - 0.5)
  const top = Math.floor(y - radius - 0.5)
  const across = x - radius - 0.5 - left
  const down = y - radius - 0.5 - top
  const isInside = left >= 0 && left + side < width
  for (let row = 0, out = 0; row < side; row++) {
    const upper = Math.min(height - 1, Math.max(0, top + row)) * width
    const lower = Math.min(height - 1, Math.max(0, top + row + 1)) * width
    let column = Math.min(width - 1, Math.max(0, left))
    let before = data[upper + column]! + (data[lower + column]! - data[upper + column]!) * down
    for (let step = 1; step <= side; step++) {
      column = isInside ? column + 1 : Math.min(width - 1, Math.max(0, left + step))
      const above = data[upper + column]!
      const after = above + (data[lower + column]! - above) * down
      patch[out++] = before + (after - before) * across
      before = after
    }
  }
}

function halve({ width, height, data }: LumaImage, half: LumaImage): void {
  for (let y = 0, out = 0; y < height; y += 2) {
    const upper = y * width
    const lower = Math.min(height - 1, y + 1) * width
    for (let x = 0; x < width; x += 2) {
      const right = Math.min(width - 1, x + 1)
      half.data[out++] = (data[upper + x]! + data[upper + right]! + data[lower + x]! + data[lower + right]!) / 4
    }
  }
}

/** `spare` is a pyramid of a picture of the same size, whose smaller levels are written over. */
export function buildPyramid(image: LumaImage, extraLevels: number, spare: ImagePyramid = []): ImagePyramid {
  const pyramid = [image]
  for (let last = image; pyramid.length <= extraLevels && last.width >= 16 && last.height >= 16;) {
    const half = spare[pyramid.length] ?? createLumaImage(Math.ceil(last.width / 2), Math.ceil(last.height / 2))
    halve(last, half)
    pyramid.push(half)
    last = half
  }
  return pyramid
}
