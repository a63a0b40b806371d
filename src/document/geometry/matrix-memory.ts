import { runningFormulas } from '../evaluation/evaluation-context.ts'
import type { Composition } from '../records/document-types.ts'
import type { Layer } from '../records/layer-types.ts'
import type { Vector } from '../records/value-types.ts'
import type { Affine2D, CameraView, Mat4 } from './geometry-types.ts'

export interface PlanarTransform {
  position: Vector
  scale: Vector
  rotation: number
  anchor: Vector
}

/** What is known of one layer at one time; keyed matrices were made without modifiers. */
export interface RememberedMatrices {
  transform?: PlanarTransform
  affine?: Affine2D
  world?: Mat4
  keyedAffine?: Affine2D
  keyedWorld?: Mat4
}

interface Moment {
  t: number
  layers: Map<Layer, RememberedMatrices>
  camera?: CameraView
  /** By its keyframes alone. */
  keyedCamera?: CameraView
}

/**
 * Keeps matrices while one frame is made, because many layers share their parents. It must not outlive the frame:
 * matrices depend on everything that formulas and links read.
 */
export class MatrixMemory {
  #moments = new Map<Composition, Map<number, Moment>>()
  #lastComp: Composition | null = null
  #last: Moment | null = null

  momentOf(comp: Composition, t: number): Moment {
    if (this.#last && this.#lastComp === comp && this.#last.t === t) return this.#last
    let moments = this.#moments.get(comp)
    if (!moments) this.#moments.set(comp, (moments = new Map()))
    let moment = moments.get(t)
    if (!moment) moments.set(t, (moment = { t, layers: new Map() }))
    this.#lastComp = comp
    this.#last = moment
    return moment
  }
}

let current: MatrixMemory | null = null

/**
 * Matrices that `work` asks for are computed once. Whoever makes a frame in several steps passes the same memory to
 * each; `work` itself must not wait for anything. Nested calls share the outermost memory.
 */
export function withMatrixMemory<T>(work: () => T, memory?: MatrixMemory): T {
  if (current) return work()
  current = memory ?? new MatrixMemory()
  try {
    return work()
  } finally {
    current = null
  }
}

/** Of the formula that is running; null without one, 'empty' until it asks for a matrix. */
type FormulaMemory = MatrixMemory | 'empty' | null
let ofFormula: FormulaMemory = null

/**
 * Call it once a formula counts as running, and give the answer back when it has ended. It remembers matrices by
 * itself: what it reads can be cut short by the guard against loops, so nobody else may see them.
 */
export function openFormulaMemory(): FormulaMemory {
  const outer = ofFormula
  ofFormula = 'empty'
  return outer
}

export function closeFormulaMemory(outer: FormulaMemory): void {
  ofFormula = outer
}

/** Null when nothing may be remembered. */
export function currentMoment(comp: Composition, t: number, throughEvaluation: boolean): Moment | null {
  if (!throughEvaluation || runningFormulas.properties.size === 0) return current && current.momentOf(comp, t)
  if (ofFormula === 'empty') ofFormula = new MatrixMemory()
  return ofFormula && ofFormula.momentOf(comp, t)
}

export function rememberedMatrices(moment: Moment, layer: Layer): RememberedMatrices {
  let known = moment.layers.get(layer)
  if (!known) moment.layers.set(layer, (known = {}))
  return known
}
