import type { FeatureTrackerSettings } from './features/feature-tracker.ts'

/** `maxSide` is the longest side of the analysed frames, `want` the number of live features. */
const ANALYSIS_PRESETS = {
  standard: { maxSide: 720, want: 500 },
  detailed: { maxSide: 1280, want: 900 },
}

export type CameraAnalysisDetail = keyof typeof ANALYSIS_PRESETS

export function featureTrackerSettings(
  size: [number, number],
  detail: CameraAnalysisDetail,
  turbo: boolean,
): FeatureTrackerSettings {
  const { maxSide, want } = ANALYSIS_PRESETS[detail]
  const reduce = (side: number) => Math.max(16, Math.round(side * Math.min(1, maxSide / Math.max(...size))))
  const [planeWidth, planeHeight] = [reduce(size[0]), reduce(size[1])]
  return { size, planeWidth, planeHeight, want: turbo ? Math.round(1.3 * want) : want, turbo }
}
