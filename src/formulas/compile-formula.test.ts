import { describe, expect, it } from 'vitest'
import { compileFormula } from './compile-formula.ts'

const errorOf = (source: string) => {
  const result = compileFormula(source)
  return result.ok ? null : result.error
}

describe('compileFormula', () => {
  it.each([
    ['a?.b', 'Line 1: Unexpected "."'],
    ['a & b', 'Line 1: Unexpected character "&"'],
    ['{a: 1}', 'Line 1: Unexpected ":"'],
    ['a.default', 'Line 1: Expected a variable name'],
    ['a.constructor', '"constructor" is not available in formulas'],
    ['({"__proto__": 1})', '"__proto__" is not available in formulas'],
    ['new Foo()', 'Line 1: "new" is not available in formulas'],
    ['x = 1\r\n\r\ny +', 'Line 3: Unexpected end of formula'],
    ['function f(a, a) {}', 'Line 1: Duplicate function parameter'],
    ['x => { break }', 'Line 1: Break and continue need a loop'],
    ['while (1) { function f() { break } }', 'Line 1: Break and continue need a loop'],
    ['for (let k in o) k', 'Line 1: Expected ";"'],
    ['for (const k in o) k', 'Line 1: A constant needs a value'],
    ['for (k of o) k', 'Line 1: Use for (const item of array)'],
    ['1 + 2 = 3', 'Line 1: Invalid assignment target'],
    ['[1,,2]', 'Line 1: Unexpected ","'],
    ['{ 1', 'Line 1: Expected "}"'],
    ['({"a"})', 'Line 1: Expected ":"'],
    ['do x', 'Line 1: Expected "while"'],
    ['\n1.2.3', 'Line 2: Invalid number'],
    ['1e+', 'Line 1: Invalid number'],
    ['a + "b', 'Line 1: Unterminated string'],
  ])('says what is wrong with %j', (source, error) => {
    expect(errorOf(source)).toBe(error)
  })

  it.each([
    ...['', '/* open', '// note', '({a: 1, "b": 2, 3: 4, new: 5, c})', 'do x++ while (x < 3)', 'do x++; while (x < 3)'],
    ...['f(a,)', '[1,2,]', '5++', '1 2x', 'if (a) b; else c', 'for (;;) { break }', '(a, b,) => a', '({}).a'],
  ])('accepts %j', (source) => {
    expect(errorOf(source)).toBeNull()
  })

  it('bounds text, tokens and nesting exactly', () => {
    expect(errorOf(' '.repeat(20000))).toBeNull()
    expect(errorOf(' '.repeat(20001))).toBe('Formula source size limit exceeded')
    const tokens = ';'.repeat(2048)
    expect(errorOf(tokens)).toBeNull()
    expect(errorOf(`${tokens} `)).toBe('Formula token limit exceeded')
    const nested = (count: number) => [
      errorOf(`${'('.repeat(count / 3)}x${')'.repeat(count / 3)}`),
      errorOf(`${'{'.repeat(count)}x${'}'.repeat(count)}`),
      errorOf(`${'!'.repeat(count)}x`),
    ]
    expect(nested(60)).toEqual([null, null, null])
    expect(new Set([...nested(63), ...nested(61).slice(1)])).toEqual(new Set(['Formula nesting limit exceeded']))
  })

  it('compiles a text once, and forgets the oldest of many', () => {
    const first = compileFormula('value * 7')
    expect(compileFormula('value * 7')).toBe(first)
    for (let i = 0; i < 256; i++) compileFormula(`value * 7 + ${i}`)
    expect(compileFormula('value * 7')).not.toBe(first)
  })
})
