import {
  type FormulaFunction,
  type FormulaValue,
  isFormulaArray,
  makeHostFunction,
  toFormulaNumber,
  toFormulaNumbers,
  unwrapHostValue,
} from './formula-values.ts'
import { FormulaError } from './formula-vocabulary.ts'

/** What a side without an item there counts as: a flat vector has no depth, anything else goes on as it ends. */
function itemAt(numbers: readonly number[], index: number): number {
  return numbers[index] ?? (numbers.length === 2 ? 0 : (numbers.at(-1) ?? 0))
}

function blend(from: FormulaValue, to: FormulaValue, fraction: number): FormulaValue {
  const a = unwrapHostValue(from)
  const b = unwrapHostValue(to)
  if (!isFormulaArray(a) && !isFormulaArray(b)) {
    const start = toFormulaNumber(a)
    return start + (toFormulaNumber(b) - start) * fraction
  }
  const starts = toFormulaNumbers(a)
  const ends = toFormulaNumbers(b)
  const longer = starts.length > ends.length ? starts : ends
  return longer.map((_, index) => {
    const start = itemAt(starts, index)
    return start + (itemAt(ends, index) - start) * fraction
  })
}

function progress(t: number, start: number, end: number): number {
  if (start === end) return t >= end ? 1 : 0
  return Math.max(0, Math.min(1, (t - start) / (end - start)))
}

function makeInterpolator(ease: (progress: number) => number): FormulaFunction {
  return makeHostFunction((args) => {
    if (args.length !== 3 && args.length !== 5) {
      throw new FormulaError('Use (t, tMin, tMax, value1, value2) or (t, value1, value2)')
    }
    const [t, tMin, tMax, from, to] = args.length === 5 ? args : [args[0], 0, 1, args[1], args[2]]
    const time = toFormulaNumber(t)
    const start = toFormulaNumber(tMin)
    const end = toFormulaNumber(tMax)
    return start > end
      ? blend(to, from, ease(progress(time, end, start)))
      : blend(from, to, ease(progress(time, start, end)))
  })
}

export const linear = makeInterpolator((p) => p)
export const ease = makeInterpolator((p) => p * p * (3 - 2 * p))
export const easeIn = makeInterpolator((p) => p * p)
export const easeOut = makeInterpolator((p) => 1 - (1 - p) * (1 - p))
