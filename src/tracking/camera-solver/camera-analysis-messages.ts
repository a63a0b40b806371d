import type { CameraTrack } from '../../document/records/tracking-types.ts'
import type { FeatureTrackerSettings } from './features/feature-tracker.ts'

/** The kind of motion to look for; "auto" finds it out. */
export type CameraSolveMethod = 'auto' | CameraTrack['methodUsed']

export interface CameraSolveOptions {
  method: CameraSolveMethod
  /** In source pixels. It is estimated when absent. */
  focal?: number | undefined
  /** Starts from the strongest views of the whole clip, and works harder on frames that fail. */
  turbo: boolean
}

export type CameraSolve = Pick<CameraTrack, 'size' | 'methodUsed' | 'averageError' | 'frames' | 'points'>

/** From the page to the worker: "init", the frames in order, then "solve". `luma` is transferred. */
export type CameraAnalysisMessage =
  | ({ type: 'init' } & FeatureTrackerSettings & CameraSolveOptions)
  | { type: 'frame'; index: number; luma: Float32Array<ArrayBuffer> }
  | { type: 'solve' }

/** From the worker to the page. `recycled` is the luma of the frame before, to be filled again. */
export type CameraAnalysisReply =
  | { type: 'tracked'; index: number; points: Float32Array<ArrayBuffer>; recycled: Float32Array<ArrayBuffer> | null }
  | { type: 'stage'; stage: string; fraction: number; trackCount: number | null }
  | { type: 'done'; result: CameraSolve }
  | { type: 'error'; message: string }
