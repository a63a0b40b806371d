/*
 * Converts times to x and values to y in the plot area, and back, for one fixed zoom, scroll
 * position, height and range. The numbers are set once, so a new scroll position or range needs a
 * new instance.
 */
import { pixelToTime, timeToPixel } from '../../../kit/time-mapping.ts'

/** Free above and below the range. */
export const PLOT_MARGIN = 8

export interface GraphRange {
  readonly min: number
  readonly max: number
}

interface ScaleFacts {
  pxPerSec: number
  trackPad: number
  scrollLeft: number
  /** Of the plot area. */
  height: number
  range: GraphRange
}

/** Where times and values lie, in pixels of the plot area. */
export class GraphScale {
  readonly pxPerSec: number
  readonly pxPerValue: number
  readonly #trackPad: number
  readonly #scrollLeft: number
  readonly #max: number

  constructor({ pxPerSec, trackPad, scrollLeft, height, range }: ScaleFacts) {
    this.pxPerSec = pxPerSec
    // A height of 216 and a range of 0 to 100 give 200 / 100 = 2 px per unit, so 100 lies at y = 8
    // and 0 at y = 208. The lower limits keep an empty range or a tiny plot from dividing by zero.
    this.pxPerValue = Math.max(1, height - 2 * PLOT_MARGIN) / Math.max(1e-9, range.max - range.min)
    this.#trackPad = trackPad
    this.#scrollLeft = scrollLeft
    this.#max = range.max
  }

  xOf(time: number): number {
    return timeToPixel(time, this.pxPerSec, this.#trackPad) - this.#scrollLeft
  }

  timeAt(x: number): number {
    return pixelToTime(x + this.#scrollLeft, this.pxPerSec, this.#trackPad)
  }

  yOf(value: number): number {
    return PLOT_MARGIN + (this.#max - value) * this.pxPerValue
  }

  valueAt(y: number): number {
    return this.#max - (y - PLOT_MARGIN) / this.pxPerValue
  }
}
