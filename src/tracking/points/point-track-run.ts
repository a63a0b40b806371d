import { abortableWait, nextTask } from '../../base/cooperative-tasks.ts'
import { trackerPositionAtFrame } from '../../document/evaluation/tracker-samples.ts'
import type { Tracker, TrackSample } from '../../document/records/tracking-types.ts'
import type { Vec2 } from '../../document/records/value-types.ts'
import type { TrackingFrameReader } from '../frames/tracking-frame-reader.ts'
import { boxAround } from './gray-patch.ts'
import { learnedSide, templateSide } from './point-follower.ts'
import { PointTrackWorkerClient } from './point-track-worker-client.ts'

export interface TrackProgress {
  processed: number
  total: number
  /** Null until there is something to go by. */
  etaSeconds: number | null
  frame: number
}

/** New samples by tracker id and frame. */
export type TrackedSamples = ReadonlyMap<string, Readonly<Record<number, TrackSample>>>

interface PointTrackOptions {
  reader: TrackingFrameReader
  trackers: readonly Tracker[]
  startFrame: number
  /** Before the start for a run backwards. */
  endFrame: number
  /** Told all that is new. Unless the run was cut short, the reader holds the frame of the progress meanwhile. */
  onProgress: (progress: TrackProgress, samples: TrackedSamples) => void
}

/** Each report changes the document, which the whole editor follows. */
const REPORT_INTERVAL_MS = 1000 / 15
const MAX_WORKERS = 4

/** A tracker during a run. */
interface Followed {
  tracker: Tracker
  worker: PointTrackWorkerClient
  /** Where it was last found. */
  position: Vec2
  /** Stored samples hold until the tracker was changed, or corrected by hand on the way. */
  canReuseSamples: boolean
}

/** One pass of point trackers over a range, in which every frame is read and matched. */
export class PointTrackRun {
  readonly #stop = new AbortController()
  #unreported = new Map<string, Record<number, TrackSample>>()

  /** Ends the run at once. What it has found is still reported. */
  cancel(): void {
    this.#stop.abort()
  }

  /** Resolves when done or cancelled; rejects when a frame can't be read. */
  async run(options: PointTrackOptions): Promise<void> {
    const { trackers, startFrame, endFrame } = options
    if (startFrame === endFrame || trackers.length === 0) return
    const count = Math.min(trackers.length, MAX_WORKERS, Math.ceil(navigator.hardwareConcurrency / 2))
    const workers = Array.from({ length: count }, () => new PointTrackWorkerClient())
    // After a correction, stepping on from it puts one frame after another right.
    const isStep = Math.abs(endFrame - startFrame) === 1
    const followed = trackers.map((tracker, index) => {
      const stored = tracker.samples[startFrame]
      const { x, y } = stored?.ok ? stored : trackerPositionAtFrame(tracker, startFrame)
      const canReuseSamples = !isStep && tracker.samplesRev === tracker.rev && stored?.m !== 1
      return { tracker, worker: workers[index % count]!, position: { x, y }, canReuseSamples }
    })
    try {
      await this.#followAll(followed, options)
    } catch (error) {
      if (!this.#stop.signal.aborted) throw error
    } finally {
      for (const worker of workers) worker.close()
    }
  }

  async #followAll(followed: readonly Followed[], { reader, startFrame, endFrame, onProgress }: PointTrackOptions) {
    const { signal } = this.#stop
    const total = Math.abs(endFrame - startFrame)
    const startMs = performance.now()
    let reportedMs = startMs
    let progress: TrackProgress = { processed: 0, total, etaSeconds: null, frame: startFrame }
    const report = () => {
      onProgress(progress, this.#unreported)
      this.#unreported = new Map()
      reportedMs = performance.now()
    }
    try {
      for (let processed = 0; processed <= total; processed++) {
        const frame = startFrame + Math.sign(endFrame - startFrame) * processed
        await abortableWait(reader.seekFrame(frame, reader.fps), signal)
        const step = processed === 0 ? beginAt : advanceTo
        const samples = await abortableWait(Promise.all(followed.map((one) => step(frame, one, reader))), signal)
        samples.forEach((sample, index) => sample && this.#keep(followed[index]!.tracker.id, frame, sample))
        const secondsEach = (performance.now() - startMs) / 1000 / processed
        progress = { processed, total, etaSeconds: processed >= 3 ? secondsEach * (total - processed) : null, frame }
        if (performance.now() - reportedMs >= REPORT_INTERVAL_MS) report()
        await abortableWait(nextTask(), signal)
      }
    } finally {
      report()
    }
  }

  #keep(trackerId: string, frame: number, sample: TrackSample) {
    const samples = this.#unreported.get(trackerId) ?? {}
    samples[frame] = sample
    this.#unreported.set(trackerId, samples)
  }
}

async function beginAt(frame: number, followed: Followed, reader: TrackingFrameReader): Promise<TrackSample | null> {
  await learnFeature(followed, reader)
  const stored = followed.tracker.samples[frame]
  return stored?.m === 1 ? stored : { ...followed.position, ok: true, c: 1 }
}

/** Answers null where the stored sample stays. */
async function advanceTo(frame: number, followed: Followed, reader: TrackingFrameReader): Promise<TrackSample | null> {
  const { tracker, worker, position } = followed
  const stored = tracker.samples[frame]
  if (stored && (stored.m === 1 || (stored.ok && !stored.old && followed.canReuseSamples))) {
    if (stored.m === 1) followed.canReuseSamples = false
    followed.position = { x: stored.x, y: stored.y }
    await learnFeature(followed, reader)
    return null
  }
  const sideOf = (size: number) => Math.max(templateSide(tracker.trackSize) + 4, Math.round(size))
  const box = boxAround(position, sideOf(tracker.searchSize.x), sideOf(tracker.searchSize.y))
  const sample = await worker.ask({ trackerId: tracker.id, box, pixels: reader.readPixels(box) })
  if (sample?.ok) followed.position = { x: sample.x, y: sample.y }
  return sample
}

function learnFeature({ tracker, worker, position }: Followed, reader: TrackingFrameReader) {
  const { id, trackSize, confidence, quality } = tracker
  const box = boxAround(position, learnedSide(trackSize), learnedSide(trackSize))
  const known = { settings: { trackSize, confidence, quality }, position }
  return worker.ask({ trackerId: id, box, pixels: reader.readPixels(box), known })
}
