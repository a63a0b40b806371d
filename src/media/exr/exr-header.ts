import type { Rect } from '../../document/records/value-types.ts'
import type { ExrPrimaries } from './exr-types.ts'

export const EXR_MIME = 'image/x-exr'

export function isExrFile({ name, type }: { name: string; type: string }): boolean {
  return name.toLowerCase().endsWith('.exr') || ['image/exr', EXR_MIME, 'image/aces'].includes(type.toLowerCase())
}

/** Chromaticities x and y of red, green, blue and white. */
export const EXR_PRIMARIES: Record<ExrPrimaries, readonly number[]> = {
  rec709: [0.64, 0.33, 0.3, 0.6, 0.15, 0.06, 0.3127, 0.329],
  ap0: [0.7347, 0.2653, 0, 1, 0.0001, -0.077, 0.32168, 0.33767],
  ap1: [0.713, 0.293, 0.165, 0.83, 0.128, 0.044, 0.32168, 0.33767],
}

export interface ExrHeader {
  /** Of the frame. */
  width: number
  height: number
  bitDepth: 16 | 32
  primaries: ExrPrimaries
  /** The stored pixels, which may cover more or less than the frame; x and y from its top left corner. */
  stored: Rect
}

const MAGIC = 20000630
/** Deep data and several parts. */
const UNSUPPORTED_VERSION_BITS = 0x1800
const HALF = 1
const FLOAT = 2
const MAX_SIDE = 16384
const MAX_PIXELS = 16_777_216

const TRUNCATED = 'Truncated EXR header.'

/** Reads an EXR file's header, and refuses what the compositor can't use with a sentence for the user. */
export function parseExrHeader(bytes: Uint8Array): ExrHeader {
  const view = new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength)
  if (bytes.length < 9 || view.getUint32(0, true) !== MAGIC) throw new Error('Invalid OpenEXR file.')
  const version = view.getUint32(4, true)
  if ((version & 0xff) !== 2 || (version & UNSUPPORTED_VERSION_BITS) !== 0) {
    throw new Error('Deep and multipart EXR files are not supported. Export a single-part RGB/RGBA EXR.')
  }
  const windows = new Map<string, Rect>()
  let channels = new Map<string, number>()
  let primaries: ExrPrimaries = 'rec709'
  for (const { name, type, value } of attributes(bytes, view)) {
    if (type === 'box2i' && value.byteLength === 16) windows.set(name, windowOf(value))
    else if (name === 'channels' && type === 'chlist') channels = colorChannels(value)
    else if (name === 'chromaticities' && type === 'chromaticities' && value.byteLength === 32) {
      primaries = primariesOf(value)
    }
  }
  const types = new Set(channels.values())
  if (!['R', 'G', 'B'].every((name) => channels.has(name)) || types.size !== 1) {
    throw new Error('Import a single RGB/RGBA EXR with matching HALF or FLOAT color channels (not layered AOVs).')
  }
  const data = windows.get('dataWindow')
  const frame = windows.get('displayWindow') ?? data
  if (!data || !frame || ![data, frame].every(isUsableSize)) {
    throw new Error('EXR dimensions are invalid or exceed the 16-megapixel decode limit.')
  }
  return {
    width: frame.w,
    height: frame.h,
    bitDepth: types.has(HALF) ? 16 : 32,
    primaries,
    stored: { ...data, x: data.x - frame.x, y: data.y - frame.y },
  }
}

/** Its corners belong to it. */
function windowOf(value: DataView): Rect {
  const [left, top, right, bottom] = [0, 4, 8, 12].map((at) => value.getInt32(at, true)) as [
    number,
    number,
    number,
    number,
  ]
  return { x: left, y: top, w: right - left + 1, h: bottom - top + 1 }
}

const isUsableSize = ({ w, h }: Rect) => Math.min(w, h) >= 1 && Math.max(w, h) <= MAX_SIDE && w * h <= MAX_PIXELS

/** Reads the text up to its zero byte. */
function readName(bytes: Uint8Array, start: number): string {
  const end = bytes.indexOf(0, start)
  if (end < 0) throw new Error(TRUNCATED)
  return String.fromCharCode(...bytes.subarray(start, end))
}

function* attributes(bytes: Uint8Array, view: DataView): Generator<{ name: string; type: string; value: DataView }> {
  let at = 8
  while (true) {
    const name = readName(bytes, at)
    if (name === '') return
    const type = readName(bytes, at + name.length + 1)
    const sizeAt = at + name.length + type.length + 2
    const start = sizeAt + 4
    if (start > bytes.length) throw new Error(TRUNCATED)
    at = start + view.getUint32(sizeAt, true)
    if (at > bytes.length) throw new Error(TRUNCATED)
    yield { name, type, value: new DataView(bytes.buffer, bytes.byteOffset + start, at - start) }
  }
}

/** The pixel types of R, G, B and A. */
function colorChannels(value: DataView): Map<string, number> {
  const bytes = new Uint8Array(value.buffer, value.byteOffset, value.byteLength)
  const channels = new Map<string, number>()
  let at = 0
  for (let name = readName(bytes, at); name !== ''; name = readName(bytes, at)) {
    const start = at + name.length + 1
    at = start + 16
    if (at > bytes.length) throw new Error('Invalid EXR channels.')
    if (!['R', 'G', 'B', 'A'].includes(name)) continue
    const type = value.getUint32(start, true)
    const isFull = value.getUint32(start + 8, true) === 1 && value.getUint32(start + 12, true) === 1
    if ((type !== HALF && type !== FLOAT) || !isFull) {
      throw new Error('EXR color channels must be full-resolution HALF or FLOAT.')
    }
    channels.set(name, type)
  }
  return channels
}

function primariesOf(value: DataView): ExrPrimaries {
  const known = Object.entries(EXR_PRIMARIES).find(([, numbers]) =>
    numbers.every((number, index) => Math.abs(value.getFloat32(index * 4, true) - number) <= 0.001),
  )
  if (known) return known[0] as ExrPrimaries
  throw new Error(
    'This EXR uses primaries other than Rec.709, ACES AP0 or AP1. Convert it to one of those (or linear Rec.709/sRGB) before importing.',
  )
}
