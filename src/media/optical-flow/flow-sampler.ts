/*
 * Answers requests for a medium's picture at a time between its own frames. Each request becomes a
 * job, which looks in the result cache, finds the two source frames round the time, reads them as
 * endpoints, and then blends them or has the fast client or the native helper interpolate.
 * Endpoints and results are cached by byte budgets under keys made of the medium and the settings.
 * A job carries the epoch of its start, so work begun before clear can't fill the emptied caches.
 * Exports get errors, while other modes fall back to the plain source frame.
 */
import { errorMessage } from '../../base/error-message.ts'
import type { OpticalFlowFrame } from '../../bridge/desktop-bridge.ts'
import { isPositiveFinite } from '../../document/evaluation/frame-index.ts'
import type {
  DrawableSource,
  FlowMotionBlur,
  FrameFlowOptions,
} from '../../render/compositor/engine/video-source-types.ts'
import { releaseCanvas } from '../frames/drawable.ts'
import { reportImportNotice } from '../import/import-notices.ts'
import { ByteBudgetCache } from '../shared/byte-budget-cache.ts'
import { FastFlowClient } from './fast-flow-client.ts'
import { createFlowEndpoint, drawFlowResult, type FlowEndpoint, UnsupportedFootage } from './flow-endpoint.ts'
import { bracketFrameTimes, isHardCut, type FrameBracket } from './frame-brackets.ts'
import {
  getOpticalFlowStatus,
  inferOpticalFlow,
  invalidateOpticalFlowStatus,
  releaseOpticalFlow,
} from './native-flow.ts'

export interface FlowSampleAnswer {
  source: DrawableSource | null
  /** Differs when the picture does. */
  signature: string
  /** The picture is not what was asked for; a later try may do better. */
  incomplete: boolean
}

/** Where a sampler gets its frames. */
interface FlowSource {
  /** Names the medium with everything that changes its frames. */
  key: string
  /** The times of all frames, ascending. Fails with a sentence when the medium can't be interpolated. */
  frameTimes: () => Promise<readonly number[]>
  frameAt: (time: number) => Promise<DrawableSource | null>
}

/**
 * One request with its defaults filled in; the epoch is the sampler's at the time it began.
 */
interface FlowJob {
  source: FlowSource
  time: number
  settings: FrameFlowOptions
  resolution: number
  /** Null where it doesn't apply. */
  blur: FlowMotionBlur | null
  epoch: number
}

const ENDPOINT_BYTES = 64 * 1024 * 1024
const RESULT_BYTES = 128 * 1024 * 1024
const MAX_PAIRS = 32

/** Makes the frames between a medium's own frames. */
export class OpticalFlowSampler {
  /**
   * Different for each sampler, so that releasing by prefix leaves the helper's pairs of other
   * samplers alone.
   */
  readonly #prefix = `flow:${crypto.randomUUID()}:`
  readonly #endpoints = new ByteBudgetCache<string, FlowEndpoint>(ENDPOINT_BYTES)
  readonly #results = new ByteBudgetCache<string, OffscreenCanvas>(RESULT_BYTES, releaseCanvas)
  /** The helper program's names of pairs, the oldest first, and those whose pixels it holds. */
  readonly #pairKeys = new Map<string, string>()
  readonly #pairs = new Set<string>()
  /** Media that the user was told about. */
  readonly #refused = new Set<string>()
  #pairId = 0
  /**
   * The helper generation that the held results and pairs belong to; −1 until one is adopted.
   */
  #generation = -1
  #epoch = 0
  readonly #fast = new FastFlowClient()

  /** Only exports fail; otherwise the plain frame is shown in place of one that can't be made. */
  async sample(source: FlowSource, time: number, settings: FrameFlowOptions): Promise<FlowSampleAnswer> {
    const resolution = settings.resolution ?? 1
    const { engine, motionBlur } = settings
    // Only the fast engine blurs. A shutter angle of 0 becomes null, so it shares its cached
    // results with sharp frames.
    const blur = engine === 'fast' && motionBlur && motionBlur.shutterAngle !== 0 ? motionBlur : null
    const job: FlowJob = { source, time, settings, resolution, blur, epoch: this.#epoch }
    try {
      return await this.#interpolate(job)
    } catch (error) {
      const isExport = settings.mode === 'export'
      // Tested before all else: after clear, whatever error arrived doesn't matter, and the source
      // isn't asked for a plain frame any more.
      if (job.epoch !== this.#epoch) {
        if (isExport) throw new Error('Optical Flow source was released during export', { cause: error })
        return { source: null, signature: 'released', incomplete: true }
      }
      if (isExport) throw new Error(`Optical Flow: ${errorMessage(error)}`, { cause: error })
      if (error instanceof UnsupportedFootage) this.#tellOnce(source, error)
      // Marked incomplete under a signature of its own, so it can't be taken for the interpolated
      // picture.
      return this.#plainFrame(job, time, `unavailable:${source.key}:${time}`, true)
    }
  }

  clear(): void {
    // Work under way fails at its next #checkFresh. The refused media are kept, so clearing
    // doesn't bring the same notice again.
    this.#epoch++
    this.#fast.clear()
    this.#endpoints.clear()
    this.#results.clear()
    this.#pairs.clear()
    this.#pairKeys.clear()
    releaseOpticalFlow(this.#prefix)
  }

  #tellOnce({ key }: FlowSource, { message }: UnsupportedFootage) {
    if (this.#refused.has(key)) return
    this.#refused.add(key)
    reportImportNotice(`${message}. Its own frames are shown; turn Optical Flow off to render it.`)
  }

  async #interpolate(job: FlowJob): Promise<FlowSampleAnswer> {
    const { source, time, settings, resolution, blur } = job
    if (settings.unsupported) throw new UnsupportedFootage(settings.unsupported)
    if (blur && !isValidBlur(blur)) throw new Error('Invalid Fast Optical Flow blur settings')
    if (!(resolution > 0 && resolution <= 1)) throw new Error('Invalid Optical Flow processing resolution')
    // Exports ignore cacheOnly, as they need the finished picture.
    const isCachedOnly = Boolean(settings.cacheOnly) && settings.mode !== 'export'
    // The key of a rife result holds the helper's generation, which may be out of date until the
    // status is asked below. Cache-only requests accept that instead of waiting.
    const cached = settings.engine !== 'rife' || isCachedOnly ? this.#cachedResult(job) : null
    if (cached) return cached
    if (isCachedOnly) return this.#plainFrame(job, time, `uncached:${source.key}:${time}`, true)

    const bracket = bracketFrameTimes(await source.frameTimes(), time, blur !== null)
    if (!bracket) throw new Error('Reliable source presentation timestamps are unavailable')
    // The time lies on a frame or outside the range, so the source's own frame is the full answer.
    // The signature names that frame's time, so all times held on it share one signature.
    if (bracket.left === bracket.right) return this.#plainFrame(job, time, `original:${bracket.left}`, false)
    if (settings.engine === 'rife') {
      // Has to precede the lookup, as it may empty the results and change the generation in their
      // key.
      await this.#adoptHelperGeneration()
      const known = this.#cachedResult(job)
      if (known) return known
    }
    return this.#interpolateBetween(job, bracket)
  }

  async #interpolateBetween(job: FlowJob, bracket: FrameBracket): Promise<FlowSampleAnswer> {
    const left = await this.#endpoint(job, bracket.left)
    const right = await this.#endpoint(job, bracket.right)
    const sizeOf = ({ width, height, sourceWidth, sourceHeight }: FlowEndpoint) =>
      [width, height, sourceWidth, sourceHeight].join()
    // The steps below go through both pixel arrays by the same index.
    if (sizeOf(left) !== sizeOf(right)) throw new Error('Changing source dimensions are not supported')
    const { engine } = job.settings
    if (engine === 'blend') {
      // With 100 on the left, 200 on the right and a fraction of 0.25, the value is 125. Blending
      // comes before the test for cuts, so it also mixes across them.
      const mixed = left.rgb.map((value, at) => Math.round(value + (right.rgb[at]! - value) * bracket.fraction))
      return this.#store(job, drawFlowResult(mixed, left), 'Frame Blending')
    }
    if (isHardCut(left.rgb, right.rgb, left.width, left.height)) {
      // The earlier frame holds up to the cut. A fraction of 1 means the last frame itself, which
      // blur brackets with the one before it.
      const shown = bracket.fraction === 1 ? bracket.right : bracket.left
      return this.#plainFrame(job, shown, `cut:${shown}`, false)
    }
    // The endpoints were awaited, and no pair may be named or uploaded once clear has run.
    this.#checkFresh(job)
    // Leaves out the time, so one prepared pair serves all times between its two frames.
    const pairKey = [job.source.key, bracket.left, bracket.right, job.resolution].join(':')
    const frames = { key: pairKey, left: left.rgb, right: right.rgb, width: left.width, height: left.height }
    if (engine === 'rife') return this.#interpolateNatively(job, frames, left, bracket.fraction)
    const rgb = await this.#fast.render(frames, bracket.fraction, job.blur ? blurBetween(job.blur, bracket) : undefined)
    this.#checkFresh(job)
    return this.#store(job, drawFlowResult(rgb, left), 'Optical Flow')
  }

  /**
   * Names the pair for the helper and sends its pixels only if the helper isn't known to hold
   * them. A missingPair answer leads to one more try with the pixels, and a second one counts as
   * an invalid result. A failed call also drops the remembered status, so that the next request
   * asks for it anew.
   */
  async #interpolateNatively(
    job: FlowJob,
    { key, left, right, width, height }: Parameters<FastFlowClient['render']>[0],
    endpoint: FlowEndpoint,
    time: number,
  ): Promise<FlowSampleAnswer> {
    const pair = this.#helperPairKey(key)
    const request = { key: pair, width, height, time }
    const withFrames = { ...request, left, right }
    let answer
    try {
      answer = await inferOpticalFlow(this.#pairs.has(pair) ? request : withFrames)
      if ('missingPair' in answer) answer = await inferOpticalFlow(withFrames)
    } catch (error) {
      invalidateOpticalFlowStatus()
      throw error
    }
    this.#checkFresh(job)
    if ('missingPair' in answer || !isFrameOf(answer, width, height)) {
      throw new Error('Invalid native Optical Flow result')
    }
    this.#pairs.add(pair)
    // The result key would name the old generation, so this picture isn't stored. With the status
    // dropped, the next request can adopt the new one.
    if (answer.generation !== this.#generation) {
      invalidateOpticalFlowStatus()
      throw new Error('Optical Flow backend changed during processing')
    }
    return this.#store(job, drawFlowResult(answer.pixels, endpoint), 'Optical Flow')
  }

  async #adoptHelperGeneration() {
    const status = await getOpticalFlowStatus()
    if (!status.available) throw new Error(status.error ?? 'Native Optical Flow is unavailable')
    if (status.generation === this.#generation) return
    // Results and uploads belong to one generation. The endpoints stay, being plain source pixels,
    // and so do the pair names, whose pixels are simply sent again.
    this.#results.clear()
    this.#pairs.clear()
    this.#generation = status.generation
  }

  #helperPairKey(key: string): string {
    const known = this.#pairKeys.get(key)
    if (known) return known
    if (this.#pairKeys.size >= MAX_PAIRS) {
      // A map runs in order of insertion, so the first entry is the oldest. If its key returns, it
      // gets a new name and its pixels are sent again.
      const [oldest] = this.#pairKeys
      this.#pairKeys.delete(oldest![0])
      this.#pairs.delete(oldest![1])
    }
    const pair = `${this.#prefix}${++this.#pairId}`
    this.#pairKeys.set(key, pair)
    return pair
  }

  async #endpoint({ source, resolution, epoch }: FlowJob, time: number): Promise<FlowEndpoint> {
    const key = `${source.key}:${time}:${resolution}`
    const known = this.#endpoints.get(key)
    if (known) return known
    const frame = await source.frameAt(time)
    if (!frame) throw new Error('Source frame could not be decoded')
    const endpoint = createFlowEndpoint(frame, resolution)
    // Decoding may have outlasted a clear, and an old endpoint mustn't enter the emptied cache.
    this.#checkFresh({ epoch })
    this.#endpoints.set(key, endpoint, endpoint.rgb.length)
    return endpoint
  }

  /**
   * Medium m on the fast engine at resolution 0.5 and time 1.2 without blur gives
   * "fast:m:0.5:1.2:sharp:builtin". The key is also the answer's signature, so everything that
   * changes the picture has to be in it.
   */
  #resultKey({ source, time, settings: { engine }, resolution, blur }: FlowJob): string {
    const helper = engine === 'rife' ? this.#generation : 'builtin'
    const sharpness = blur ? [blur.shutterAngle, blur.quality, blur.fps] : ['sharp']
    return [engine, source.key, resolution, time, ...sharpness, helper].join(':')
  }

  #cachedResult(job: FlowJob): FlowSampleAnswer | null {
    const signature = this.#resultKey(job)
    const source = this.#results.get(signature)
    return source ? { source, signature, incomplete: false } : null
  }

  #store(job: FlowJob, canvas: OffscreenCanvas, feature: string): FlowSampleAnswer {
    const signature = this.#resultKey(job)
    // Counted at 4 bytes a pixel: a 3840 × 2160 canvas takes 33,177,600, so the budget has room
    // for four. The stored canvas is the very one handed out, and later hits return it again.
    if (!this.#results.set(signature, canvas, canvas.width * canvas.height * 4)) {
      releaseCanvas(canvas)
      throw new Error(`${feature} output exceeds the frame memory budget`)
    }
    return { source: canvas, signature, incomplete: false }
  }

  async #plainFrame({ source }: FlowJob, time: number, signature: string, incomplete: boolean) {
    return { source: await source.frameAt(time), signature, incomplete }
  }

  #checkFresh({ epoch }: Pick<FlowJob, 'epoch'>) {
    if (epoch !== this.#epoch) throw new Error('Stale Optical Flow source generation')
  }
}

/**
 * The angle may go up to ten full turns; the quality is used as the number of samples.
 */
const isValidBlur = ({ shutterAngle, quality, fps }: FlowMotionBlur) =>
  shutterAngle >= 0 && shutterAngle <= 3600 && isPositiveFinite(fps) && [2, 4, 8, 16, 32].includes(quality)

/**
 * Gives the open time of the shutter as a share of the gap between the frames, 10 at most. With
 * 180° at 24 fps and frames 1/12 s apart, that is 0.5 / 24 / (1/12) = 0.25.
 */
const blurBetween = ({ shutterAngle, quality, fps }: FlowMotionBlur, { left, right }: FrameBracket) => ({
  shutterFraction: Math.min(10, shutterAngle / 360 / fps / (right - left)),
  samples: quality,
})

const isFrameOf = (frame: OpticalFlowFrame, width: number, height: number) =>
  frame.width === width && frame.height === height && frame.pixels.length === width * height * 3
