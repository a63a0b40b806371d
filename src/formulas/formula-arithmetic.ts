/*
 * Works out the arithmetic operators of formulas for numbers, texts and arrays. formulaArithmetic
 * unwraps both operands and picks the case: text first, then arrays, then plain numbers. The array
 * cases go item by item and come back to combine for each single result.
 */
import { checkTextLength } from './formula-budget.ts'
import {
  type FormulaArray,
  type FormulaValue,
  isFormulaArray,
  toFormulaNumber,
  toFormulaNumbers,
  toFormulaText,
  unwrapHostValue,
} from './formula-values.ts'

export type ArithmeticOperator = '+' | '-' | '*' | '/' | '%' | '**'

/**
 * Follows JavaScript's numbers: 1 / 0 gives Infinity rather than an error, and -5 % 3 is -2.
 */
function combine(operator: ArithmeticOperator, a: number, b: number): number {
  switch (operator) {
    case '+':
      return a + b
    case '-':
      return a - b
    case '*':
      return a * b
    case '/':
      return a / b
    case '%':
      return a % b
    case '**':
      return a ** b
  }
}

/** The longer array gives the length; what the other lacks changes nothing. */
function combineArrays(operator: ArithmeticOperator, left: FormulaArray, right: FormulaArray): number[] {
  const a = toFormulaNumbers(left)
  const b = toFormulaNumbers(right)
  // Stands in for items the right array lacks: [6, 8] / [2] gives [3, 8], and [6, 8] + [1] gives
  // [7, 8].
  const neutral = operator === '*' || operator === '/' ? 1 : 0
  const result: number[] = []
  for (let i = 0; i < Math.max(a.length, b.length); i++) {
    result.push(combine(operator, a[i] ?? 0, b[i] ?? neutral))
  }
  return result
}

/** Factors scale all items; anything else is meant for the first one, as an offset along x. */
function combineWithScalar(
  operator: ArithmeticOperator,
  array: FormulaArray,
  scalar: number,
  isArrayLeft: boolean,
): number[] {
  const items = toFormulaNumbers(array)
  const isForAll = operator === '*' || (isArrayLeft && (operator === '/' || operator === '%'))
  return items.map((item, index) => {
    // [10, 20] * 2 gives [20, 40], but [10, 20] + 5 gives [15, 20]. The side of the array is kept,
    // because the order counts for minus and division.
    if (isForAll || index === 0) return isArrayLeft ? combine(operator, item, scalar) : combine(operator, scalar, item)
    // Subtracting an array still negates the items that the number doesn't reach: 100 - [10, 20]
    // gives [90, -20].
    return operator === '-' && !isArrayLeft ? -item : item
  })
}

function joinTexts(left: FormulaValue, right: FormulaValue): string {
  const a = toFormulaText(left)
  const b = toFormulaText(right)
  // Checked before joining, so a text over the limit is never built.
  checkTextLength(a.length + b.length)
  return a + b
}

export function formulaArithmetic(
  operator: ArithmeticOperator,
  left: FormulaValue,
  right: FormulaValue,
): number | string | number[] {
  if (typeof left === 'number' && typeof right === 'number') return combine(operator, left, right)
  const a = unwrapHostValue(left)
  const b = unwrapHostValue(right)
  // Has to come before the arrays, so that an array plus a text is joined as text. Other operators
  // turn texts into numbers.
  if (operator === '+' && (typeof a === 'string' || typeof b === 'string')) return joinTexts(a, b)
  if (isFormulaArray(a)) {
    return isFormulaArray(b) ? combineArrays(operator, a, b) : combineWithScalar(operator, a, toFormulaNumber(b), true)
  }
  if (isFormulaArray(b)) return combineWithScalar(operator, b, toFormulaNumber(a), false)
  return combine(operator, toFormulaNumber(a), toFormulaNumber(b))
}
