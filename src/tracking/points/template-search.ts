import { clamp } from '../../base/clamp.ts'
import type { Vec2 } from '../../document/records/value-types.ts'
import { parabolicPeakOffset, summedAreaTable, type GrayPatch } from './gray-patch.ts'

/** Less spread than this, as a sum of squares, is rounding: the picture is flat there. */
const FLAT = 1e-3

/** Pixels within which a feature is where it was heading, and what score such a place may lack to the best one. */
const ON_COURSE = 8
const SCORE_LEEWAY = 0.05
/** Pixels around its heading within which each place is tried: a fine pattern matches only within a pixel. */
const CLOSE = 4

/** Brings a square to mean 0 and length 1, in place; a flat one becomes all 0. */
export function normalizeSquare(square: Float64Array): Float64Array {
  let mean = 0
  for (const value of square) mean += value / square.length
  let spread = 0
  for (const value of square) spread += (value - mean) ** 2
  const factor = spread > FLAT ? 1 / Math.sqrt(spread) : 0
  for (let i = 0; i < square.length; i++) square[i] = (square[i]! - mean) * factor
  return square
}

/** Where a template's corner lies in the searched patch, and how alike both are there: -1 to 1. */
export interface TemplateMatch extends Vec2 {
  score: number
}

/** The length that each square of a patch has without its mean; 0 where it is flat. */
export function squareLengths(patch: GrayPatch, side: number): (x: number, y: number) => number {
  const { data, width, height } = patch
  const sum = summedAreaTable(data, width, height)
  const squares = data.map((value) => value * value)
  const sumOfSquares = summedAreaTable(squares, width, height)
  return (x, y) => {
    const spread = sumOfSquares(x, y, side) - sum(x, y, side) ** 2 / (side * side)
    return spread > FLAT ? Math.sqrt(spread) : 0
  }
}

/** Looks for one normalised square in one patch, by normalised cross-correlation. No place is scored twice. */
export class TemplateSearch {
  readonly #template: Float64Array
  readonly #side: number
  readonly #patch: GrayPatch
  readonly #lengthAt: (x: number, y: number) => number
  readonly #lastX: number
  readonly #lastY: number
  readonly #scores: Float64Array

  constructor(template: Float64Array, side: number, patch: GrayPatch, lengthAt: (x: number, y: number) => number) {
    this.#template = template
    this.#side = side
    this.#patch = patch
    this.#lengthAt = lengthAt
    this.#lastX = patch.width - side
    this.#lastY = patch.height - side
    this.#scores = new Float64Array((this.#lastX + 1) * (this.#lastY + 1)).fill(NaN)
  }

  /**
   * Tries every `step`th place, then climbs from the best. Among things that are all alike it stays with the one that is
   * where the feature was heading, although noise makes another the best.
   */
  best(step: number, heading: Vec2 | null): TemplateMatch {
    let best = { x: 0, y: 0, score: -2 }
    let onCourse = best
    const isOnCourse = (x: number, y: number) =>
      heading !== null && Math.max(Math.abs(x - heading.x), Math.abs(y - heading.y)) <= ON_COURSE
    for (let y = 0; y <= this.#lastY; y += step) {
      for (let x = 0; x <= this.#lastX; x += step) {
        const score = this.#scoreAt(x, y)
        if (score > best.score) best = { x, y, score }
        if (score > onCourse.score && isOnCourse(x, y)) onCourse = { x, y, score }
      }
    }
    best = this.bestNear(best, step)
    if (heading && onCourse.score > -2) {
      onCourse = this.bestNear(onCourse, step)
      const x = clamp(Math.round(heading.x), 0, this.#lastX)
      const y = clamp(Math.round(heading.y), 0, this.#lastY)
      const close = this.bestNear({ x, y }, CLOSE)
      if (close.score > onCourse.score) onCourse = close
    }
    // The climb may have led far away.
    if (!isOnCourse(onCourse.x, onCourse.y)) return best
    return this.#peakScore(onCourse) >= this.#peakScore(best) - SCORE_LEEWAY ? onCourse : best
  }

  /** Goes on around a best place for as long as that improves. */
  bestNear(start: Vec2, reach: number): TemplateMatch {
    let best = this.#bestAround(start, reach)
    for (;;) {
      const next = this.#bestAround(best, 1)
      if (!(next.score > best.score)) return best
      best = next
    }
  }

  #bestAround(middle: Vec2, reach: number): TemplateMatch {
    let best = { x: middle.x, y: middle.y, score: this.#scoreAt(middle.x, middle.y) }
    for (let y = middle.y - reach; y <= middle.y + reach; y++) {
      for (let x = middle.x - reach; x <= middle.x + reach; x++) {
        const score = this.#scoreAt(x, y)
        if (score > best.score) best = { x, y, score }
      }
    }
    return best
  }

  /** The peak between the pixels around a match. */
  peakOf({ x, y, score }: TemplateMatch): Vec2 {
    return {
      x: x + parabolicPeakOffset(this.#scoreAt(x - 1, y), score, this.#scoreAt(x + 1, y)),
      y: y + parabolicPeakOffset(this.#scoreAt(x, y - 1), score, this.#scoreAt(x, y + 1)),
    }
  }

  /** What the match would score at its peak: half a pixel beside it, fine things such as joints of bricks match less. */
  #peakScore({ x, y, score }: TemplateMatch): number {
    const rise = (before: number, after: number) => {
      const bend = 2 * score - before - after
      return bend > 0 ? (after - before) ** 2 / (8 * bend) : 0
    }
    return (
      score +
      rise(this.#scoreAt(x - 1, y), this.#scoreAt(x + 1, y)) +
      rise(this.#scoreAt(x, y - 1), this.#scoreAt(x, y + 1))
    )
  }

  /** NaN where the template doesn't fit in. */
  #scoreAt(x: number, y: number): number {
    if (x < 0 || y < 0 || x > this.#lastX || y > this.#lastY) return NaN
    const index = y * (this.#lastX + 1) + x
    if (Number.isNaN(this.#scores[index])) {
      const length = this.#lengthAt(x, y)
      this.#scores[index] = length > 0 ? correlate(this.#template, this.#side, this.#patch, x, y) / length : -1
    }
    return this.#scores[index]!
  }
}

/** The template's mean is 0, so that of the patch drops out by itself. Four sums keep the processor's adders busy. */
function correlate(template: Float64Array, side: number, { data, width }: GrayPatch, x: number, y: number): number {
  let a = 0
  let b = 0
  let c = 0
  let d = 0
  for (let row = 0, t = 0; row < side; row++) {
    let p = (y + row) * width + x
    const end = t + side
    for (; t + 3 < end; t += 4, p += 4) {
      a += template[t]! * data[p]!
      b += template[t + 1]! * data[p + 1]!
      c += template[t + 2]! * data[p + 2]!
      d += template[t + 3]! * data[p + 3]!
    }
    for (; t < end; t++, p++) a += template[t]! * data[p]!
  }
  return a + b + c + d
}
