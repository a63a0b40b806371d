/**
 * Builds the bytes of a small EXR in memory from a recipe: a header of named attributes, then a
 * table that tells where each row starts, then the rows. Small writers append to one shared array,
 * so the order of the calls is the layout of the file.
 */
export interface ExrRecipe {
  width: number
  height: number
  channels?: string[]
  chromaticities?: number[]
  version?: number
  /** Left, top, right and bottom of the frame; by default what is stored. */
  displayWindow?: number[]
}

/** An uncompressed EXR of 32-bit floats; a pixel's value is its column + 10 × its row, and −1 in other channels than R. */
export function createExr(recipe: ExrRecipe, value = 0) {
  const { width, height, channels = ['B', 'G', 'R'], chromaticities, version = 2 } = recipe
  const stored = [0, 0, width - 1, height - 1]
  const bytes: number[] = []
  const int = (...values: number[]) => bytes.push(...new Uint8Array(Int32Array.from(values).buffer))
  const float = (...values: number[]) => bytes.push(...new Uint8Array(Float32Array.from(values).buffer))
  const text = (name: string) => bytes.push(...new TextEncoder().encode(name), 0)
  const attribute = (name: string, type: string, size: number, write: () => void) => {
    text(name)
    text(type)
    int(size)
    write()
  }
  int(20000630, version)
  // For each channel its name, a closing zero and four integers of 4 bytes, so 17 beside the name,
  // and one zero after the last: B, G and R take 3 × 18 + 1 = 55.
  attribute(
    'channels',
    'chlist',
    channels.reduce((sum, name) => sum + name.length + 17, 1),
    () => {
      for (const name of channels) {
        text(name)
        int(2, 0, 1, 1)
      }
      bytes.push(0)
    },
  )
  attribute('compression', 'compression', 1, () => bytes.push(0))
  attribute('dataWindow', 'box2i', 16, () => int(...stored))
  attribute('displayWindow', 'box2i', 16, () => int(...(recipe.displayWindow ?? stored)))
  if (chromaticities) attribute('chromaticities', 'chromaticities', 32, () => float(...chromaticities))
  attribute('lineOrder', 'lineOrder', 1, () => bytes.push(0))
  attribute('pixelAspectRatio', 'float', 4, () => float(1))
  attribute('screenWindowCenter', 'v2f', 8, () => float(0, 0))
  attribute('screenWindowWidth', 'float', 4, () => float(1))
  bytes.push(0)
  // Above 100 pixels only the header is written: 10 × 10 still gets its rows, 11 × 10 doesn't.
  if (width * height > 100) return Uint8Array.from(bytes)
  const rowBytes = width * channels.length * 4
  // Each offset takes 8 bytes, low half first, and the rows begin behind this table. A row has 8
  // bytes of its own before its samples: at 2 × 2 with three channels, rows lie 24 + 8 = 32 apart.
  const start = bytes.length + height * 8
  for (let y = 0; y < height; y++) int(start + y * (rowBytes + 8), 0)
  for (let y = 0; y < height; y++) {
    int(y, rowBytes)
    for (const name of channels) for (let x = 0; x < width; x++) float(name === 'R' ? x + 10 * y + value : -1)
  }
  return Uint8Array.from(bytes)
}
