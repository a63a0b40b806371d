import type { Composition, MotionBlurSettings } from '../../../document/records/document-types.ts'

interface Shutter {
  /** When it is open: the middle, and for how long, in seconds. */
  middle: number
  open: number
  samples: number
}

const finiteOr = (value: number, fallback: number) => (Number.isFinite(value) ? value : fallback)

function shutterAt(time: number, { fps }: Composition, settings: MotionBlurSettings): Shutter {
  const frame = 1 / (fps > 0 ? fps : 30)
  return {
    middle: time + (finiteOr(settings.shutterPhase, 0) / 360) * frame,
    open: (Math.max(0, finiteOr(settings.shutterAngle, 180)) / 360) * frame,
    samples: Math.min(64, Math.max(2, Math.round(finiteOr(settings.samples, 16)))),
  }
}

/** The times at which a layer with motion blur is drawn, evenly spread without the ends. */
export function blurSubTimes(time: number, comp: Composition, settings: MotionBlurSettings): number[] {
  const { middle, open, samples } = shutterAt(time, comp, settings)
  return Array.from({ length: samples }, (_unused, k) => middle + ((k + 0.5) / samples - 0.5) * open)
}

/** When the shutter opens and closes. */
export function shutterEnds(time: number, comp: Composition, settings: MotionBlurSettings): [number, number] {
  const { middle, open } = shutterAt(time, comp, settings)
  return [middle - open / 2, middle + open / 2]
}
