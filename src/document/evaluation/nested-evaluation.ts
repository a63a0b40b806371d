import type { AnimatedProperty } from '../records/property-types.ts'
import type { PropertyValue } from '../records/value-types.ts'
import type { EvaluationContext } from './evaluation-context.ts'
import { currentMemory, withFrameMemory } from './frame-memory.ts'
import { interpolateKeyframesForPath } from './keyframe-interpolation.ts'
import { stackUse } from './stack-use.ts'

// Formulas and links read properties that have formulas and links of their own, and so on. Here stands what holds such
// chains together: circles end, long ones fit on the thread's stack, and nothing is evaluated twice for one frame.

/** The evaluation of a property that may read others. */
interface Evaluation {
  readonly property: AnimatedProperty
  readonly t: number
  readonly context: EvaluationContext
  readonly evaluate: () => PropertyValue
}

/** What lies between a formula and the one that it reads. */
const LEVELS_PER_EVALUATION = 5
/** An evaluation that begins deeper than this is postponed. A formula may need the rest of the stack. */
const DEEPEST_START = 300

/** The properties that are being evaluated, from the outermost inwards, each with how many there were before. */
let running = new Map<AnimatedProperty, number>()
/** The outermost running property that was wanted again, so that only its keyframes could be given. */
let outermostCut = Infinity

/** Thrown instead of an evaluation that lies too deep. The outermost one catches it and does that first. */
class Postponed {
  readonly evaluation: Evaluation
  /** With what was waiting for it, circles end where they would have. */
  readonly running: ReadonlyMap<AnimatedProperty, number> = new Map(running)

  constructor(evaluation: Evaluation) {
    this.evaluation = evaluation
  }
}

/** What a property sets off is too much for one frame. Its message is a sentence for the user. */
class EvaluationLimitError extends Error {
  override readonly name = 'EvaluationLimitError'
}

/** Whether the error isn't about the formula in which it was raised, but about all that are waiting for it. */
export function concernsOuterEvaluations(error: unknown): boolean {
  return error instanceof Postponed || error instanceof EvaluationLimitError
}

/** Call it before work whose result is to be remembered, and `endResult` with the answer after it. */
export function startResult(): number {
  const before = outermostCut
  outermostCut = Infinity
  return before
}

/** Whether everybody would get this result. Otherwise a circle has cut it short for those who are waiting for it. */
export function endResult(before: number): boolean {
  const isForAll = outermostCut >= running.size
  outermostCut = Math.min(outermostCut, before)
  return isForAll
}

/** For a result that depends on who asked for it, or on more than the document. It won't be remembered. */
export function markPassing(): void {
  outermostCut = -1
}

/** Counts the outermost evaluations. What a circle has cut short holds within one of them, at the same depth. */
let outermostCount = 0

function knownValue({ property, t, context }: Evaluation): PropertyValue | undefined {
  const { comp, targetLayer, targetPath } = context
  const values = comp && currentMemory()?.momentOf(comp, t).values.get(property)
  if (!values) return undefined
  for (const { layer, path, value, cut } of values) {
    if (layer !== targetLayer || path !== targetPath) continue
    if (!cut) return value
    if (cut.outermost !== outermostCount || cut.depth !== running.size) continue
    outermostCut = Math.min(outermostCut, cut.by)
    return value
  }
  return undefined
}

function rememberValue({ property, t, context }: Evaluation, value: PropertyValue, depth: number): void {
  const { comp, targetLayer, targetPath } = context
  if (!comp) return
  const { values } = currentMemory()!.momentOf(comp, t)
  const cut = outermostCut >= depth ? null : { by: outermostCut, depth, outermost: outermostCount }
  const known = { layer: targetLayer, path: targetPath, value, cut }
  const others = values.get(property)
  if (others) others.push(known)
  else values.set(property, [known])
}

function run(evaluation: Evaluation, isRemembered: boolean): PropertyValue {
  const { property } = evaluation
  const { levels } = stackUse
  const depth = running.size
  const before = startResult()
  running.set(property, depth)
  stackUse.levels += LEVELS_PER_EVALUATION
  allowWork(property, depth === 0)
  try {
    const value = evaluation.evaluate()
    if (isRemembered) rememberValue(evaluation, value, depth)
    return value
  } finally {
    running.delete(property)
    stackUse.levels = levels
    endResult(before)
  }
}

function runOutermost(evaluation: Evaluation, isRemembered: boolean): PropertyValue {
  outermostCount++
  const postponed: Postponed[] = []
  for (;;) {
    const next = postponed.at(-1)
    if (next) running = new Map(next.running)
    try {
      if (!next) return run(evaluation, isRemembered)
      run(next.evaluation, true)
      postponed.pop()
    } catch (error) {
      if (!(error instanceof Postponed)) throw error
      postponed.push(error)
    } finally {
      if (next) running = new Map()
    }
  }
}

function keyedValue({ property, t, context }: Evaluation): PropertyValue {
  return interpolateKeyframesForPath(property, t, context.targetPath)
}

function outermostValue(evaluation: Evaluation): PropertyValue {
  const known = knownValue(evaluation)
  if (known !== undefined) return known
  try {
    return runOutermost(evaluation, true)
  } catch (error) {
    if (error instanceof EvaluationLimitError) return keyedValue(evaluation)
    throw error
  }
}

/** The value of a property that may read others. In a circle, and when they are too many, its keyframes have to do. */
export function evaluateNested(evaluation: Evaluation): PropertyValue {
  if (running.size === 0) return withFrameMemory(() => outermostValue(evaluation))
  const depth = running.get(evaluation.property)
  if (depth !== undefined) {
    outermostCut = Math.min(outermostCut, depth)
    return keyedValue(evaluation)
  }
  const known = knownValue(evaluation)
  if (known !== undefined) return known
  if (currentMemory()!.workLeft < 0) throw new EvaluationLimitError('Formula evaluation depth limit exceeded')
  if (stackUse.levels > DEEPEST_START) throw new Postponed(evaluation)
  return run(evaluation, true)
}

/** The same for something else than the value of the property, which isn't remembered. */
export function evaluateOnce(evaluation: Evaluation): PropertyValue {
  return withFrameMemory(() => runOutermost(evaluation, false))
}

const WORK_OF_EVALUATION = 10
/** Twice what a formula may do, since a long chain begins many of its formulas twice. */
const WORK_PER_PROPERTY = 20_000

/**
 * Each property of a frame brings what it may do itself, and so does each that is asked for by itself. What others want
 * of it at further times comes out of what all have left.
 */
function allowWork(property: AnimatedProperty, isOutermost: boolean): void {
  const memory = currentMemory()!
  if (isOutermost || !memory.evaluated.has(property)) memory.workLeft += WORK_PER_PROPERTY
  memory.evaluated.add(property)
  memory.workLeft -= WORK_OF_EVALUATION
}

/** In steps of formulas. */
export function spendWork(steps: number): void {
  const memory = currentMemory()
  if (memory) memory.workLeft -= steps
}
