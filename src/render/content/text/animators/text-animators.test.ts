import { describe, expect, it } from 'vitest'
import type { EvaluatedParams } from '../../../../document/records/evaluated-types.ts'
import type { TextLayoutInput } from '../text-types.ts'
import { applyTextAnimators } from './apply-text-animators.ts'

const red = { r: 1, g: 0, b: 0, a: 1 }
const blue = { r: 0, g: 0, b: 1, a: 1 }

function text(content: string, members: Partial<TextLayoutInput> = {}): TextLayoutInput {
  return {
    content,
    fontFamily: 'Inter',
    fontSize: 100,
    fontWeight: 400,
    italic: false,
    fill: red,
    strokeOverFill: false,
    letterSpacing: 0,
    lineHeight: 1.2,
    align: 'left',
    verticalAlign: 'top',
    boxSize: null,
    selection: null,
    selectionOnly: false,
    styleRuns: null,
    ...members,
  }
}

/** The text after effects of the given kinds, in order. */
function animate(input: TextLayoutInput, effects: [kind: string, params: EvaluatedParams][], time = 0) {
  const evaluated = effects.map(([kind, params]) => ({ effectId: `text-${kind}`, instanceId: kind, params }))
  applyTextAnimators(input, evaluated, time, 30)
  return input
}

describe('the typewriter', () => {
  const type = (params: EvaluatedParams, time = 0, content = '0123456789') =>
    animate(text(content), [['typewriter', params]], time)

  it('shows the beginning of the text, and a cursor that blinks until the end', () => {
    const shown = [0, 0.24, 0.25, 0.49, 0.5].map((time) => type({ completion: 50 }, time).cursorIndex)
    expect(shown).toEqual([5, 5, undefined, undefined, 5])
    const isOn = [245, 246].map(
      (frame) => type({ completion: 50, blinkRate: 7.5 }, frame / 30).cursorIndex !== undefined,
    )
    expect(isOn).toEqual([true, false])
    expect(type({ completion: 50 }).content).toBe('01234')
    expect(type({ completion: 100 })).toMatchObject({ cursorWidth: 0.08, cursorSize: 0.6, cursorGap: 0 })
    expect(type({ completion: 100, cursor: 2 }).cursorIndex).toBeUndefined()
    expect(type({ completion: -5 }).content).toBe('')
    expect(type({ completion: 50, cursor: 0 }).cursorWidth).toBeUndefined()
  })

  it('types an emoji at once', () => {
    const states = [20, 40, 60, 80, 100].map((completion) => type({ completion }, 0, 'a👍🏽').content)
    expect(states).toEqual(['a', 'a', 'a', 'a', 'a👍🏽'])
  })
})

describe('decoding', () => {
  const decode = (params: EvaluatedParams, content = 'ab cd', time = 0) =>
    animate(text(content), [['decode', { charset: 2, ...params }]], time).content

  it('reveals the text behind a scrambled band', () => {
    expect([decode({ completion: 100 }), decode({ completion: 0 })]).toEqual(['ab cd', ''])
    expect(decode({ completion: 50, offset: 3 })).toMatch(/^ab [01]$/)
    expect(decode({ completion: 50, offset: 5 })).toMatch(/^[ab][01] [01]{2}$/)
  })

  it('scrambles anew with time, at the given rate', () => {
    const long = 'x'.repeat(60)
    const at = (time: number, rate: number) => decode({ completion: 50, offset: 60, rate }, long, time)
    expect([at(0, 0) === at(9, 0), at(0, 2) === at(0.4, 2), at(0, 2) === at(0.6, 2)]).toEqual([true, true, false])
    expect(at(29 / 25, 25)).not.toBe(at(28 / 25, 25))
    // While the rate is animated, the changes until then are counted.
    expect(decode({ completion: 50, offset: 60, rate: 9, changes: 5.5 }, long, 20)).toBe(at(5.5, 1))
  })

  it('moves styles along when an emoji becomes one character', () => {
    const input = text('👍🏽bc', { styleRuns: [{ start: 4, end: 5, bold: true }] })
    animate(input, [['decode', { completion: 100, offset: 3 }]])
    expect(input).toMatchObject({ content: '👍🏽bc', styleRuns: [{ start: 4, end: 5 }] })
    animate(input, [['decode', { completion: 60, offset: 6, charset: 2 }]])
    expect(input.content).toMatch(/^[01]{3}$/)
    expect(input.styleRuns).toEqual([{ start: 1, end: 2, bold: true }])
  })

  it('knows the text that it leads to, in whose lines it stands', () => {
    const input = text('👍🏽bc', { styleRuns: [{ start: 5, end: 6, bold: true }] })
    animate(input, [['decode', { completion: 50, offset: 3, charset: 2 }]])
    expect(input.wholeContent).toBe(`${input.content}c`)
    expect(input.styleRuns).toEqual([{ start: 2, end: 3, bold: true }])
    expect(animate(text('ab cd'), [['decode', { completion: 50 }]]).wholeContent).toBe('ab cd')
  })
})

describe('a transition', () => {
  const start = { position: { x: 10, y: 0 }, scale: { x: 300, y: 1 }, rotation: 90, opacity: 20, blur: 4 }

  it('begins with every letter in the starting state and ends with none', () => {
    const before = animate(text('a b'), [['transform-letter', { ...start, completion: 0 }]])
    const moved = { tx: 10, ty: 0, sx: 3, sy: 3, rot: 90, blur: 4 }
    expect(before.charTransforms).toEqual([moved, null, moved])
    expect(before.charAlphas).toEqual([0.2, 1, 0.2])
    expect(before.charXformBleed).toEqual({ x: 10 + 240 + 80 + 12, y: 240 + 80 + 12 })
    expect(animate(text('a b'), [['transform-letter', { ...start, softness: 0 }]]).charTransforms).toBeUndefined()
  })

  it('reaches one unit after the other', () => {
    const params = { ...start, completion: 50, softness: 50, colorize: 1, color: blue }
    const { charTransforms, charAlphas } = animate(text('ab cd ef'), [['transform-word', params]])
    expect(charAlphas!.map((alpha) => Number(alpha.toFixed(6)))).toEqual([1, 1, 1, 0.6, 0.6, 1, 0.2, 0.2])
    expect(charTransforms![0]).toBeNull()
    expect(charTransforms![3]).toMatchObject({ tx: 5, sx: 2, rot: 45, fill: blue, fillMix: 0.5, unit: 1 })
    expect(charTransforms![4]).toBe(charTransforms![3])
  })

  it.each([
    [0, 0],
    [20, 2],
    [40, 3],
    [50, 3],
    [80, 5],
  ])('without softness shows whole words at a completion of %d', (completion, shown) => {
    const { charAlphas } = animate(text('a b c d e f'), [['transform-word', { completion, softness: 0 }]])
    const words = charAlphas!.filter((_alpha, index) => index % 2 === 0)
    expect(words).toEqual(words.map((_alpha, index) => (index < shown ? 1 : 0)))
  })

  it.each([
    ['word', 'きみ\u3000の', [1, 1, 1, 0]],
    ['letter', 'きみ\u3000の', [1, 0.5, 1, 0]],
    ['word', 'Où\u00a0? a', [1, 1, 1, 1, 1, 0]],
    ['letter', '1 1⁄12 l', [1, 1, 0.5, 0.5, 0.5, 0.5, 1, 0]],
  ])('has no %s for a blank, and one for a fraction: %s', (kind, content, expected) => {
    const { charAlphas } = animate(text(content), [[`transform-${kind}`, { completion: 50, softness: 100 }]])
    expect(charAlphas).toEqual(expected)
  })
})

describe('a variation', () => {
  const vary = (content: string, params: EvaluatedParams, kind = 'random-letter') =>
    animate(text(content), [[kind, params]])

  it('is the same for all in uniform mode, and a wave in another', () => {
    expect(vary('ab', { mode: 2, opacity: 40, bidirectional: 1 }).charAlphas).toEqual([0.6, 0.6])
    const wave = { mode: 1, waveWidth: 4, position: { x: 8, y: 0 } }
    const offsets = (params: EvaluatedParams) =>
      vary('abcd', { ...wave, ...params }).charTransforms!.map((moved) => Math.round(moved?.tx ?? 0))
    expect(offsets({})).toEqual([4, 8, 4, 0])
    expect(offsets({ bidirectional: 1 })).toEqual([0, 8, 0, -8])
    expect(offsets({ evolution: 90 })).toEqual([0, 4, 8, 4])
  })

  it('sends a pulse from before the first letter to behind the last', () => {
    const heights = (progress: number) =>
      vary('abcde', { mode: 3, waveWidth: 4, progress, position: { x: 0, y: 10 } }).charTransforms?.map(
        (moved) => moved?.ty ?? 0,
      )
    expect([heights(0), heights(100)]).toEqual([undefined, undefined])
    expect(heights(50)!.map(Math.round)).toEqual([0, 0, 10, 0, 0])
  })

  it('hands a flat pulse from one letter to the next, with no moment between them', () => {
    const steps = Array.from({ length: 9 }, (_, step) => 25 + (step * 50) / 8)
    const lit = steps.map((progress) => {
      const params = { mode: 3, waveWidth: 2, pulseSmoothness: 0, progress, position: { x: 0, y: 10 } }
      return vary('abcde', params).charTransforms?.flatMap((moved, index) => (moved?.ty === 10 ? [index] : []))
    })
    expect(lit).toEqual([[1], [1], [1], [2], [2], [2], [3], [3], [4]])
  })

  it('is by chance within its limits, and the same each time', () => {
    const long = 'x'.repeat(200)
    const angles = (params: EvaluatedParams) =>
      vary(long, { rotation: 30, ...params }).charTransforms!.map((moved) => moved?.rot ?? 0)
    expect(angles({ seed: 3 })).toEqual(angles({ seed: 3 }))
    expect(angles({ seed: 3 })).not.toEqual(angles({ seed: 4 }))
    for (const [bidirectional, least] of [
      [0, 0],
      [1, -30],
    ] as const) {
      const sorted = angles({ bidirectional }).toSorted((a, b) => a - b)
      expect(sorted[0]).toBeGreaterThanOrEqual(least)
      expect(sorted.at(-1)).toBeLessThanOrEqual(30)
      expect(sorted[100]).toBeCloseTo((least + 30) / 2, -1)
    }
  })

  it('moves what is read as one character as one', () => {
    const { charTransforms } = vary('a👩‍👩‍👧', { mode: 2, position: { x: 1, y: 0 }, axis_inter_wght: 900 })
    expect(new Set(charTransforms).size).toBe(2)
    expect(charTransforms![1]).toMatchObject({ tx: 1, unit: 1, axisDelta: { wght: 800 } })
  })
})

it('adds up what several effects do', () => {
  const first = { mode: 2, position: { x: 1, y: 0 }, rotation: 10, scale: { x: 100, y: 0 }, opacity: 50, colorize: 1 }
  const input = animate(text('ab'), [
    ['random-word', { ...first, color: red }],
    ['random-letter', { ...first, color: blue }],
    ['tracking', { amount: 50 }],
    ['tracking', { amount: 50 }],
    ['unknown', {}],
  ])
  expect(input.charTransforms![0]).toMatchObject({
    tx: 2,
    ty: 0,
    sx: 4,
    sy: 4,
    rot: 20,
    blur: 0,
    fill: blue,
    fillMix: 1,
  })
  expect(input).toMatchObject({ charAlphas: [0.25, 0.25], trackingBoost: 1 })
})

it('puts text on a path that the layer has, and leaves it alone without one', () => {
  const vertex = { p: { x: 0, y: 0 }, in: { x: 0, y: 0 }, out: { x: 0, y: 0 } }
  const path = { closed: false, vertices: [vertex, { ...vertex, p: { x: 100, y: 0 } }] }
  const apply = (pathLayer: string) => {
    const input = text('ab')
    const params = { pathLayer, offset: 50, flip: 1, orient: 0 }
    const effect = { effectId: 'text-path', instanceId: 'path', params }
    applyTextAnimators(input, [effect], 0, 30, (id) => (id === 'guide' ? path : null))
    return input
  }
  expect(apply('guide').textPath).toEqual({ path, offset: 0.5, flip: true, orient: false })
  expect([apply('gone').textPath, apply('').textPath]).toEqual([undefined, undefined])
})
