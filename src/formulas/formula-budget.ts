import { spendWork } from '../document/evaluation/nested-evaluation.ts'
import { stackUse } from '../document/evaluation/stack-use.ts'
import { FORMULA_LIMITS, FormulaError } from './formula-vocabulary.ts'

/** How deep arrays and objects may lie in each other. */
const MAX_VALUE_NESTING = 32
/** Of the stack. The thread's own would end soon after, in the middle of anything. */
const MAX_LEVELS = 400
const ITEMS_PER_STEP = 16
const MAX_ALLOCATED = 2 * FORMULA_LIMITS.steps

/** What a formula may still do. Those that it sets off have budgets of their own. */
interface Budget {
  steps: number
  calls: number
  allocated: number
  /** Of the stack, before the formula began. */
  readonly levelsBefore: number
}

let budget: Budget | null = null

/** Gives what `endRun` needs in the end, also after an error. */
export function startRun(): Budget | null {
  const outer = budget
  budget = { steps: FORMULA_LIMITS.steps, calls: 0, allocated: 0, levelsBefore: stackUse.levels }
  return outer
}

export function endRun(outer: Budget | null): void {
  spendWork(FORMULA_LIMITS.steps - budget!.steps)
  stackUse.levels = budget!.levelsBefore
  budget = outer
}

export function spendStep(): void {
  if (--budget!.steps < 0) throw new FormulaError('Formula execution limit exceeded')
}

/** For work on values, which also serves results after their run has ended. */
export function spendStepsInRun(count: number): void {
  if (budget && (budget.steps -= count) < 0) throw new FormulaError('Formula execution limit exceeded')
}

/** For going through an array without running any of the formula, which is far quicker than a step for each item. */
export function spendWalk(items: number): void {
  spendStepsInRun(1 + Math.floor(items / ITEMS_PER_STEP))
}

/** For what a formula has nested, however it does that. After an error, `endRun` puts it right. */
export function enterLevel(): void {
  if (++stackUse.levels > budget!.levelsBefore + MAX_LEVELS) {
    throw new FormulaError('Formula expression depth limit exceeded')
  }
}

export function leaveLevel(): void {
  stackUse.levels--
}

export function enterCall(): void {
  if (++budget!.calls > FORMULA_LIMITS.calls) throw new FormulaError('Formula call depth limit exceeded')
}

export function leaveCall(): void {
  budget!.calls--
}

/** For a new array or object with so many items. */
export function spendAllocation(items: number): void {
  if ((budget!.allocated += items + 1) > MAX_ALLOCATED) throw new FormulaError('Formula allocation limit exceeded')
}

export function checkTextLength(length: number): void {
  if (length > FORMULA_LIMITS.string) throw new FormulaError('Formula string size limit exceeded')
}

export function checkArrayLength(length: number): void {
  if (length > FORMULA_LIMITS.items) throw new FormulaError('Formula array size limit exceeded')
}

export function checkValueNesting(depth: number): void {
  if (depth > MAX_VALUE_NESTING) throw new FormulaError('Formula value nesting limit exceeded')
}
