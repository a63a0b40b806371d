import type { Composition } from '../records/document-types.ts'
import type { Affine2D, CameraView, Mat4 } from '../records/geometry-types.ts'
import type { Layer } from '../records/layer-types.ts'
import type { AnimatedProperty } from '../records/property-types.ts'
import type { PropertyValue, Vector } from '../records/value-types.ts'
import { stackUse } from './stack-use.ts'

export interface PlanarTransform {
  position: Vector
  scale: Vector
  rotation: number
  anchor: Vector
}

/** What is known of one layer at one time; keyed matrices were made without modifiers. */
interface RememberedMatrices {
  transform?: PlanarTransform
  affine?: Affine2D
  world?: Mat4
  keyedAffine?: Affine2D
  keyedWorld?: Mat4
}

/** A value cut short by a circle only holds at the same depth of the same outermost evaluation. */
interface KnownValue {
  readonly layer: Layer | undefined
  readonly path: string | undefined
  readonly value: PropertyValue
  readonly cut: { readonly by: number; readonly depth: number; readonly outermost: number } | null
}

interface Moment {
  t: number
  layers: Map<Layer, RememberedMatrices>
  camera?: CameraView
  /** By its keyframes alone. */
  keyedCamera?: CameraView
  values: Map<AnimatedProperty, KnownValue[]>
}

/**
 * Keeps matrices while one frame is made, because many layers share their parents. It must not outlive the frame:
 * matrices depend on everything that formulas and links read.
 */
export class FrameMemory {
  #moments = new Map<Composition, Map<number, Moment>>()
  #lastComp: Composition | null = null
  #last: Moment | null = null
  /** How much formulas and links may still do, in steps of formulas. */
  workLeft = 250_000
  /** The properties whose formulas and links were evaluated. */
  readonly evaluated = new Set<AnimatedProperty>()

  momentOf(comp: Composition, t: number): Moment {
    if (this.#last && this.#lastComp === comp && this.#last.t === t) return this.#last
    let moments = this.#moments.get(comp)
    if (!moments) this.#moments.set(comp, (moments = new Map()))
    let moment = moments.get(t)
    if (!moment) moments.set(t, (moment = { t, layers: new Map(), values: new Map() }))
    this.#lastComp = comp
    this.#last = moment
    return moment
  }
}

let current: FrameMemory | null = null

/**
 * Matrices that `work` asks for are computed once. Whoever makes a frame in several steps passes the same memory to
 * each; `work` itself must not wait for anything. Nested calls share the outermost memory.
 */
export function withFrameMemory<T>(work: () => T, memory?: FrameMemory): T {
  if (current) return work()
  const { levels } = stackUse
  current = memory ?? new FrameMemory()
  try {
    return work()
  } finally {
    current = null
    stackUse.levels = levels
  }
}

export function currentMemory(): FrameMemory | null {
  return current
}

/** Null when nothing may be remembered. */
export function currentMoment(comp: Composition, t: number): Moment | null {
  return current && current.momentOf(comp, t)
}

export function rememberedMatrices(moment: Moment, layer: Layer): RememberedMatrices {
  let known = moment.layers.get(layer)
  if (!known) moment.layers.set(layer, (known = {}))
  return known
}
