/*
 * Tracks features through the frames it is sent and then solves the camera from the tracks.
 * Messages must come as "init", then the frames, then "solve"; the tracker made by the first lives
 * on between them. Whatever is thrown on the way goes back as an "error" reply.
 */
import type { CameraAnalysisMessage, CameraAnalysisReply, CameraSolveOptions } from './camera-analysis-messages.ts'
import { FeatureTracker } from './features/feature-tracker.ts'
import { CameraSolveError, solveCamera } from './solve/solve-camera.ts'

let analysis: { tracker: FeatureTracker; options: CameraSolveOptions } | null = null

function reply(message: CameraAnalysisReply, transfer: Transferable[] = []): void {
  self.postMessage(message, transfer)
}

function handleCameraWorkerMessage(message: CameraAnalysisMessage): void {
  if (message.type === 'init') {
    analysis = { tracker: new FeatureTracker(message), options: message }
    return
  }
  if (!analysis) throw new Error('Camera tracker was not initialised')
  const { tracker, options } = analysis
  if (message.type === 'frame') {
    const recycled = tracker.push(message.luma)
    const points = tracker.activePoints()
    // Transferring detaches both buffers on this side, so the tracker must be done with them.
    // `recycled` can be null, and then only the points move.
    const buffers = recycled ? [points.buffer, recycled.buffer] : [points.buffer]
    reply({ type: 'tracked', index: message.index, points, recycled }, buffers)
    return
  }
  // Cleared before the solve, so a later frame or "solve" without a new "init" is refused.
  analysis = null
  const tracking = tracker.finish()
  reply({ type: 'stage', stage: 'Selecting keyframes', fraction: 0, trackCount: tracking.tracks.length })
  const report = (stage: string, fraction: number) => reply({ type: 'stage', stage, fraction, trackCount: null })
  reply({ type: 'done', result: solveCamera(tracking, options, report) })
}

function sentenceOf(error: unknown): string {
  // Solver errors are already sentences for the user and pass unchanged; others get a prefix.
  if (error instanceof CameraSolveError) return error.message
  return error instanceof Error ? `Camera analysis failed: ${error.message}` : String(error)
}

self.onmessage = ({ data }: MessageEvent<CameraAnalysisMessage>) => {
  try {
    handleCameraWorkerMessage(data)
  } catch (error) {
    reply({ type: 'error', message: sentenceOf(error) })
  }
}
