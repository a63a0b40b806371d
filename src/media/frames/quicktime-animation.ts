/*
 * Decodes QuickTime Animation samples into bitmaps. A request waits for the one before it, since
 * all of them work on one picture, the cursor, that samples change in place. It picks the nearest
 * known state at or before the wanted frame, applies the samples from there on, and caches a copy
 * of the result. The functions below the class walk through a sample line by line and write RGBA
 * pixels.
 */
import { ByteBudgetCache } from '../shared/byte-budget-cache.ts'
import type { MediaSample } from './quicktime-table.ts'
import { readSampleBytes, type SampleSource } from './sample-bytes.ts'
import type { PackedPicture } from './sample-mimes.ts'

const CACHE_BYTES = 128 * 1024 * 1024
const MAX_CACHED = 8

type Pixels = Uint8ClampedArray<ArrayBuffer>

/**
 * QuickTime Animation: each sample changes a part of the picture before it, so that a frame is built from the nearest
 * one that is known.
 */
export class QuickTimeRleDecoder {
  readonly #source: SampleSource
  readonly #samples: readonly MediaSample[]
  /**
   * Null when each sample stands alone.
   */
  readonly #syncSamples: readonly number[] | null
  readonly #format: PackedPicture
  readonly #cache: ByteBudgetCache<number, Pixels>
  /**
   * `index` is the last sample applied to `pixels`; both have to change together.
   */
  #cursor: { index: number; pixels: Pixels } | null = null
  /**
   * The end of the queue; it never rejects.
   */
  #last: Promise<unknown> = Promise.resolve()

  constructor(
    source: SampleSource,
    samples: readonly MediaSample[],
    syncSamples: readonly number[] | null,
    format: PackedPicture,
  ) {
    this.#source = source
    this.#samples = samples
    this.#syncSamples = syncSamples
    this.#format = format
    const frameBytes = format.width * format.height * 4
    // Room for eight frames within the budget, but at least for one: at 1920 × 1080 all eight fit,
    // at 3840 × 2160 only four.
    this.#cache = new ByteBudgetCache(Math.max(frameBytes, Math.min(CACHE_BYTES, frameBytes * MAX_CACHED)))
  }

  /** Requests run in order; the caller closes the bitmap. */
  frameAt(index: number, signal: AbortSignal): Promise<ImageBitmap> {
    const frame = this.#last.then(async () => {
      const { width, height } = this.#format
      return createImageBitmap(new ImageData(await this.#pixelsAt(index, signal), width, height))
    })
    // A failed or aborted request must not block those after it; its own caller still gets the
    // error through `frame`.
    this.#last = frame.catch(() => {})
    return frame
  }

  async #pixelsAt(index: number, signal: AbortSignal): Promise<Pixels> {
    if (!this.#samples[index]) throw new Error('RLE frame out of range')
    const cached = this.#cache.get(index)
    if (cached) return cached
    const cursor = this.#startFor(index)
    while (cursor.index < index) {
      signal.throwIfAborted()
      const next = cursor.index + 1
      const bytes = await readSampleBytes(this.#source, this.#samples[next]!, signal)
      const sample = await bytes.arrayBuffer()
      // Nothing waits between here and the new `index`, so an aborted request leaves a cursor from
      // which the next can go on.
      signal.throwIfAborted()
      applyRleSample(new DataView(sample), cursor.pixels, this.#format)
      cursor.index = next
    }
    // The cursor's pixels change with the next request, so the cache needs its own.
    const pixels = cursor.pixels.slice()
    this.#cache.set(index, pixels, pixels.length)
    return pixels
  }

  /** The latest frame from the keyframe on that is known, or an empty picture before the keyframe. */
  #startFor(index: number) {
    const key = this.#keyframeOf(index)
    // Changes can't be undone: a cursor past the wanted frame doesn't count. With the cursor at 5,
    // frame 3 cached and the keyframe at 0, frame 7 goes on from 5, but frame 4 starts from 3.
    const cursorIndex = this.#cursor && this.#cursor.index <= index ? this.#cursor.index : -1
    const nearest = Math.max(cursorIndex, ...this.#cache.keys().filter((known) => known <= index))
    if (nearest >= key && nearest === cursorIndex) return this.#cursor!
    const { width, height, depth } = this.#format
    // The cursor's memory is used again; cached frames are copies and stay whole.
    const pixels = this.#cursor?.pixels ?? new Uint8ClampedArray(width * height * 4)
    if (nearest >= key) pixels.set(this.#cache.get(nearest)!)
    else {
      pixels.fill(0)
      // Without transparency in the samples, pixels that none of them sets are opaque black.
      if (depth < 32) for (let at = 3; at < pixels.length; at += 4) pixels[at] = 255
    }
    // One before the keyframe, so that the keyframe is the first sample applied.
    this.#cursor = { index: nearest >= key ? nearest : key - 1, pixels }
    return this.#cursor
  }

  #keyframeOf(index: number): number {
    if (!this.#syncSamples) return index
    return this.#syncSamples.findLast((sync) => sync <= index) ?? 0
  }
}

/** A damaged sample leaves the rest of the picture as it is. */
function applyRleSample(sample: DataView, pixels: Uint8ClampedArray, format: PackedPicture): void {
  const { width, height } = format
  // Too short to hold a line: the picture stays as it was.
  if (sample.byteLength < 8) return
  let at = 6
  let line = 0
  let lines = height
  // With this flag the first line and the number of lines follow, each with two unread bytes after
  // it; without it the sample starts at the top.
  if (sample.getUint16(4) & 8) {
    if (sample.byteLength < 14) return
    line = sample.getUint16(6)
    lines = sample.getUint16(10)
    at = 14
    if (line >= height || lines > height - line) return
  }
  for (const end = line + lines; line < end && at >= 0 && at < sample.byteLength; line++) {
    at = applyLine(sample, at, pixels, line * width, format)
  }
}

/** Answers where the next line begins, or -1 when the data ended. */
function applyLine(sample: DataView, start: number, pixels: Uint8ClampedArray, row: number, format: PackedPicture) {
  const { width, depth } = format
  const pixelBytes = depth / 8
  const write = (column: number, from: number) => {
    // Pixels beside the row are dropped, or they would land in a neighbouring line; their bytes
    // are still read past.
    if (column >= 0 && column < width) readPixel(sample, from, depth, pixels, (row + column) * 4)
  }
  let at = start
  // Skips count from 1: a 1 stays at the first pixel.
  let column = sample.getUint8(at++) - 1
  while (at < sample.byteLength) {
    // -1 ends the line, 0 announces another skip, 3 is followed by three pixels, and -3 by one
    // that is written three times.
    const code = sample.getInt8(at++)
    if (code === -1) return at
    if (code === 0) {
      if (at >= sample.byteLength) return -1
      column += sample.getUint8(at++) - 1
      continue
    }
    const repeats = code < 0
    const count = Math.abs(code)
    for (let index = 0; index < count; index++, column++) {
      // Checked before each pixel, since `readPixel` would throw past the end; what is already
      // written stays.
      if (at + pixelBytes > sample.byteLength) return -1
      write(column, at)
      if (!repeats) at += pixelBytes
    }
    if (repeats) at += pixelBytes
  }
  return -1
}

/**
 * From 5 bits to 8, rounded: 31 becomes 255 and 16 becomes 132.
 */
const widen = (value: number) => Math.floor((value * 255) / 31 + 0.5)

function readPixel(sample: DataView, at: number, depth: number, pixels: Uint8ClampedArray, to: number) {
  if (depth === 16) {
    const word = sample.getUint16(at)
    pixels[to] = widen((word >> 10) & 31)
    pixels[to + 1] = widen((word >> 5) & 31)
    pixels[to + 2] = widen(word & 31)
    pixels[to + 3] = 255
    return
  }
  // With 32 bits the transparency comes first and the colours one byte later, while the canvas
  // wants it last.
  const color = depth === 32 ? at + 1 : at
  pixels[to] = sample.getUint8(color)
  pixels[to + 1] = sample.getUint8(color + 1)
  pixels[to + 2] = sample.getUint8(color + 2)
  pixels[to + 3] = depth === 32 ? sample.getUint8(at) : 255
}
