/*
 * Checks the formula language by compiling and running short sources against a fixed set of
 * globals. Most cases are rows of a source and its expected result or error message, passed
 * through one of two helpers: one lets errors escape, the other turns them into their message. The
 * groups cover the syntax and its failures, arithmetic on arrays, the execution limits, and the
 * built-in functions and methods.
 */
import { describe, expect, it } from 'vitest'
import { FORMULA_BUILTINS } from './built-ins.ts'
import { compileFormula } from './compile-formula.ts'
import { UNDEFINED_GLOBAL } from './expression-evaluator.ts'
import type { FormulaValue } from './formula-values.ts'
import { runFormulaBody } from './run-formula-body.ts'

/**
 * The added names come last, so they would win over built-ins of the same name. The value array is
 * shared by all runs, which works because formulas can't write to it.
 */
const globals = new Map<string, FormulaValue>([...FORMULA_BUILTINS, ['time', 2], ['value', [1, 2]]])

function run(source: string): FormulaValue {
  const compiled = compileFormula(source)
  // Thrown so that a compile error reaches outcome in the same way as a runtime error; the check
  // also narrows the type, so that body can be read below.
  if (!compiled.ok) throw new Error(compiled.error)
  return runFormulaBody(compiled.body, {
    // An unknown name needs its own marker, since undefined could be a real value. As a Map has no
    // inherited keys, "toString" counts as unknown too.
    globals: (name) => (globals.has(name) ? globals.get(name) : UNDEFINED_GLOBAL),
  })
}

/** What went wrong, or the result. */
function outcome(source: string): unknown {
  try {
    return run(source)
  } catch (error) {
    // The message is returned like a result, so one table can mix rows that succeed with rows that
    // fail.
    return (error as Error).message
  }
}

/**
 * Returns its rows unchanged; the parameter type makes each one a pair, where bare literals of
 * mixed results would be inferred as loose arrays.
 */
const table = (...rows: [source: string, result: unknown][]) => rows

describe('a formula', () => {
  // Some rows differ from JavaScript. A repeated var resets the variable to undefined, the
  // closures of a for loop share one i and so see 3, and arrays are equal by content. -2 ** 2 is
  // allowed and gives 4; adding 2 ** (3 ** 0), which is 2, makes 6. [3, 9] < 5 compares the first
  // component.
  it.each(
    table(
      ['if (true) { 1 } else { 2 }', 1],
      ['return', undefined],
      ['x = 5', 5],
      ['let time = 1; time', 1],
      ['var a = 1; var a; a', undefined],
      ['let o = {}; o.x = 1; o.x', 1],
      ['let o = {}; o.length', undefined],
      ['let p = value.slice(); p[0] = 5; p.y += 1; p', [5, 3]],
      ['let p = []; p[2] = 1; p', [undefined, undefined, 1]],
      ['let n = 0; for (const c of "a😀") n++; n', 2],
      ['let n = 0; for (let i = 0; i < 5; i++) { if (i == 1) continue; if (i == 3) break; n += i } n', 2],
      ['let n = 0; do n++; while (n < 3) n', 3],
      ['function f(a) { let a = 2; return () => { for (;;) return a } } f(1)()', 2],
      ['let fs = []; for (let i = 0; i < 3; i++) fs.push(() => i); fs[0]()', 3],
      ['const o = {a: null}; o.a ??= 4; o.a ||= 5; o.a', 4],
      ['let i = 1; [i++, ++i, i--, i]', [1, 3, 3, 2]],
      ['typeof nothingHere + typeof value + typeof f + typeof linear', 'undefinedobjectundefinedfunction'],
      ['-2 ** 2 + 2 ** 3 ** 0', 6],
      ['[3, 9] < 5 && 0 ?? 1 || 7', 7],
      ['[1, 2, 3][5]', undefined],
      ['"abc"[1] + value["x"] + ({3: 4})["3"]', 'b14'],
      ['1 == "1" || null == undefined || 0/0 == 0/0', false],
      ['[1, [2]] == [1, [2]] && {} != {}', true],
    ),
  )('%s comes to %j', (source, result) => {
    // Arrays need a comparison by content. It treats a hole like undefined, so the row with p[2] =
    // 1 doesn't tell which of them fills the gap.
    expect(run(source)).toEqual(result)
  })

  // The result of a calculation is as read-only as the host value itself, as (value * 2).x = 1
  // shows. Ordering works on numbers, so comparing "abc" with "abd" fails.
  it.each(
    table(
      ['let x = 1', 'The formula has no result, end it with an expression'],
      ['if (false) 1', 'The formula has no result, end it with an expression'],
      ['time = 1', 'Host globals are read-only'],
      ['value[0] = 1', 'Host properties are read-only'],
      ['(value * 2).x = 1', 'Host properties are read-only'],
      ['const a = 1; a = 2', 'Cannot assign to constant "a"'],
      ['let a = 1; let a = 2', '"a" is already declared'],
      ['nothingHere', '"nothingHere" is not defined'],
      ['toString', '"toString" is not defined'],
      ['value["constructor"]', '"constructor" is not available in formulas'],
      ['let o = {}; o["__proto__"] = 1', '"__proto__" is not available in formulas'],
      ['value.foo()', '"foo" is not a property of this value'],
      ['time()', '"time" is not a function'],
      ['[1][0]()', 'This is not a function'],
      ['null.x', 'Cannot read "x" of null'],
      ['value.z', 'This value has no z component'],
      ['({a: 1})[0]', 'Only arrays can be indexed'],
      ['let a = []; a[0.5] = 1', 'Invalid local array index'],
      ['"abc" < "abd"', 'Expected a number for value'],
      ['for (const a of 5) a', 'For-of needs an array or string'],
      ['5++', 'Invalid assignment target'],
      ['"" + {}', 'Only plain values can be converted to text'],
      ['Math + 1', 'This object has no value'],
    ),
  )('%s fails: %s', (source, error) => {
    expect(outcome(source)).toBe(error)
  })

  // For + and -, missing components count as 0, also next to a number: 5 - [1, 2] is [4, -2]. A
  // number multiplies every component, and on the right of / or % it applies to each. On the left
  // of / or ** it meets the first component and the rest stay: 10 / [2, 4] is [5, 4]. A one-item
  // array isn't spread: [1, 2] * [3] is [3, 2].
  it.each(
    table(
      ['[1, 2] + 5', [6, 2]],
      ['[1, 2] - 5', [-4, 2]],
      ['5 - [1, 2]', [4, -2]],
      ['2 * [1, 2, 3]', [2, 4, 6]],
      ['[1, 2] / 2', [0.5, 1]],
      ['10 / [2, 4]', [5, 4]],
      ['2 ** [2, 3]', [4, 3]],
      ['[5, 7] % 2', [1, 1]],
      ['[1, 2] + [10]', [11, 2]],
      ['[1, 2] * [3]', [3, 2]],
      ['[1] - [1, 2]', [0, -2]],
      ['"a" + [1, [2, null], 1e21, 1e-7]', 'a1,2,null,1e+21,1e-7'],
      ['"3" * " 0x10 "', 48],
      ['true + 1', 2],
    ),
  )('%s is %j', (source, result) => {
    expect(run(source)).toEqual(result)
  })
})

/** Filled from the outside in, so that no single check meets its million arrays. */
const NESTED = 'let t = [], a = t; for (let i = 0; i < 6; i++) { let n = []; a.push(n,n,n,n,n,n,n,n,n,n); a = n }'

describe('the limits of a formula', () => {
  // NESTED creates few arrays, but ten references on each of six levels lead to a million paths,
  // so a comparison must be charged while it walks. f(31) makes 32 nested calls, the most allowed.
  // Splitting 3,000 characters stops quietly at 2,048 items, whereas concat fails on one item
  // more.
  it.each(
    table(
      ['for (;;) {}', 'Formula execution limit exceeded'],
      [`${NESTED} t == t`, 'Formula execution limit exceeded'],
      [`${NESTED} t.includes(t[0])`, 'Formula execution limit exceeded'],
      [
        'const a = "a".repeat(2000).split(""); for (let i = 0; i < 200; i++) a.indexOf(1)',
        'Formula execution limit exceeded',
      ],
      ['function f(n) { return n ? f(n - 1) : 0 } f(31)', 0],
      ['function f(n) { return n ? f(n - 1) : 0 } f(32)', 'Formula call depth limit exceeded'],
      [
        'function f(n) { if (n) { for (;;) { if (true) { let r = 0; r = f(n - 1) + 1; return r } } } return 0 } f(31)',
        31,
      ],
      ['function f() { return [[[[f()]]]] } f()', 'Formula expression depth limit exceeded'],
      ['let a = []; a[0] = a', 'Formula value nesting limit exceeded'],
      ['"a".repeat(3000).split("").length', 2048],
      ['"a".repeat(2048).split("").concat([1])', 'Formula array size limit exceeded'],
      ['let s = "ab"; for (;;) s += s', 'Formula string size limit exceeded'],
      ['"a".repeat(9000).replace("a", "$\'$\'")', 'Formula string size limit exceeded'],
      ['const s = "a".repeat(900); for (let i = 0; i < 99; i++) s.split("")', 'Formula execution limit exceeded'],
      ['const a = "a".repeat(2000).split(""); a.slice(); a.slice(); a.slice(); 1', 'Formula execution limit exceeded'],
    ),
  )('%s ends with %j', (source, result) => {
    expect(outcome(source)).toBe(result)
    // A run that hit a limit must leave nothing behind: the next one starts with fresh counters.
    expect(run('time')).toBe(2)
  })

  // Pins the budget at exactly 10,000, so a change in what is counted shows up here even if no
  // other limit test notices.
  it('counts every statement, expression, round and checked value once', () => {
    // 3 before the loop, 6 for each round, 3 for the last test, 4 for what follows.
    const count = (rounds: number) => `let i = 0; while (i < ${rounds}) i++;`
    // 3 + 6 * 1665 + 3 + 4 = 10,000: the last unit may still be spent.
    expect(outcome(`${count(1665)} !0`)).toBe(true)
    // The second "!" is one more expression, which makes 10,001.
    expect(outcome(`${count(1665)} !!0`)).toBe('Formula execution limit exceeded')
  })
})

describe('built-ins and methods', () => {
  // linear(2, 10, 0, 0, 100) runs over a reversed interval: (2 - 10) / (0 - 10) = 0.8, hence 80.
  // ease(0.25, 0, 1) is 3 * 0.0625 - 2 * 0.015625 = 0.15625. Without a compare function, sort goes
  // by text, so 10 comes before 9, and undefined goes last.
  it.each(
    table(
      ['Math.random()', 'Math.random is not available'],
      ['[Math.PI, Math.min(), Math.round(-2.5), Math.hypot(3, 4)]', [Math.PI, Infinity, -2, 5]],
      ['linear(0.5, 0, 1, [0, 0], [10, 20])', [5, 10]],
      ['linear(0.5, 10, 20)', 15],
      ['linear(2, 10, 0, 0, 100)', 80],
      ['linear(1, 2, 3, 4)', 'Use (t, tMin, tMax, value1, value2) or (t, value1, value2)'],
      ['linear(0.5, [0, 0, 0], [10, 10])', [5, 5, 0]],
      ['linear(0.5, 0, [10, 20, 30])', [5, 10, 15]],
      ['[ease(0.25, 0, 1), easeIn(0.5, 0, 1), easeOut(0.5, 0, 1), ease(2, 0, 1, 0, 10)]', [0.15625, 0.25, 0.75, 10]],
      ['clamp(15, 10, 0)', 10],
      ['clamp([5, 50], [0, 0], [10, 20])', [5, 20]],
      ['[length([3, 4]), length([1, 1], [4, 5]), dot([1, 2], [3, 4, 5])]', [5, 5, 11]],
      ['normalize([0, 5]) + normalize([0, 0])', [0, 1]],
      ['cross([1, 0, 0], [0, 1])', [0, 0, 1]],
      ['lookAt([0, 0, 0], [0, 0, 5])', [0, 0, 0]],
      ['lookAt([0, 0, 0], [5, 0, 0])', [0, 90, 0]],
      ['lookAt([1, 1, 1], [1, 1, 1])', [0, 0, 0]],
      ['rgbToHsl([1, 0, 0])', [0, 1, 0.5, 1]],
      ['hslToRgb([0.5, 1, 0.5, 0.25])', [0, 1, 1, 0.25]],
      ['red([1, 0])', 'Expected an RGB or RGBA color'],
      ['[Number(""), parseInt("0x1F"), parseInt("0x1F", 16), parseFloat("3.5px")]', [0, 0, 31, 3.5]],
      ['Number(" ")', 'Expected a number for value'],
      ['(1.25).toFixed(1) + " " + (1.005).toFixed(2)', '1.3 1.00'],
      ['(2).toFixed(21)', 'Use 0–20 decimal places'],
      [
        'Object.entries({b: 1, a: 2})',
        [
          ['b', 1],
          ['a', 2],
        ],
      ],
      ['Object.keys([1])', 'Use a local object'],
      ['Object.assign', 'Object.assign is not available'],
      ['[10, 9, undefined, 1].sort()', [1, 10, 9, undefined]],
      ['[10, 9, 1].sort((a, b) => a - b)', [1, 9, 10]],
      ['value.sort()', 'Host values are read-only; use slice() to make a local copy'],
      ['value.slice().reverse()', [2, 1]],
      ['"a-b-c".split("-")', ['a', 'b', 'c']],
      ['"abc".split()', ['abc']],
      ['"aaa".replace("a", "$&$&$$")', 'aa$aa'],
      ['[].reduce((a, b) => a + b)', 'Reduce needs an initial value on an empty array'],
      ['[1, 2, 3].reduce((a, b) => a + b)', 6],
      ['[1, 2, 3].filter(n => n > 1).map((n, i) => n * i).concat([4], 5).join("/")', '0/3/4/5'],
      ['[[1, 2].some(n => n > 1), [1, 2].every(n => n > 1), [1, 2].findIndex(n => n > 5)]', [true, false, -1]],
      ['[1, 2].find(n => n > 1) + value.at(-1) + "abc".slice(-2) + "abc".substring(2, 0)', '4bcab'],
      ['[1].map(5)', 'This is not a function'],
    ),
  )('%s gives %j', (source, result) => {
    expect(outcome(source)).toEqual(result)
  })
})
