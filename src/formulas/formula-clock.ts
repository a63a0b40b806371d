import { compileFormula } from './compile-formula.ts'
import { type FormulaToken, tokenizeFormula } from './tokenize-formula.ts'

/** With them a formula compares the clock with what moves along. */
const MOVING = /^(?:inPoint|outPoint|valueAtTime|key)$/
/** The same, of layers, compositions and keyframes; and what gets shorter. */
const MOVING_MEMBER = /^(?:startTime|duration|time)$/
/** They may be asked where layers are at another time, as `valueAtTime` is for values. */
const CONVERSION = /^(?:to|from)(?:Comp|World)/
/** The arguments of `wiggle` that come before its time. */
const WIGGLE_DEFAULTS = ['1', '0', '1', '0.5']

const isOperator = (token: FormulaToken | undefined, ...operators: string[]) =>
  token?.k === 'op' && operators.includes(token.v)

/** The bracket that closes a call, and how many arguments stand before it. */
function endOfCall(tokens: readonly FormulaToken[], opening: number): { closing: number; count: number } | null {
  let depth = 0
  let commas = 0
  for (let i = opening; i < tokens.length; i++) {
    if (isOperator(tokens[i], '(', '[', '{')) depth++
    else if (isOperator(tokens[i], ')', ']', '}')) depth--
    else if (depth === 1 && isOperator(tokens[i], ',')) commas++
    if (depth === 0) return { closing: i, count: i === opening + 1 ? 0 : commas + 1 }
  }
  return null
}

/** Comments, texts and names of the formula's own, such as `const duration = 1`, don't count. */
function hasOwnClock(tokens: readonly FormulaToken[]): boolean {
  const declared = new Set(
    tokens.flatMap(({ k, v }, index) => (k === 'id' && /^(?:let|const|var)$/.test(v) ? [tokens[index + 1]?.v] : [])),
  )
  return tokens.some((token, index) => {
    const isMember = isOperator(tokens[index - 1], token.k === 'str' ? '[' : '.')
    if (isMember) return MOVING.test(String(token.v)) || MOVING_MEMBER.test(String(token.v))
    if (token.k !== 'id') return false
    return declared.has(token.v) ? token.v === 'time' : MOVING.test(token.v)
  })
}

/**
 * The formula for a composition whose clock shows so many seconds less. One that goes by the start of its layer, or by
 * its values at other times, moves along as it is.
 */
export function shiftFormulaClock(source: string, seconds: number): string {
  if (!compileFormula(source).ok) return source
  const tokens = tokenizeFormula(source)
  if (hasOwnClock(tokens)) return source
  const isTimed = (token: FormulaToken, index: number) =>
    token.k === 'id' && CONVERSION.test(token.v) && (endOfCall(tokens, index + 1)?.count ?? 0) > 1
  if (tokens.some(isTimed)) return source
  const timeAfter = (before: number) => {
    const total = Number((before + seconds).toFixed(6))
    return total === 0 ? 'time' : `time ${total < 0 ? '-' : '+'} ${Math.abs(total)}`
  }
  let text = ''
  let end = 0
  const replace = (from: number, to: number, by: string) => {
    text += source.slice(end, from) + by
    end = to
  }
  const wiggleEnds = new Map<FormulaToken, number>()
  for (const [index, token] of tokens.entries()) {
    const call = token.v === 'wiggle' && isOperator(tokens[index + 1], '(') ? endOfCall(tokens, index + 1) : null
    if (call && call.count <= WIGGLE_DEFAULTS.length) wiggleEnds.set(tokens[call.closing]!, call.count)
    const wiggleArguments = wiggleEnds.get(token)
    if (wiggleArguments !== undefined) {
      const more = [...WIGGLE_DEFAULTS.slice(wiggleArguments), timeAfter(0)].join(', ')
      replace(token.pos, token.pos, wiggleArguments === 0 ? more : `, ${more}`)
    }
    if (token.k !== 'id' || token.v !== 'time') continue
    const [before, sign, amount, after] = [tokens[index - 1], tokens[index + 1], tokens[index + 2], tokens[index + 3]]
    const isFirst = isOperator(before, '(', ',')
    if (isFirst && isOperator(sign, ')', ',')) replace(token.pos, sign!.pos, timeAfter(0))
    else if (isFirst && isOperator(sign, '+', '-') && amount?.k === 'num' && isOperator(after, ')', ',')) {
      replace(token.pos, after!.pos, timeAfter(sign!.v === '-' ? -amount.v : amount.v))
    } else replace(token.pos, token.pos + 'time'.length, `(${timeAfter(0)})`)
  }
  const shifted = text + source.slice(end)
  return compileFormula(shifted).ok ? shifted : source
}
