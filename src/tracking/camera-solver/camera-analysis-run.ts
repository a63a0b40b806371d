/*
 * Shrinks the frames of a range to small luma planes, feeds them in order to a worker and returns
 * the camera that the worker solves. Frames come from the decoder as far as it gets, and from
 * seeks after that. Replies from the worker drive everything else: they free room for more frames,
 * give back buffers, report progress and deliver the result. Cancellation and every worker failure
 * end in one abort signal, whose reason is what the caller sees.
 */
import type { CameraTrack } from '../../document/records/tracking-types.ts'
import { type CameraAnalysisDetail, featureTrackerSettings } from './analysis-presets.ts'
import type {
  CameraAnalysisMessage,
  CameraAnalysisReply,
  CameraSolve,
  CameraSolveOptions,
} from './camera-analysis-messages.ts'

/**
 * Bounds the lumas queued at the worker when decoding is faster than tracking.
 */
const MAX_FRAMES_IN_FLIGHT = 4
const REPORT_INTERVAL_MS = 1000 / 15

export type CameraAnalysisPhase =
  | { phase: 'tracking'; processed: number; total: number; frame: number; etaSeconds: number | null }
  | { phase: 'solving'; stage: string; fraction: number; trackCount: number | null }

/** What the analysis needs of a frame reader. */
export interface AnalysisFrameReader {
  readonly width: number
  readonly height: number
  readonly frameTimes?: number[]
  /** The fast way: frames in order, each awaited. It may end early or deliver none; the rest is then sought. */
  decodeRange(
    startFrame: number,
    endFrame: number,
    fps: number,
    width: number,
    height: number,
    onFrame: (frame: number, image: CanvasImageSource) => Promise<void>,
    shouldStop: () => boolean,
  ): Promise<unknown>
  seekFrame(frame: number, fps: number): Promise<CanvasImageSource>
}

export interface CameraAnalysisOptions extends CameraSolveOptions {
  /** Ready, so that its size is known. */
  reader: AnalysisFrameReader
  fps: number
  /** Source frames, both included. */
  startFrame: number
  endFrame: number
  detail: CameraAnalysisDetail
  /** x and y of the live features on a source frame, in source pixels. */
  onTracked?: (frame: number, points: Float32Array) => void
  onPhase?: (phase: CameraAnalysisPhase) => void
}

export class CameraAnalysisCanceled extends Error {
  constructor() {
    super('Camera analysis canceled')
  }
}

/** One analysis: it feeds the frames to a worker of its own, which tracks them and solves the camera. */
export class CameraAnalysisRun {
  readonly #abort = new AbortController()
  /** Lumas that the worker is done with. */
  readonly #pool: Float32Array<ArrayBuffer>[] = []
  #worker: Worker | null = null
  /**
   * The counters and the abort signal are not reset, so each analysis needs an instance of its
   * own.
   */
  #sent = 0
  #processed = 0
  #solve: CameraSolve | null = null
  #startedMs = 0
  #reportedMs = -Infinity
  /**
   * Resolves the one pending wait in `#until`. There is a single slot, which is enough because
   * frames are sent one after another and the wait for the solve comes after them.
   */
  #wake = () => {}

  /** Rejects with a sentence for the user, or with `CameraAnalysisCanceled`. */
  async run(options: CameraAnalysisOptions): Promise<CameraTrack> {
    const { reader, fps, startFrame, endFrame, method, focal, detail, turbo } = options
    const { signal } = this.#abort
    signal.throwIfAborted()
    // Both ends are included, so a difference of 2 is three frames.
    if (endFrame - startFrame < 2) throw new Error('The 3D camera tracker needs at least three frames.')
    const settings = featureTrackerSettings([reader.width, reader.height], detail, turbo)
    const plane = createPlane(settings.planeWidth, settings.planeHeight)
    try {
      this.#startWorker(options)
      this.#post({ type: 'init', ...settings, method, focal })
      // A reader that hangs in a seek must not hold up a cancellation.
      const aborted = new Promise((resolve) => signal.addEventListener('abort', resolve))
      await Promise.race([this.#sendFrames(options, plane), aborted])
      // An abort resolves the race instead of rejecting it; this `#post` then throws the abort
      // reason.
      this.#post({ type: 'solve' })
      await this.#until(() => this.#solve !== null)
      const { frameTimes } = reader
      // `frameTimes` and `turbo` become keys only when they are set. `method` is what was asked
      // for, while `methodUsed` comes with the solve.
      return { startFrame, fps, ...(frameTimes && { frameTimes }), method, ...(turbo && { turbo }), ...this.#solve! }
    } finally {
      this.#worker?.terminate()
    }
  }

  /** Obeyed at once, also in the middle of the solve. */
  cancel(): void {
    this.#fail(new CameraAnalysisCanceled())
  }

  /**
   * Only the first reason counts, since a signal aborts once. The wake-up comes last, so that a
   * waiting `#until` finds the signal aborted and throws.
   */
  #fail(reason: Error): void {
    this.#abort.abort(reason)
    this.#worker?.terminate()
    this.#wake()
  }

  async #until(isReached: () => boolean): Promise<void> {
    const { signal } = this.#abort
    // The condition is tested again after each wake-up, because any reply wakes it, not just the
    // one waited for.
    while (!signal.aborted && !isReached()) await new Promise<void>((resolve) => (this.#wake = resolve))
    signal.throwIfAborted()
  }

  #post(message: CameraAnalysisMessage): void {
    this.#abort.signal.throwIfAborted()
    // The luma's buffer is transferred, so the page can't use it again until the worker returns it
    // as `recycled`.
    this.#worker?.postMessage(message, message.type === 'frame' ? [message.luma.buffer] : [])
  }

  #startWorker(options: CameraAnalysisOptions): void {
    const worker = new Worker(new URL('./camera-track.worker.ts', import.meta.url), { type: 'module' })
    worker.onmessage = ({ data }: MessageEvent<CameraAnalysisReply>) => this.#receive(data, options)
    // The message can be missing, for example when the worker's script fails to load.
    worker.onerror = ({ message }) => this.#fail(new Error(message || 'Camera analysis worker failed'))
    worker.onmessageerror = () => this.#fail(new Error('Camera analysis worker returned an unreadable message'))
    this.#worker = worker
    this.#startedMs = performance.now()
  }

  async #sendFrames(options: CameraAnalysisOptions, plane: OffscreenCanvasRenderingContext2D): Promise<void> {
    const { reader, fps, startFrame, endFrame } = options
    const { width, height } = plane.canvas
    const send = async (index: number, image: CanvasImageSource) => {
      // Takes only the next frame in order. If the decoder skips one, it and all later ones are
      // ignored here and sought afterwards.
      if (index !== startFrame + this.#sent) return
      // Read before the wait, in which the reader may draw something else.
      const luma = readLuma(plane, image, this.#pool.pop() ?? new Float32Array(width * height))
      // With four sent and none processed it waits; the first reply makes the difference 3 and
      // lets the next frame go.
      await this.#until(() => this.#sent - this.#processed < MAX_FRAMES_IN_FLIGHT)
      this.#post({ type: 'frame', index, luma })
      this.#sent++
    }
    await reader.decodeRange(startFrame, endFrame, fps, width, height, send, () => this.#abort.signal.aborted)
    // Continues where decoding stopped: after five frames from 100 it starts at 105.
    for (let frame = startFrame + this.#sent; frame <= endFrame; frame++) {
      this.#abort.signal.throwIfAborted()
      await send(frame, await reader.seekFrame(frame, fps))
    }
  }

  #receive(reply: CameraAnalysisReply, options: CameraAnalysisOptions): void {
    // Replies that were already queued at the abort must not reach the callbacks.
    if (this.#abort.signal.aborted) return
    // The waiter goes on in a microtask, after this method has returned, so it sees the state
    // updated below.
    this.#wake()
    if (reply.type === 'error') this.#fail(new Error(reply.message))
    else if (reply.type === 'done') this.#solve = reply.result
    else if (reply.type === 'stage') {
      const { stage, fraction, trackCount } = reply
      options.onPhase?.({ phase: 'solving', stage, fraction, trackCount })
    } else {
      this.#processed++
      if (reply.recycled) this.#pool.push(reply.recycled)
      this.#reportTracked(reply.index, reply.points, options)
    }
  }

  #reportTracked(frame: number, points: Float32Array, options: CameraAnalysisOptions): void {
    const now = performance.now()
    // The last frame is always reported, so that progress ends at the total; the others at most
    // fifteen times a second.
    if (frame < options.endFrame && now - this.#reportedMs < REPORT_INTERVAL_MS) return
    this.#reportedMs = now
    const [processed, total] = [this.#processed, options.endFrame - options.startFrame + 1]
    // Average time per frame so far, times the frames left: 3 of 12 in 0.6 s gives 0.2 × 9 = 1.8
    // s. The first two frames give no estimate.
    const etaSeconds = processed < 3 ? null : ((now - this.#startedMs) / 1000 / processed) * (total - processed)
    options.onTracked?.(frame, points)
    options.onPhase?.({ phase: 'tracking', processed, total, frame, etaSeconds })
  }
}

function createPlane(width: number, height: number): OffscreenCanvasRenderingContext2D {
  const plane = new OffscreenCanvas(width, height).getContext('2d', { willReadFrequently: true })
  if (!plane) throw new Error('2D canvas unavailable')
  plane.imageSmoothingQuality = 'high'
  // A frame with transparent parts must not show the one before it.
  plane.globalCompositeOperation = 'copy'
  return plane
}

function readLuma(plane: OffscreenCanvasRenderingContext2D, image: CanvasImageSource, luma: Float32Array<ArrayBuffer>) {
  const { width, height } = plane.canvas
  plane.drawImage(image, 0, 0, width, height)
  const { data } = plane.getImageData(0, 0, width, height)
  for (let pixel = 0, at = 0; pixel < luma.length; pixel++, at += 4) {
    // Weighted luma from 0 to 1, darkened by alpha as if over black. White at alpha 128 gives 255
    // × 128 / 255², about 0.5. One 255 scales the colour and the other the alpha.
    luma[pixel] = ((0.299 * data[at]! + 0.587 * data[at + 1]! + 0.114 * data[at + 2]!) * data[at + 3]!) / 255 ** 2
  }
  return luma
}
