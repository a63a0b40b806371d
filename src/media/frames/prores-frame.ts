/*
 * Turns one ProRes packet into a picture that can be drawn. A call takes the decoder for its code
 * and a spare buffer, decodes into it, and wraps the samples in a `VideoFrame` with colours named
 * by the frame or else by the file. HDR pictures stay such frames, others become bitmaps. Decoders
 * and spare buffers are shared by all calls in the module.
 */
import type { Decoder, FilledFrame, Frame, PixelFormat } from 'turbores'
import { isHdrFrame } from '../../render/compositor/footage/frame-pixels.ts'
import { widenRange } from './full-range.ts'
import type { ProResCoding } from './sample-mimes.ts'
import { usualMatrix } from './usual-matrix.ts'

const MAX_POOLED = 4
/** Preview and export decode beside it. */
const MAX_THREADS = 8

/**
 * Holds promises, so that calls that come while a decoder is still being created wait for the same
 * one.
 */
const decoders = new Map<string, Promise<Decoder>>()
/**
 * Only buffers that no call is using: one is taken out before decoding and put back after it.
 */
const buffers: Frame[] = []

/** The numbers of ITU-T H.273, as far as browsers know them. */
const PRIMARIES = new Map([
  [1, 'bt709'],
  [5, 'bt470bg'],
  [6, 'smpte170m'],
  [9, 'bt2020'],
  [12, 'smpte432'],
])
const TRANSFERS = new Map([
  [1, 'bt709'],
  [6, 'smpte170m'],
  [8, 'linear'],
  [13, 'iec61966-2-1'],
  [16, 'pq'],
  [18, 'hlg'],
])
const MATRICES = new Map([
  [1, 'bt709'],
  [5, 'bt470bg'],
  [6, 'smpte170m'],
  [9, 'bt2020-ncl'],
])

/** Takes the packet over; the caller closes the picture. */
export async function decodeProResFrame(
  packet: Uint8Array,
  { code, color }: ProResCoding,
): Promise<ImageBitmap | VideoFrame> {
  if (typeof VideoFrame !== 'function') throw new Error('ProRes playback requires WebCodecs')
  const { Frame } = await import('turbores')
  const decoder = await decoderFor(code)
  const buffer = buffers.pop() ?? new Frame()
  try {
    const decoded = await decoder.decode(packet, buffer, { transfer: true })
    // The decoder hands back failures as values; thrown here, they reject the call and still pass
    // through `finally`.
    if (decoded instanceof Error) throw decoded
    const frame = toVideoFrame(decoded, color)
    if (isHdrFrame(frame)) return frame
    // The frame is closed even when no bitmap could be made of it.
    return await createImageBitmap(frame).finally(() => frame.close())
  } finally {
    // A buffer that is still locked is neither pooled nor cleared; an unlocked one beyond the
    // fourth is cleared and dropped.
    if (!buffer.isLocked && buffers.length < MAX_POOLED) buffers.push(buffer)
    else if (!buffer.isLocked) buffer.clear()
  }
}

function decoderFor(code: ProResCoding['code']): Promise<Decoder> {
  let decoder = decoders.get(code)
  if (!decoder) {
    decoders.set(code, (decoder = createDecoder(code)))
    // A failed creation is forgotten, so that the next packet tries again. The present caller
    // still gets the error, from the promise returned below.
    decoder.catch(() => decoders.delete(code))
  }
  return decoder
}

async function createDecoder(proresFourCc: ProResCoding['code']): Promise<Decoder> {
  const { Decoder, PIXEL_FORMATS } = await import('turbores')
  const allowedOutputFormats = PIXEL_FORMATS.filter(isDisplayable)
  if (allowedOutputFormats.length === 0) throw new Error('This browser cannot display decoded ProRes frames')
  const decoder = await Decoder.create({
    proresFourCc,
    allowedOutputFormats,
    useSharedMemory: Decoder.canUseSharedMemory(),
    concurrency: Math.min(MAX_THREADS, navigator.hardwareConcurrency || 2),
  })
  if (decoder instanceof Error) throw decoder
  return decoder
}

function isDisplayable(format: PixelFormat): boolean {
  try {
    // Four pixels with four channels of two bytes need 32 bytes, so the data is long enough for
    // the deepest format with transparency.
    const size = { codedWidth: 2, codedHeight: 2 }
    new VideoFrame(new Uint8Array(32), { ...size, format: format as VideoPixelFormat, timestamp: 0 }).close()
    return true
  } catch {
    return false
  }
}

function toVideoFrame(frame: FilledFrame, [primaries, transfer, matrix]: ProResCoding['color']): VideoFrame {
  const { codedWidth, codedHeight, visibleWidth: width, visibleHeight: height, pixelAspectRatio } = frame
  const aspect = pixelAspectRatio.num / pixelAspectRatio.den
  // Many encoders leave the frame's own description open, and only fill in the file's.
  const name = (names: Map<number, string>, own: number, ofFile = 0) => names.get(own) ?? names.get(ofFile)
  // A number that its map lacks counts as open: with 2 in the frame and 9 in the file, the
  // primaries are bt2020. `withFullRange` rewrites the samples in place, so this has to come
  // before the `VideoFrame` takes them in.
  const colorSpace = {
    primaries: name(PRIMARIES, frame.colorPrimaries, primaries) ?? 'bt709',
    transfer: name(TRANSFERS, frame.colorTransfer, transfer) ?? 'bt709',
    matrix: name(MATRICES, frame.colorMatrix, matrix) ?? usualMatrix(width, height),
    fullRange: withFullRange(frame),
  } as VideoColorSpaceInit
  // Only ever stretches, so no pixels are lost: 1440 × 1080 with pixels of 4:3 is shown as 1920 ×
  // 1080.
  return new VideoFrame(frame.frameData, {
    format: frame.pixelFormat as VideoPixelFormat,
    codedWidth,
    codedHeight,
    visibleRect: { x: 0, y: 0, width, height },
    displayWidth: aspect > 1 ? Math.round(width * aspect) : width,
    displayHeight: aspect < 1 ? Math.round(height / aspect) : height,
    timestamp: 0,
    colorSpace,
  })
}

/** Browsers have too little blue in those of limited range. Answers whether the frame has the full one now. */
function withFullRange({ frameData, pixelFormat, codedWidth, codedHeight, colorRangeFull }: FilledFrame): boolean {
  // "I422P10" gives 10; a name without such an ending gives NaN, and its samples stay as they are.
  const bits = Number(/P(\d+)$/.exec(pixelFormat)?.[1])
  if (colorRangeFull || !bits) return colorRangeFull
  // A view of the same memory, not a copy, so the widening reaches the data that the frame is made
  // from.
  const samples = new Uint16Array(frameData.buffer, frameData.byteOffset, frameData.byteLength / 2)
  widenRange({ samples, bits, width: codedWidth, height: codedHeight, hasAlpha: pixelFormat.includes('A') })
  return true
}
