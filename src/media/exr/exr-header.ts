/*
 * Turns the start of an OpenEXR file into the sizes, channels and coding that the pixel reader
 * works from, without reading a pixel. parseExrHeader checks the first eight bytes, then
 * readAttributes walks the list of attributes once and returns a lookup by name and type. Small
 * readers turn each value into a field. An attribute that is absent or too short reaches them as
 * undefined, and they answer with a default, an empty result or an error.
 */
import type { Rect } from '../../document/records/value-types.ts'
import type { ExrChannel, ExrPrimaries } from './exr-types.ts'

export const EXR_MIME = 'image/x-exr'

/**
 * Either the name or the type is enough, so a file that comes without a type still passes by its
 * ending.
 */
export function isExrFile({ name, type }: { name: string; type: string }): boolean {
  return name.toLowerCase().endsWith('.exr') || ['image/exr', EXR_MIME, 'image/aces'].includes(type.toLowerCase())
}

/** Chromaticities x and y of red, green, blue and white. */
const EXR_PRIMARIES: Record<ExrPrimaries, readonly number[]> = {
  rec709: [0.64, 0.33, 0.3, 0.6, 0.15, 0.06, 0.3127, 0.329],
  ap0: [0.7347, 0.2653, 0, 1, 0.0001, -0.077, 0.32168, 0.33767],
  ap1: [0.713, 0.293, 0.165, 0.83, 0.128, 0.044, 0.32168, 0.33767],
}

/** Both by their numbers in a file. */
export const CHANNEL_TYPES = ['uint', 'half', 'float'] as const
const COMPRESSIONS = ['none', 'rle', 'zips', 'zip', 'piz', 'pxr24', 'b44', 'b44a', 'dwaa', 'dwab'] as const
export type ExrCompression = (typeof COMPRESSIONS)[number]

export interface ExrHeader {
  /** Of the frame. */
  width: number
  height: number
  bitDepth: 16 | 32
  primaries: ExrPrimaries
  /** The stored pixels, which may cover more or less than the frame; x and y from its top left corner. */
  stored: Rect
  /**
   * In the file's order, which decoding relies on: plane number i belongs to channel number i.
   */
  channels: readonly ExrChannel[]
  compression: ExrCompression
  /** Null for a file of scan lines. */
  tile: { w: number; h: number } | null
  /** Where the table of chunks begins. */
  tableAt: number
}

const MAGIC = 20000630
/** Deep data and several parts. */
const UNSUPPORTED_VERSION_BITS = 0x1800
const TILED_BIT = 0x200
const MAX_SIDE = 16384
/**
 * This is 4096 × 4096. At four 32-bit floats a pixel, a decoded frame takes at most 256 MiB.
 */
const MAX_PIXELS = 16_777_216

const LONGEST_NAME = 255
const TRUNCATED = 'Truncated EXR header.'

/** Reads an EXR file's header, and refuses what the compositor can't use with a sentence for the user. */
export function parseExrHeader(bytes: Uint8Array): ExrHeader {
  // The offset has to be passed on, as the bytes may be a view into a larger buffer.
  const view = new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength)
  // Nine bytes are the two numbers read here and at least the zero that ends the attributes. The
  // length is tested first because reading past the end would throw a RangeError.
  if (bytes.length < 9 || view.getUint32(0, true) !== MAGIC) throw new Error('Invalid OpenEXR file.')
  const version = view.getUint32(4, true)
  // The low byte is the format's version, the bits above it are flags: 2 + 4096 has the right
  // version but is refused for its flag.
  if ((version & 0xff) !== 2 || (version & UNSUPPORTED_VERSION_BITS) !== 0) {
    throw new Error('Deep and multipart EXR files are not supported. Export a single-part RGB/RGBA EXR.')
  }
  const { attribute, end } = readAttributes(bytes, view)
  const channels = readChannels(attribute('channels', 'chlist', 1))
  const primaries = primariesOf(attribute('chromaticities', 'chromaticities', 32))
  // Other channels may have any type. Red, green and blue must all be there, and alpha, if
  // present, must share their type.
  const colors = channels.filter(({ place }) => place >= 0)
  const types = new Set(colors.map(({ type }) => type))
  if (![0, 1, 2].every((wanted) => colors.some(({ place }) => place === wanted)) || types.size !== 1) {
    throw new Error('Import a single RGB/RGBA EXR with matching HALF or FLOAT color channels (not layered AOVs).')
  }
  const data = windowOf(attribute('dataWindow', 'box2i', 16))
  const frame = windowOf(attribute('displayWindow', 'box2i', 16)) ?? data
  if (!data || !frame || ![data, frame].every(isUsableSize)) {
    throw new Error('EXR dimensions are invalid or exceed the 16-megapixel decode limit.')
  }
  // The window's corners become relative to the frame: data from 0, 0 in a frame that begins at
  // -1, 0 is stored at x 1, y 0.
  return {
    width: frame.w,
    height: frame.h,
    bitDepth: types.has('half') ? 16 : 32,
    primaries,
    stored: { ...data, x: data.x - frame.x, y: data.y - frame.y },
    channels,
    compression: compressionOf(attribute('compression', 'compression', 1), colors),
    tile: version & TILED_BIT ? tileOf(attribute('tiles', 'tiledesc', 9)) : null,
    tableAt: end,
  }
}

function compressionOf(value: DataView | undefined, colors: readonly ExrChannel[]): ExrCompression {
  // A file without the attribute counts as uncompressed; a number beyond the list gives undefined
  // and is refused below.
  const compression = COMPRESSIONS[value?.getUint8(0) ?? 0]
  if (compression && !(compression.startsWith('b44') && colors.some(({ isPerceptual }) => isPerceptual))) {
    return compression
  }
  throw new Error('This EXR uses a compression that is not supported. Save it with ZIP, PIZ or DWA.')
}

function tileOf(value: DataView | undefined) {
  const [w, h] = [value?.getUint32(0, true), value?.getUint32(4, true)]
  // Zero is refused as well as a missing value, since the walk over the chunks advances by these
  // sizes.
  if (!w || !h) throw new Error('Invalid OpenEXR file.')
  return { w, h }
}

/** Its corners belong to it. */
function windowOf(value: DataView | undefined): Rect | undefined {
  if (!value) return undefined
  const [left, top, right, bottom] = [0, 4, 8, 12].map((at) => value.getInt32(at, true)) as [
    number,
    number,
    number,
    number,
  ]
  // Left 0 and right 1919 make a width of 1920. A right edge before the left one gives 0 or less,
  // which isUsableSize refuses.
  return { x: left, y: top, w: right - left + 1, h: bottom - top + 1 }
}

/**
 * Both limits are needed: 16384 × 1024 just passes, 16384 × 1025 has too many pixels.
 */
const isUsableSize = ({ w, h }: Rect) => Math.min(w, h) >= 1 && Math.max(w, h) <= MAX_SIDE && w * h <= MAX_PIXELS

/** Reads the text up to its zero byte. */
function readName(bytes: Uint8Array, start: number): string {
  // One byte more than the longest name leaves room for its zero. At the end of the file the view
  // is simply shorter, so a name that is cut off finds no zero either.
  const room = bytes.subarray(start, start + LONGEST_NAME + 1)
  const length = room.indexOf(0)
  if (length < 0) throw new Error(TRUNCATED)
  return String.fromCharCode(...room.subarray(0, length))
}

/** `attribute` finds the value of one that has the right type and at least so many bytes. */
function readAttributes(bytes: Uint8Array, view: DataView) {
  const values = new Map<string, DataView>()
  let at = 8
  for (let name = readName(bytes, at); name !== ''; name = readName(bytes, at)) {
    const type = readName(bytes, at + name.length + 1)
    // Six bytes are the two closing zeros and the length of the value: for "channels" and "chlist"
    // the value starts 8 + 6 + 6 = 20 bytes on.
    const start = at + name.length + type.length + 6
    // Has to come before the length is read, which lies in the four bytes before the start.
    if (start > bytes.length) throw new Error(TRUNCATED)
    at = start + view.getUint32(start - 4, true)
    if (at > bytes.length) throw new Error(TRUNCATED)
    values.set(`${name} ${type}`, new DataView(bytes.buffer, bytes.byteOffset + start, at - start))
  }
  function attribute(name: string, type: string, size: number) {
    const value = values.get(`${name} ${type}`)
    // A value that is too short counts as missing, so the readers can use fixed offsets without
    // checking.
    return value && value.byteLength >= size ? value : undefined
  }
  // The loop ends on the zero byte of an empty name; the table follows directly.
  return { attribute, end: at + 1 }
}

function readChannels(value: DataView | undefined): ExrChannel[] {
  // No channels at all are refused later, by the search for red, green and blue.
  if (!value) return []
  const bytes = new Uint8Array(value.buffer, value.byteOffset, value.byteLength)
  const channels: ExrChannel[] = []
  let at = 0
  for (let name = readName(bytes, at); name !== ''; name = readName(bytes, at)) {
    const start = at + name.length + 1
    // Behind each name come 16 bytes: the type at 0, the perceptual flag at 4 and the sampling
    // steps across and down at 8 and 12.
    at = start + 16
    const type = at <= bytes.length && CHANNEL_TYPES[value.getUint32(start, true)]
    if (!type) throw new Error('Invalid EXR channels.')
    // Only the bare names count: "beauty.R" gets -1, like any other extra channel.
    const place = ['R', 'G', 'B', 'A'].indexOf(name)
    const isFull = value.getUint32(start + 8, true) === 1 && value.getUint32(start + 12, true) === 1
    if (place >= 0 && (type === 'uint' || !isFull)) {
      throw new Error('EXR color channels must be full-resolution HALF or FLOAT.')
    }
    if (!isFull)
      throw new Error(`EXR channels of reduced resolution (${name}) are not supported. Export an RGB/RGBA EXR.`)
    channels.push({ name, type, bytes: type === 'half' ? 2 : 4, place, isPerceptual: bytes[start + 4] === 1 })
  }
  return channels
}

function primariesOf(value: DataView | undefined): ExrPrimaries {
  if (!value) return 'rec709'
  // The tolerance takes in rounded numbers, such as 0.3377 for 0.33767.
  const known = Object.entries(EXR_PRIMARIES).find(([, numbers]) =>
    numbers.every((number, index) => Math.abs(value.getFloat32(index * 4, true) - number) <= 0.001),
  )
  if (known) return known[0] as ExrPrimaries
  throw new Error(
    'This EXR uses primaries other than Rec.709, ACES AP0 or AP1. Convert it to one of those (or linear Rec.709/sRGB) before importing.',
  )
}
