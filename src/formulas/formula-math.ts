import { type FormulaValue, makeHostFunction, toFormulaNumber } from './formula-values.ts'

const ofOne = (name: string, calculate: (number: number) => number) =>
  [name, makeHostFunction(([number]) => calculate(toFormulaNumber(number)))] as const

const ofTwo = (name: string, calculate: (a: number, b: number) => number) =>
  [name, makeHostFunction(([a, b]) => calculate(toFormulaNumber(a), toFormulaNumber(b)))] as const

const ofMany = (name: string, calculate: (...numbers: number[]) => number) =>
  [name, makeHostFunction((args) => calculate(...args.map((each) => toFormulaNumber(each))))] as const

/** The members of `Math`. */
export const FORMULA_MATH: ReadonlyMap<string, FormulaValue> = new Map<string, FormulaValue>([
  ['PI', Math.PI],
  ['E', Math.E],
  ['SQRT2', Math.SQRT2],
  ['LN2', Math.LN2],
  ['LN10', Math.LN10],
  ofOne('abs', Math.abs),
  ofOne('sin', Math.sin),
  ofOne('cos', Math.cos),
  ofOne('tan', Math.tan),
  ofOne('asin', Math.asin),
  ofOne('acos', Math.acos),
  ofOne('atan', Math.atan),
  ofOne('sqrt', Math.sqrt),
  ofOne('exp', Math.exp),
  ofOne('log', Math.log),
  ofOne('floor', Math.floor),
  ofOne('ceil', Math.ceil),
  ofOne('round', Math.round),
  ofOne('sign', Math.sign),
  ofOne('trunc', Math.trunc),
  ofOne('log10', Math.log10),
  ofOne('log2', Math.log2),
  ofOne('cbrt', Math.cbrt),
  ofTwo('atan2', Math.atan2),
  ofTwo('pow', Math.pow),
  ofMany('min', Math.min),
  ofMany('max', Math.max),
  ofMany('hypot', Math.hypot),
])
