import { type ArithmeticOperator, formulaArithmetic } from './formula-arithmetic.ts'
import { hslToRgb, rgbToHsl, toRgbaComponent } from './formula-colors.ts'
import { ease, easeIn, easeOut, linear } from './formula-interpolation.ts'
import { FORMULA_MATH } from './formula-math.ts'
import {
  type FormulaRecord,
  type FormulaValue,
  type HostObject,
  isFormulaArray,
  isFormulaRecord,
  isFormulaTruthy,
  makeHostFunction,
  makeHostObject,
  toFormulaNumber,
  toFormulaText,
  unwrapHostValue,
} from './formula-values.ts'
import { clamp, crossProduct, dotProduct, lookAt, normalize, vectorLength } from './formula-vectors.ts'
import { FormulaError } from './formula-vocabulary.ts'

/** An object whose members are all there is to it. */
function group(name: string, members: ReadonlyMap<string, FormulaValue>): HostObject {
  return makeHostObject((member) => {
    if (!members.has(member)) throw new FormulaError(`${name}.${member} is not available`)
    return members.get(member)
  })
}

const RADIANS = Math.PI / 180

const arithmetic = (operator: ArithmeticOperator) => makeHostFunction(([a, b]) => formulaArithmetic(operator, a, b))
const channel = (index: number) => makeHostFunction(([color]) => toRgbaComponent(color, index))

/** A function of the entries of a formula's own object. */
const ofRecord = (read: (record: FormulaRecord) => FormulaValue) =>
  makeHostFunction(([value]) => {
    if (!isFormulaRecord(value)) throw new FormulaError('Use a local object')
    return read(value)
  })

/** Reads the number that a text begins with; of an array, its first item's. */
function parseFloatOf(value: FormulaValue): number {
  let plain = unwrapHostValue(value)
  while (isFormulaArray(plain)) plain = unwrapHostValue(plain[0])
  return typeof plain === 'number' || typeof plain === 'string' ? Number.parseFloat(String(plain)) : Number.NaN
}

function parseIntOf(value: FormulaValue, radix: FormulaValue): number {
  return Number.parseInt(toFormulaText(value), radix === undefined ? 10 : toFormulaNumber(radix) | 0)
}

function toNumber(value: FormulaValue): number {
  const plain = unwrapHostValue(value)
  return plain === null || plain === '' ? 0 : toFormulaNumber(plain)
}

/** What formulas can use wherever they run. */
export const FORMULA_BUILTINS: ReadonlyMap<string, FormulaValue> = new Map<string, FormulaValue>([
  ['Math', group('Math', FORMULA_MATH)],
  ['linear', linear],
  ['ease', ease],
  ['easeIn', easeIn],
  ['easeOut', easeOut],
  ['clamp', makeHostFunction(([value, limit1, limit2]) => clamp(value, limit1, limit2))],
  ['add', arithmetic('+')],
  ['sub', arithmetic('-')],
  ['mul', arithmetic('*')],
  ['div', arithmetic('/')],
  ['length', makeHostFunction(([a, b]) => vectorLength(a, b))],
  ['normalize', makeHostFunction(([vector]) => normalize(vector))],
  ['dot', makeHostFunction(([a, b]) => dotProduct(a, b))],
  ['cross', makeHostFunction(([a, b]) => crossProduct(a, b))],
  ['lookAt', makeHostFunction(([from, to]) => lookAt(from, to))],
  ['degreesToRadians', makeHostFunction(([degrees]) => toFormulaNumber(degrees) * RADIANS)],
  ['radiansToDegrees', makeHostFunction(([radians]) => toFormulaNumber(radians) / RADIANS)],
  ['parseFloat', makeHostFunction(([value]) => parseFloatOf(value))],
  ['parseInt', makeHostFunction(([value, radix]) => parseIntOf(value, radix))],
  ['Number', makeHostFunction(([value]) => toNumber(value))],
  ['String', makeHostFunction(([value]) => toFormulaText(value))],
  ['Boolean', makeHostFunction(([value]) => isFormulaTruthy(value))],
  ['isFinite', makeHostFunction(([value]) => Number.isFinite(toFormulaNumber(value)))],
  ['isNaN', makeHostFunction(([value]) => Number.isNaN(toFormulaNumber(value)))],
  [
    'Array',
    group('Array', new Map([['isArray', makeHostFunction(([value]) => isFormulaArray(unwrapHostValue(value)))]])),
  ],
  [
    'Object',
    group(
      'Object',
      new Map([
        ['keys', ofRecord(({ entries }) => [...entries.keys()])],
        ['values', ofRecord(({ entries }) => [...entries.values()])],
        ['entries', ofRecord(({ entries }) => [...entries])],
      ]),
    ),
  ],
  [
    'rgba',
    makeHostFunction(([r, g, b, a = 1]) => [
      toFormulaNumber(r),
      toFormulaNumber(g),
      toFormulaNumber(b),
      toFormulaNumber(a),
    ]),
  ],
  ['red', channel(0)],
  ['green', channel(1)],
  ['blue', channel(2)],
  ['alpha', channel(3)],
  ['rgbToHsl', makeHostFunction(([color]) => rgbToHsl(color))],
  ['hslToRgb', makeHostFunction(([color]) => hslToRgb(color))],
])
