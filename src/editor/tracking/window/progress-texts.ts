import type { CameraAnalysisPhase } from '../../../tracking/camera-solver/camera-analysis-run.ts'

/** Of an analysis's bar, the part that following the features fills; solving fills the rest. */
const TRACKING_SHARE = 0.6

export function timeLeftText(seconds: number | null): string {
  if (seconds === null) return 'estimating…'
  if (seconds < 1) return '<1s left'
  const whole = Math.round(seconds)
  return whole < 60 ? `${whole}s left` : `${Math.floor(whole / 60)}m ${whole % 60}s left`
}

export function cameraAnalysisProgress(phase: CameraAnalysisPhase | null) {
  if (!phase) return { label: 'Starting analysis…', detail: '', percent: 0 }
  if (phase.phase === 'tracking') {
    const { processed, total, etaSeconds } = phase
    const percent = Math.round((100 * TRACKING_SHARE * processed) / Math.max(1, total))
    return { label: `Analyzing frame ${processed} of ${total}`, detail: timeLeftText(etaSeconds), percent }
  }
  const percent = Math.round(100 * (TRACKING_SHARE + (1 - TRACKING_SHARE) * phase.fraction))
  const detail = phase.trackCount === null ? `${percent}%` : `${phase.trackCount} tracks`
  return { label: `Solving camera · ${phase.stage}`, detail, percent }
}
