import { findBox, listBoxes, readMovieBox, type Box, type ByteRanges } from './boxes.ts'
import { frameIndexOf } from './frame-index.ts'
import {
  isPackedDepth,
  isProResCode,
  proResMime,
  rleMime,
  uncompressedMime,
  type PackedPicture,
} from './sample-mimes.ts'

const MAX_PIXEL_ASPECT = 8

export interface MediaSample {
  /** In bytes. */
  offset: number
  size: number
  /** In seconds. */
  time: number
}

/** Where each frame of a film lies that the browser itself can't play. */
export interface QuickTimeSampleTable {
  codec: 'raw' | 'png' | 'jpeg' | 'prores' | 'rle'
  width: number
  height: number
  duration: number
  /** In the order of decoding. */
  samples: readonly MediaSample[]
  /** How one sample is coded. */
  mime: string
  /** Which samples stand alone, ascending; absent when all do. */
  syncSamples?: readonly number[]
  /** Where the pictures are stored squeezed: the size that they are meant to have before they are turned. */
  stretchedSize?: { width: number; height: number }
  /** Clockwise, until the pictures stand upright. */
  quarterTurns?: number
  /** How much later than meant a sample may begin, because the file rounds its times. */
  rounding?: number
}

type Coding = Pick<QuickTimeSampleTable, 'codec' | 'mime'>
type Format = Coding & Pick<QuickTimeSampleTable, 'width' | 'height' | 'stretchedSize'>

/** Null for files without a video track that can be read sample by sample. */
export async function readQuickTimeSampleTable(file: ByteRanges): Promise<QuickTimeSampleTable | null> {
  const view = await readMovieBox(file)
  if (!view) return null
  const [movie] = listBoxes(view, 0, view.byteLength)
  if (!movie) return null
  for (const track of listBoxes(view, movie.start, movie.end)) {
    if (track.type !== 'trak') continue
    const table = readTrack(view, track, file.size)
    if (table) return table
  }
  return null
}

function readTrack(view: DataView, track: Box, fileSize: number): QuickTimeSampleTable | null {
  const media = findBox(view, track, 'mdia')
  const timescale = media ? videoTimescale(view, media) : 0
  const information = media && findBox(view, media, 'minf')
  const table = information && findBox(view, information, 'stbl')
  if (!timescale || !table) return null
  const description = findBox(view, table, 'stsd')
  const format = description && readFormat(view, description)
  if (!format) return null
  const stored = readSamples(view, table, timescale, fileSize)
  if (stored.length === 0) return null
  const storedTimes = stored.map(({ time }) => time)
  const { times, rounding, fps } = frameIndexOf(storedTimes, trimmedTicks(view, track) / timescale, 1 / timescale)
  const samples = stored.map((sample, index) => ({ ...sample, time: times[index]! }))
  const syncBox = findBox(view, table, 'stss')
  return {
    ...format,
    duration: times.at(-1)! + 1 / (fps || 30),
    samples,
    rounding,
    quarterTurns: quarterTurnsOf(view, track),
    ...(syncBox && {
      syncSamples: readNumbers(view, syncBox, 4, 8)
        .map((number) => number - 1)
        .sort((a, b) => a - b),
    }),
  }
}

/** Where in its samples a track begins to play: a film that was trimmed without being coded again still has them all. */
function trimmedTicks(view: DataView, track: Box): number {
  const edits = findBox(view, track, 'edts')
  const list = edits && findBox(view, edits, 'elst')
  if (!list || list.end - list.start < 8) return 0
  const wordsOfField = view.getUint8(list.start) === 1 ? 2 : 1
  const wordsOfEdit = 2 * wordsOfField + 1
  const words = readNumbers(view, list, 4, 8, wordsOfEdit)
  // An edit that starts at -1 is a pause.
  const starts = words.filter((_, at) => at % wordsOfEdit === 2 * wordsOfField - 1)
  return starts.find((start) => start !== 0xffffffff) ?? 0
}

function quarterTurnsOf(view: DataView, track: Box): number {
  const header = findBox(view, track, 'tkhd')
  if (!header || header.end - header.start < 84) return 0
  // The matrix of nine numbers and the size end the box.
  const matrix = header.end - 44
  return Math.round(Math.atan2(view.getInt32(matrix + 4), view.getInt32(matrix)) / (Math.PI / 2)) & 3
}

/** Anamorphic films tell the proportions of a pixel. */
function readStretchedSize(view: DataView, extras: Box, width: number, height: number) {
  const pixel = findBox(view, extras, 'pasp')
  if (!pixel || pixel.end - pixel.start < 8) return undefined
  const aspect = view.getUint32(pixel.start) / view.getUint32(pixel.start + 4)
  if (aspect === 1 || !(aspect >= 1 / MAX_PIXEL_ASPECT && aspect <= MAX_PIXEL_ASPECT)) return undefined
  return { width: Math.round(width * Math.max(1, aspect)), height: Math.round(height / Math.min(1, aspect)) }
}

function readColor(view: DataView, extras: Box): number[] {
  const color = findBox(view, extras, 'colr')
  return color && color.end - color.start >= 10 ? [4, 6, 8].map((at) => view.getUint16(color.start + at)) : []
}

/** 0 when the track isn't video. */
function videoTimescale(view: DataView, media: Box): number {
  const handler = findBox(view, media, 'hdlr')
  const header = findBox(view, media, 'mdhd')
  if (!handler || !header || handler.end - handler.start < 12 || header.end - header.start < 24) return 0
  const isVideo = view.getUint32(handler.start + 8) === 0x76696465 // "vide"
  return isVideo ? view.getUint32(header.start + (view.getUint8(header.start) === 1 ? 20 : 12)) : 0
}

function readFormat(view: DataView, { start, end }: Box): Format | null {
  const entry = start + 8
  if (entry + 36 > end) return null
  const code = String.fromCharCode(...[4, 5, 6, 7].map((at) => view.getUint8(entry + at)))
  const width = view.getUint16(entry + 32)
  const height = view.getUint16(entry + 34)
  const depth = entry + 84 <= end ? view.getUint16(entry + 82) : 0
  // Further boxes follow the 86 bytes of a sample description.
  const extras = { type: code, start: entry + 86, end }
  const coding = codingOf(code, { width, height, depth }, readColor(view, extras))
  return coding && { ...coding, width, height, stretchedSize: readStretchedSize(view, extras, width, height) }
}

function codingOf(code: string, picture: PackedPicture, color: readonly number[]): Coding | null {
  if (code === 'png ') return { codec: 'png', mime: 'image/png' }
  if (code === 'jpeg' || code === 'mjpg') return { codec: 'jpeg', mime: 'image/jpeg' }
  if (isProResCode(code)) return { codec: 'prores', mime: proResMime({ code, color }) }
  if (picture.width === 0 || picture.height === 0) return null
  const isPacked = isPackedDepth(picture.depth)
  if (code === 'raw ' && isPacked) return { codec: 'raw', mime: uncompressedMime('raw', picture) }
  if (code === 'BGRA') return { codec: 'raw', mime: uncompressedMime('bgra', { ...picture, depth: 32 }) }
  if (code === 'b64a') return { codec: 'raw', mime: uncompressedMime('b64a', { ...picture, depth: 64 }) }
  return code === 'rle ' && isPacked ? { codec: 'rle', mime: rleMime(picture) } : null
}

/** The 32-bit numbers of a box, as many as it says and really has. */
function readNumbers(view: DataView, box: Box | undefined, countAt: number, firstAt: number, perEntry = 1): number[] {
  if (!box || box.start + firstAt > box.end) return []
  const room = Math.floor((box.end - box.start - firstAt) / 4)
  const count = Math.min(view.getUint32(box.start + countAt) * perEntry, room)
  return Array.from({ length: count }, (_, index) => view.getUint32(box.start + firstAt + index * 4))
}

function chunkOffsets(view: DataView, table: Box): number[] {
  const small = findBox(view, table, 'stco')
  if (small) return readNumbers(view, small, 4, 8)
  const halves = readNumbers(view, findBox(view, table, 'co64'), 4, 8, 2)
  return Array.from({ length: halves.length >> 1 }, (_, at) => halves[at * 2]! * 2 ** 32 + halves[at * 2 + 1]!)
}

function readSamples(view: DataView, table: Box, timescale: number, fileSize: number): MediaSample[] {
  const sizeBox = findBox(view, table, 'stsz')
  const chunkBox = findBox(view, table, 'stsc')
  const timeBox = findBox(view, table, 'stts')
  if (!sizeBox || !chunkBox || !timeBox || sizeBox.end - sizeBox.start < 12) return []
  const uniformSize = view.getUint32(sizeBox.start + 4)
  const sizes = uniformSize ? [] : readNumbers(view, sizeBox, 8, 12)
  const count = uniformSize ? view.getUint32(sizeBox.start + 8) : sizes.length
  const perChunk = readNumbers(view, chunkBox, 4, 8, 3)
  const nextTime = sampleTimes(readNumbers(view, timeBox, 4, 8, 2), timescale)
  const samples: MediaSample[] = []
  let entry = 0
  let total = 0
  for (const [index, start] of chunkOffsets(view, table).entries()) {
    while (entry + 3 < perChunk.length && perChunk[entry + 3]! <= index + 1) entry += 3
    let offset = start
    for (let left = perChunk[entry + 1] ?? 1; left > 0 && samples.length < count; left--) {
      const size = uniformSize || sizes[samples.length]!
      // Damaged tables promise more than the file holds, also by naming the same bytes again and again.
      total += size
      if (Math.max(offset + size, total) > fileSize) return samples
      samples.push({ offset, size, time: nextTime() })
      offset += size
    }
  }
  return samples
}

/** Answers the time of each sample in turn; beyond the table the last one repeats. */
function sampleTimes(entries: readonly number[], timescale: number): () => number {
  let entry = 0
  let used = 0
  let ticks = 0
  let last = 0
  return () => {
    while (entry < entries.length && used >= entries[entry]!) {
      entry += 2
      used = 0
    }
    if (entry >= entries.length) return last / timescale
    last = ticks
    ticks += entries[entry + 1]!
    used++
    return last / timescale
  }
}
