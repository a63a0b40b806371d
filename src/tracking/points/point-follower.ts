import type { Tracker, TrackSample } from '../../document/records/tracking-types.ts'
import type { Vec2 } from '../../document/records/value-types.ts'
import type { LumaImage } from '../camera-solver/features/image-pyramid.ts'
import { ReferencePatch } from '../camera-solver/features/reference-patch.ts'
import type { Point2 } from '../camera-solver/math/three-space.ts'
import { boxAround, squareOf, type GrayPatch } from './gray-patch.ts'
import { MatchJudge } from './match-judge.ts'
import { normalizeSquare, squareLengths, TemplateSearch, type TemplateMatch } from './template-search.ts'

export type FollowSettings = Pick<Tracker, 'trackSize' | 'confidence' | 'quality'>

const TRACKER_SEARCH_STEP = { low: 3, medium: 2, high: 1 } as const
/** From this score on, a feature still looks as it did. */
const SAME_LOOK = 0.9
/** Something moves in front of a feature when one half of it holds this much of all that changed. */
const COVERED_SHARE = 0.75
/** What covers a feature hides it from the reference within so many frames; otherwise it moves beside the feature. */
const BESIDE_IT = 5
/** So many frames after the reference showed the exact place, a feature that looks otherwise is another one. */
const MEMORY_OF_EXACT = 3
/** Above this score too little changed to tell. */
const UNTOUCHED = 0.97

export const templateSide = (trackSize: number): number => Math.max(8, Math.round(trackSize))

/** It stays within the feature's square: a small one has a background close by that moves in another way. */
const referenceRadius = (trackSize: number) =>
  Math.min(24, Math.max(9, Math.round(0.375 * trackSize)), Math.floor(templateSide(trackSize) / 2))

/** Of the square around a feature from which its look is learned. */
export const learnedSide = (trackSize: number): number =>
  Math.max(templateSide(trackSize), 2 * referenceRadius(trackSize) + 5)

/** How a feature looks. It is cut on whole pixels, so the tracked point is kept beside it, from its corner. */
interface Template {
  pixels: Float64Array
  point: Vec2
}

/** Follows one feature from frame to frame. Positions are pixels of the source. */
export class PointFollower {
  readonly #settings: FollowSettings
  readonly #side: number
  readonly #judge: MatchJudge
  #template: Template
  /** An adaptive tracker adds up the small errors of all its templates, unless it keeps measuring against an old one. */
  #anchor: Template
  #isCovered = false
  /** In how many frames in a row the reference showed the exact place of a feature that seems covered. */
  #exactWhileCovered = 0
  /** Turns and grows with the feature, which the templates don't: they would slip off it. */
  readonly #reference: ReferencePatch
  /** How many times the feature was found since the reference last showed its exact place, which it may miss at times. */
  #foundSinceExact = Infinity

  /** The patch holds the square from which the feature is learned. */
  constructor(settings: FollowSettings, patch: GrayPatch, position: Vec2) {
    this.#settings = settings
    this.#side = templateSide(settings.trackSize)
    this.#judge = new MatchJudge(position, settings.confidence, this.#side)
    this.#template = this.#anchor = this.#cut(patch, position)
    const radius = referenceRadius(settings.trackSize)
    this.#reference = new ReferencePatch(lumaOf(patch), inPatch(patch, position), {
      radius,
      maxIterations: 40,
      maxCorrection: 8,
      // In a small patch, the background that moves behind a marker stretches it.
      stiffness: 0.09 * Math.min(1, radius / 15) ** 2,
      firmness: 0.15,
    })
  }

  /** Finds the feature in a part of the next frame. */
  follow(patch: GrayPatch): TrackSample {
    const { quality, confidence } = this.#settings
    const lengths = squareLengths(patch, this.#side)
    const search = new TemplateSearch(this.#template.pixels, this.#side, patch, lengths)
    const { heading } = this.#judge
    const match = search.best(TRACKER_SEARCH_STEP[quality], heading && cornerOf(this.#template, patch, heading))
    const matched = pointOf(this.#template, patch, quality === 'low' ? match : search.peakOf(match))
    const exact = quality === 'low' ? null : this.#findExact(patch, matched)
    // What a feature looks like doesn't change at once: this is a look-alike, or a finger in front of it. In grainy films
    // no match is a good one, and they get worse while the background beside a feature changes.
    const wasExact = this.#foundSinceExact < MEMORY_OF_EXACT
    const isOther = wasExact && !exact && match.score < SAME_LOOK * this.#judge.expectedScore(matched)
    const ok = this.#judge.accepts(matched, isOther && confidence > 0 ? -1 : match.score)
    const c = Math.min(1, Math.max(0, match.score))
    if (!ok) return { ...matched, ok, c }
    this.#foundSinceExact = exact ? 0 : this.#foundSinceExact + 1
    const isAdaptive = quality === 'high'
    const anchored = isAdaptive && !exact ? this.#measureAnchor(patch, lengths, match) : null
    const position = exact ?? anchored ?? matched
    if (exact || isAdaptive) {
      const seemsCovered = (this.#isCovered && match.score < SAME_LOOK) || this.#changedOnOneSide(patch, match)
      this.#exactWhileCovered = seemsCovered && exact ? this.#exactWhileCovered + 1 : 0
      this.#isCovered = seemsCovered && this.#exactWhileCovered < BESIDE_IT
      // A template that took in what covers the feature would go along with that.
      if (!this.#isCovered) {
        this.#template = this.#cut(patch, position)
        if (!exact) this.#reference.cut(lumaOf(patch), inPatch(patch, position))
      }
      if (!anchored) this.#anchor = this.#template
    }
    return { ...position, ok, c }
  }

  #findExact(patch: GrayPatch, near: Vec2): Vec2 | null {
    const found = this.#reference.find(lumaOf(patch), inPatch(patch, near))
    return found && { x: patch.x + found[0], y: patch.y + found[1] }
  }

  #measureAnchor(patch: GrayPatch, lengths: (x: number, y: number) => number, near: Vec2): Vec2 | null {
    const search = new TemplateSearch(this.#anchor.pixels, this.#side, patch, lengths)
    const match = search.bestNear(near, 2)
    return match.score >= SAME_LOOK ? pointOf(this.#anchor, patch, search.peakOf(match)) : null
  }

  #changedOnOneSide(patch: GrayPatch, { x, y, score }: TemplateMatch): boolean {
    if (score > UNTOUCHED) return false
    const side = this.#side
    const found = normalizeSquare(squareOf(patch, x, y, side))
    let [all, left, top] = [0, 0, 0]
    this.#template.pixels.forEach((value, index) => {
      const change = (value - found[index]!) ** 2
      all += change
      if (index % side < side / 2) left += change
      if (index < found.length / 2) top += change
    })
    return Math.max(left, all - left, top, all - top) > COVERED_SHARE * all
  }

  #cut(patch: GrayPatch, position: Vec2): Template {
    const side = this.#side
    const box = boxAround(position, side, side)
    const left = Math.min(patch.width - side, Math.max(0, box.x - patch.x))
    const top = Math.min(patch.height - side, Math.max(0, box.y - patch.y))
    return {
      pixels: normalizeSquare(squareOf(patch, left, top, side)),
      point: { x: position.x - patch.x - left, y: position.y - patch.y - top },
    }
  }
}

function pointOf({ point }: Template, patch: GrayPatch, corner: Vec2): Vec2 {
  return { x: patch.x + corner.x + point.x, y: patch.y + corner.y + point.y }
}

function cornerOf({ point }: Template, patch: GrayPatch, position: Vec2): Vec2 {
  return { x: position.x - patch.x - point.x, y: position.y - patch.y - point.y }
}

function inPatch(patch: GrayPatch, { x, y }: Vec2): Point2 {
  return [x - patch.x, y - patch.y]
}

function lumaOf({ width, height, data }: GrayPatch): LumaImage {
  return { width, height, data: Float32Array.from(data) }
}
