import { vectorDistance } from '../../document/geometry/vectors.ts'
import type { Vec2 } from '../../document/records/value-types.ts'

/** Of the feature's side: how far from where it was heading a weak match may lie. */
const LEEWAY = 1 / 8
/** How much each match moves the usual score: slowly, so that the frames in which a feature gets covered hardly do. */
const ADAPTATION = 0.05

/**
 * Tells a feature from its look-alikes. Among the thousands of places of a search some nearly always reach the
 * confidence, and one of those is the best as soon as the feature is covered. So a match that is much weaker than this
 * tracker's usual ones counts only where it continues the motion.
 */
export class MatchJudge {
  readonly #confidence: number
  readonly #leeway: number
  #last: Vec2
  /** Where the next match is expected; null while the feature is lost. */
  #heading: Vec2 | null
  #usualScore: number | null = null
  #lastScore: number | null = null

  constructor(start: Vec2, confidence: number, featureSide: number) {
    this.#confidence = confidence
    this.#leeway = LEEWAY * featureSide
    this.#last = this.#heading = start
  }

  get heading(): Vec2 | null {
    return this.#heading
  }

  /** How well the feature would match there: on its way as it did last, anywhere else as it usually does. */
  expectedScore(position: Vec2): number {
    return (this.#isOnCourse(position) ? this.#lastScore : this.#usualScore) ?? 0
  }

  /** To be asked once for each frame, in order. */
  accepts(position: Vec2, score: number): boolean {
    const usual = this.#usualScore ?? score
    // Whoever asks for no confidence wants every match.
    const isStrong = this.#confidence === 0 || score >= (usual + this.#confidence) / 2
    if (score < this.#confidence || !(isStrong || this.#isOnCourse(position))) {
      this.#heading = null
      return false
    }
    const before = this.#heading ? this.#last : position
    this.#heading = { x: 2 * position.x - before.x, y: 2 * position.y - before.y }
    this.#last = position
    this.#lastScore = score
    this.#usualScore = usual + ADAPTATION * (score - usual)
    return true
  }

  #isOnCourse(position: Vec2): boolean {
    return this.#heading !== null && vectorDistance(position, this.#heading) <= this.#leeway
  }
}
