import { FORMULA_LIMITS, FormulaError } from './formula-vocabulary.ts'

/** How deep arrays and objects may lie in each other. */
const MAX_VALUE_NESTING = 32
const ITEMS_PER_STEP = 16
const MAX_ALLOCATED = 2 * FORMULA_LIMITS.steps

/**
 * What the formulas of this thread may still do. Formulas that run within another share what it has; the outermost
 * one starts afresh.
 */
const budget = { steps: 0, calls: 0, runs: 0, allocated: 0 }

/** Call `endRun` with its answer in the end, also after an error. */
export function startRun(): number {
  if (budget.runs === 0) {
    budget.steps = FORMULA_LIMITS.steps
    budget.calls = 0
    budget.allocated = 0
  }
  if (budget.runs >= FORMULA_LIMITS.calls) throw new FormulaError('Formula evaluation depth limit exceeded')
  budget.runs++
  return budget.calls
}

/** `callsBefore` closes the calls that an error has left open. */
export function endRun(callsBefore: number): void {
  budget.runs--
  budget.calls = callsBefore
}

/** Formulas that the running one sets off needn't begin when nothing is left for them. */
export function checkStepsLeft(): void {
  if (budget.runs > 0 && budget.steps <= 0) throw new FormulaError('Formula execution limit exceeded')
}

export function spendStep(): void {
  if (--budget.steps < 0) throw new FormulaError('Formula execution limit exceeded')
}

/** For work on values, which also serves results after their run has ended. */
export function spendStepsInRun(count: number): void {
  if (budget.runs > 0 && (budget.steps -= count) < 0) throw new FormulaError('Formula execution limit exceeded')
}

/** For going through an array without running any of the formula, which is far quicker than a step for each item. */
export function spendWalk(items: number): void {
  spendStepsInRun(1 + Math.floor(items / ITEMS_PER_STEP))
}

export function enterCall(): void {
  if (++budget.calls > FORMULA_LIMITS.calls) throw new FormulaError('Formula call depth limit exceeded')
}

export function leaveCall(): void {
  budget.calls--
}

/** For a new array or object with so many items. */
export function spendAllocation(items: number): void {
  budget.allocated += items + 1
  if (budget.allocated > MAX_ALLOCATED) throw new FormulaError('Formula allocation limit exceeded')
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
