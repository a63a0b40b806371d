/*
 * Keeps one decoded frame of a film ready to draw and decodes others on request. `frameAt` turns a
 * time into an index, hands it to `#request` and waits on `#decoding` until `#current` matches.
 * `#decode` gets the picture, `#show` puts it on the canvas or into `#videoFrame`, and then the
 * queued index has its turn. EXR pictures also pass through the cache of the host, which is filled
 * ahead of the frame shown. After `destroy` the aborted signal keeps late results from being
 * shown.
 */
import type { SequenceInfo } from '../../document/records/document-types.ts'
import { isExrFile } from '../exr/exr-header.ts'
import type { ExrFrameCache } from '../exr/exr-frame-cache.ts'
import { EXR_DECODE_WORKER_COUNT } from '../exr/exr-pool.ts'
import { drawExrPreview } from '../exr/exr-preview.ts'
import type { ExrImage } from '../exr/exr-types.ts'
import { drawableSize, releaseCanvas } from './drawable.ts'
import { nearestWholeFrame, sampleIndexAt, uniqueSortedTimes } from './frame-grid.ts'
import { nextFrameStamp } from './frame-stamp.ts'
import { QuickTimeRleDecoder } from './quicktime-animation.ts'
import type { QuickTimeSampleTable } from './quicktime-table.ts'
import type { SampleSource } from './sample-bytes.ts'
import { parseRleMime } from './sample-mimes.ts'
import { decodeSequenceFrame } from './sequence-frame.ts'
import { turnedFrame } from './turned-frame.ts'

export const EXR_CACHE_BYTES = 768 * 1024 * 1024
/** In frames. Beyond that the film is gone, and trying them all would take minutes. */
const MOST_DAMAGED = 50

/** What the entries of one manager share. */
export interface SequenceHost {
  exrFrames: ExrFrameCache
  renderExrPreview: boolean
}

/** The frames of an image sequence, which lie back to back in one blob. */
export function sequenceSampleTable({ fps, sizes, mime }: SequenceInfo, width = 0, height = 0): QuickTimeSampleTable {
  // Sizes [100, 0, 50] at 10 fps give offsets 0, 100, 100 and times 0, 0.1, 0.2: a picture of size
  // 0 takes no bytes but keeps its place in time.
  let offset = 0
  const samples = sizes.map((size, index) => {
    const sample = { offset, size, time: index / fps }
    offset += size
    return sample
  })
  // Whatever isn't JPEG is labelled png here, EXR included; the entry picks its decoder by `mime`,
  // not by this label.
  const codec = mime.includes('jpeg') ? 'jpeg' : 'png'
  return { codec, width, height, duration: sizes.length / fps, samples, mime }
}

/** A film whose frames are decoded one by one: an image sequence, or a file that the browser can't play. */
export class SequenceEntry {
  readonly #source: SampleSource
  readonly #host: SequenceHost
  readonly #controller = new AbortController()
  /**
   * Indexes that couldn't be decoded. Nothing is taken out again, so each is given up for the life
   * of the entry.
   */
  readonly #failed = new Set<number>()
  readonly #prefetching = new Map<number, Promise<void>>()
  readonly #rle: QuickTimeRleDecoder | null
  readonly #canvas: OffscreenCanvas
  readonly #context: OffscreenCanvasRenderingContext2D
  #table: QuickTimeSampleTable
  /**
   * Set for an image sequence, undefined for a film file; `conform` and `frameAt` tell the two
   * apart by it.
   */
  #fps: number | undefined
  #current = -1
  #decoding: { index: number; done: Promise<void> } | null = null
  /**
   * The one index waiting for the running decode, or -1. A newer request overwrites it.
   */
  #queued = -1
  #times: number[] | null = null
  #flowTimes: number[] | null = null
  frameStamp = nextFrameStamp()
  hdrFrame: ExrImage | null = null
  /** Shown in place of the canvas, which would darken it. */
  #videoFrame: VideoFrame | null = null

  constructor(source: SampleSource, table: QuickTimeSampleTable, host: SequenceHost, fps?: number) {
    this.#source = source
    this.#table = table
    this.#host = host
    this.#fps = fps
    this.#canvas = new OffscreenCanvas(table.width, table.height)
    const context = this.#canvas.getContext('2d')
    if (!context) throw new Error('No 2D context for sequence frames')
    this.#context = context
    const rle = parseRleMime(table.mime)
    this.#rle = rle && new QuickTimeRleDecoder(source, table.samples, table.syncSamples ?? null, rle)
    // The first frame is begun at once, without anyone asking for a time.
    this.#request(0)
  }

  /** Null until a frame was decoded. */
  get drawable(): OffscreenCanvas | VideoFrame | null {
    return this.#current >= 0 ? (this.#videoFrame ?? this.#canvas) : null
  }

  /** Without those of pictures that the sequence lacks: motion goes on from the one before to the one after. */
  get flowTimes(): readonly number[] {
    return (this.#flowTimes ??= uniqueSortedTimes(
      this.#table.samples.flatMap(({ size, time }) => (size > 0 ? time : [])),
    ))
  }

  get #sampleTimes(): readonly number[] {
    return (this.#times ??= this.#table.samples.map(({ time }) => time))
  }

  get mime(): string {
    return this.#table.mime
  }

  /** The same frames at another rate. */
  conform(sequence: SequenceInfo): void {
    if (this.#fps === undefined || this.#fps === sequence.fps) return
    this.#table = sequenceSampleTable(sequence, this.#canvas.width, this.#canvas.height)
    this.#fps = sequence.fps
    // Both lists are derived from the table, so they must go when it is replaced; the getters
    // build them anew.
    this.#times = this.#flowTimes = null
    this.frameStamp = nextFrameStamp()
  }

  /**
   * The frame at a time, or null when it can't be decoded. Films go on past what is damaged; a file of an image sequence
   * that can't be read is missed, so that it can be rendered again.
   */
  async frameAt(time: number): Promise<OffscreenCanvas | VideoFrame | null> {
    const wanted = sampleIndexAt(this.#sampleTimes, Math.max(0, time), this.#table.rounding)
    // A film may fall back on a frame up to 50 away, while a sequence has a reach of 0, so that
    // any neighbour ends the loop with null.
    const reach = this.#fps === undefined ? MOST_DAMAGED : 0
    // Each round chooses afresh, since the index may have failed meanwhile or a newer request may
    // have pushed it out of the queue. A failed one is in `#failed` by then, so the next round
    // looks for another.
    while (!this.#controller.signal.aborted) {
      const index = nearestWholeFrame(wanted, this.#failed, this.#table.samples.length)
      if (index < 0 || Math.abs(index - wanted) > reach) break
      this.#request(index)
      if (this.#current === index) return this.drawable
      await this.#decoding?.done
    }
    return null
  }

  destroy(): void {
    // Comes first, so that a decode still under way finds the signal aborted and closes its frame
    // instead of drawing on the released canvas.
    this.#controller.abort(new Error('The sequence was released.'))
    this.#host.exrFrames.deleteSource(this.#source)
    this.hdrFrame = null
    this.#videoFrame?.close()
    this.#videoFrame = null
    releaseCanvas(this.#canvas)
  }

  /** Decodes one at a time; of those that wait only the last. */
  #request(index: number) {
    if (this.#controller.signal.aborted || this.#failed.has(index)) return
    // The newest wish is already shown or in work, so an older one that waits is dropped.
    if (index === this.#current || index === this.#decoding?.index) this.#queued = -1
    else if (this.#decoding) this.#queued = index
    else if (!this.#table.samples[index]) this.#failed.add(index)
    else this.#decoding = { index, done: this.#decode(index) }
  }

  async #decode(index: number) {
    const { signal } = this.#controller
    try {
      const frame = await this.#frame(index)
      // The entry was destroyed during the decode. Bitmaps and video frames hold memory that must
      // be given back; EXR pictures have no `close`.
      if (signal.aborted) {
        if ('close' in frame) frame.close()
      } else this.#show(index, frame)
    } catch (error) {
      if (!signal.aborted) {
        this.#failed.add(index)
        console.warn('[engine] sequence frame decode failed', index, error)
      }
    }
    // Cleared before the queue is served, as `#request` would otherwise only queue the index
    // again. The next decode therefore starts before `done` resolves, and a waiting `frameAt`
    // finds it in `#decoding`.
    this.#decoding = null
    const queued = this.#queued
    this.#queued = -1
    if (queued >= 0 && queued !== this.#current) this.#request(queued)
  }

  async #frame(index: number): Promise<ImageBitmap | VideoFrame | ExrImage> {
    const { signal } = this.#controller
    if (this.#rle) return this.#rle.frameAt(index, signal)
    const sample = this.#table.samples[index]!
    // If this index is being prefetched, waiting for that job saves decoding it twice. A failed
    // job leaves nothing in the cache, and the frame is then decoded below, where the error
    // counts.
    await this.#prefetching.get(index)
    const cached = this.#host.exrFrames.get(this.#source, index)
    // Begun before this frame's own decode, so that they run side by side.
    this.#prefetchExrFrames(index)
    return cached ?? decodeSequenceFrame(this.#source, sample, this.#table.mime, signal)
  }

  #show(index: number, frame: ImageBitmap | VideoFrame | ExrImage) {
    const storedSize = 'data' in frame ? frame : drawableSize(frame)
    const { quarterTurns = 0, stretchedSize: size = storedSize } = this.#table
    // An odd number of quarter turns swaps the sides: 1920×1080 turned once needs a canvas of
    // 1080×1920.
    const [width, height] = quarterTurns % 2 ? [size.height, size.width] : [size.width, size.height]
    // Setting a canvas's size wipes it even when the value stays the same, hence the comparison.
    // The table is copied rather than changed, as it came from the caller.
    if (this.#canvas.width !== width || this.#canvas.height !== height) {
      this.#canvas.width = width
      this.#canvas.height = height
      this.#table = { ...this.#table, width, height }
    }
    this.#videoFrame?.close()
    this.#videoFrame = null
    if ('data' in frame) {
      if (this.#host.renderExrPreview) drawExrPreview(this.#context, frame)
      this.hdrFrame = frame
      this.#host.exrFrames.set(this.#source, index, frame)
    } else {
      if ('displayWidth' in frame) {
        const placement = { rotation: 90 * quarterTurns, displayWidth: width, displayHeight: height }
        this.#videoFrame = turnedFrame(frame, placement)
      }
      // Bitmaps, and frames for which `turnedFrame` gave null, are drawn on the canvas. The
      // original can be closed afterwards, since a turned copy has to be closed by itself.
      if (!this.#videoFrame) this.#drawUpright(frame, size)
      frame.close()
      this.hdrFrame = null
    }
    this.#current = index
    this.frameStamp = nextFrameStamp()
    this.#prefetchExrFrames(index)
  }

  /**
   * Takes the size before turning: with the origin at the centre of the canvas, the picture is
   * drawn around it and the rotation lands it upright.
   */
  #drawUpright(frame: ImageBitmap | VideoFrame, { width, height }: Record<'width' | 'height', number>) {
    const { quarterTurns = 0 } = this.#table
    this.#context.clearRect(0, 0, this.#canvas.width, this.#canvas.height)
    this.#context.translate(this.#canvas.width / 2, this.#canvas.height / 2)
    this.#context.rotate((quarterTurns * Math.PI) / 2)
    this.#context.drawImage(frame, -width / 2, -height / 2, width, height)
    this.#context.resetTransform()
  }

  /** Float pictures take long to decode, so the next ones are begun early. */
  #prefetchExrFrames(index: number) {
    if (!isExrFile({ name: '', type: this.#table.mime })) return
    const budget = this.#prefetchBudget()
    // The budget limits both how far ahead to look and how many jobs run at once.
    for (let next = index + 1; next <= index + budget && this.#prefetching.size < budget; next++) {
      const sample = this.#table.samples[next]
      if (!sample || this.#failed.has(next) || this.#prefetching.has(next) || this.#decoding?.index === next) continue
      if (this.#host.exrFrames.has(this.#source, next)) continue
      const { signal } = this.#controller
      const work = decodeSequenceFrame(this.#source, sample, this.#table.mime, signal)
        .then((frame) => {
          if ('close' in frame) frame.close()
          else if (!signal.aborted) this.#host.exrFrames.set(this.#source, next, frame)
        })
        .catch(() => {})
        .finally(() => this.#prefetching.delete(next))
      // Entered in the same turn in which the job starts; its `finally` runs later, so the removal
      // can't come before the entry.
      this.#prefetching.set(next, work)
    }
  }

  #prefetchBudget(): number {
    const { width, height } = this.#canvas
    if (width === 0 || height === 0) return 1
    // Counts 16 bytes a pixel and leaves room for two frames. At 3840×2160 a frame takes
    // 132,710,400 bytes, so 6 fit and 4 remain. Pictures too big for the cache give a negative
    // number, which becomes 0 below.
    const fitting = Math.floor(EXR_CACHE_BYTES / (width * height * 16)) - 2
    return Math.max(0, Math.min(Math.max(2, 2 * EXR_DECODE_WORKER_COUNT), fitting))
  }
}
