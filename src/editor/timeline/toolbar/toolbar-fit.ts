/** How compact the toolbar is. */
export interface ToolbarFit {
  /** The two switches show both their choices, else one round button each. */
  segmentedMode: boolean
  compactPlayback: boolean
  /** Null hides the zoom slider. */
  sliderWidth: number | null
  zoomButtons: boolean
  frameCounter: boolean
}

/** What hiding them would save, in pixels. */
interface MeasuredWidths {
  zoomButtons: number
  frameCounter: number
}

export const FULL_TOOLBAR_FIT: ToolbarFit = {
  segmentedMode: true,
  compactPlayback: false,
  sliderWidth: 96,
  zoomButtons: true,
  frameCounter: true,
}

const SWITCHES_SAVE = 72
const PLAYBACK_SAVES = 120
const SLIDER_SAVES = 100
const SLIDER_WIDTH = 96
const MIN_SLIDER_WIDTH = 40

/** Against the full form. */
export function toolbarFitSavings(fit: ToolbarFit, measured: MeasuredWidths): number {
  return (
    (fit.segmentedMode ? 0 : SWITCHES_SAVE) +
    (fit.compactPlayback ? PLAYBACK_SAVES : 0) +
    (fit.sliderWidth === null ? SLIDER_SAVES : SLIDER_WIDTH - fit.sliderWidth) +
    (fit.zoomButtons ? 0 : measured.zoomButtons) +
    (fit.frameCounter ? 0 : measured.frameCounter)
  )
}

/** The fullest form that saves what the full one lacks in room. Each step keeps what those before it gave up. */
export function fitTimelineToolbar(overflow: number, measured: MeasuredWidths): ToolbarFit {
  const slimSlider = overflow - SWITCHES_SAVE - PLAYBACK_SAVES
  const steps: Partial<ToolbarFit>[] = [
    {},
    { segmentedMode: false },
    { compactPlayback: true },
    { sliderWidth: Math.max(MIN_SLIDER_WIDTH, Math.min(SLIDER_WIDTH, SLIDER_WIDTH - slimSlider)) },
    { sliderWidth: null },
    { zoomButtons: false },
    { frameCounter: false },
  ]
  let fit = FULL_TOOLBAR_FIT
  for (const step of steps) {
    fit = { ...fit, ...step }
    if (toolbarFitSavings(fit, measured) >= overflow) break
  }
  return fit
}

/** Growing back needs this much to spare, so that the bar doesn't flicker at a boundary. */
const GROWTH_RESERVE = 8

/** `overflow` is what the full form would lack now. */
export function nextToolbarFit(current: ToolbarFit, overflow: number, measured: MeasuredWidths): ToolbarFit {
  const saved = toolbarFitSavings(current, measured)
  const fitting = fitTimelineToolbar(overflow, measured)
  if (toolbarFitSavings(fitting, measured) >= saved) return fitting
  const withReserve = fitTimelineToolbar(overflow + GROWTH_RESERVE, measured)
  return toolbarFitSavings(withReserve, measured) < saved ? withReserve : current
}
