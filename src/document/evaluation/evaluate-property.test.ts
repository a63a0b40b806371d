import { afterEach, describe, expect, it, vi } from 'vitest'
import { createComposition, createLayer, staticProperty } from '../layers/layer-factory.ts'
import type { Layer } from '../records/layer-types.ts'
import type { AnimatedProperty, Modifier, ParentModifier } from '../records/property-types.ts'
import type { PropertyValue } from '../records/value-types.ts'
import { applyLinkModifier, evaluateProperty, validateFormula } from './evaluate-property.ts'
import {
  type EvaluationContext,
  evaluationStatus,
  makeEvaluationContext,
  setAudioAnalysis,
  setFormulaLanguage,
} from './evaluation-context.ts'
import { canLinkProperty, offeredModifierKinds } from './modifier-offers.ts'
import { resolvePropertyPath } from './resolve-property.ts'

type Settings = Record<string, unknown>

/** A modifier whose numbers are settings. */
function modifier(type: Modifier['type'], settings: Settings = {}): Modifier {
  const animated = Object.entries(settings).map(([name, value]) => [
    name,
    typeof value === 'number' ? staticProperty(value) : value,
  ])
  return { id: `amod_${type}`, type, ...Object.fromEntries(animated) } as Modifier
}

/** From one value at 0 s to another at 1 s, evenly. */
function moving(from: PropertyValue, to: PropertyValue, ...modifiers: Modifier[]): AnimatedProperty {
  const keyframes = [from, to].map((value, time) => ({ id: `kf${time}`, time, value, easing: 'linear' as const }))
  return { value: from, keyframes, modifiers }
}

function still(value: PropertyValue, ...modifiers: Modifier[]): AnimatedProperty {
  return { value, keyframes: [], modifiers }
}

const rounded = (value: PropertyValue) => Math.round((value as number) * 1e6) / 1e6 + 0

describe('a frame drop', () => {
  it('shows the last of its frames, also where a time falls a hair short of one', () => {
    const property = moving(0, 12, modifier('framedrop', { frameRate: 12 }))
    expect([0.16, 1 / 6, 2 / 12 - 1e-9, 0.7].map((t) => rounded(evaluateProperty(property, t, {})))).toEqual([
      1, 2, 2, 8,
    ])
  })

  it('never goes back while its rate changes', () => {
    // On average 14 steps a second.
    const property = moving(0, 12, modifier('framedrop', { frameRate: moving(24, 4) }))
    const values = Array.from({ length: 101 }, (_unused, at) => rounded(evaluateProperty(property, at / 100, {})))
    expect(values).toEqual(values.toSorted((a, b) => a - b))
    expect(new Set(values).size).toBe(15)
  })
})

describe('a loop', () => {
  it.each([
    ['cycle', undefined, [2.5, 7.5, 2.5]],
    ['pingpong', undefined, [7.5, 2.5, 2.5]],
    ['pingpong', 'out', [7.5, 0, 2.5]],
    ['pingpong', 'in', [10, 2.5, 10]],
    ['offset', undefined, [12.5, -2.5, 22.5]],
    ['continue', undefined, [12.5, -2.5, 22.5]],
  ])('%s, %s, goes on beyond the keys', (loopType, direction, expected) => {
    const property = moving(0, 10, modifier('loop', { loopType, direction }))
    expect([1.25, -0.25, 2.25].map((t) => rounded(evaluateProperty(property, t, {})))).toEqual(expected)
  })

  it.each([
    ['cycle', (round: number, frame: number) => frame],
    ['offset', (round: number, frame: number) => 8 * round + frame],
    ['pingpong', (round: number, frame: number) => (round % 2 ? 8 - frame : frame)],
  ])('%s begins each round on its frame', (loopType, expected) => {
    for (const fps of [24, 25, 30_000 / 1001]) {
      const property = moving(0, 8, modifier('loop', { loopType }))
      property.keyframes.forEach((key, index) => (key.time = (3 + 8 * index) / fps))
      const frames = Array.from({ length: 200 }, (_, index) => index)
      const values = frames.map((frame) => rounded(evaluateProperty(property, (3 + frame) / fps, {})))
      expect(values).toEqual(frames.map((frame) => expected(Math.floor(frame / 8), frame % 8)))
    }
  })

  it('is the last one when there are several', () => {
    const loops = [modifier('loop', { loopType: 'continue' }), modifier('loop', { loopType: 'cycle' })]
    expect(evaluateProperty(moving(0, 10, ...loops), 1.25, {})).toBe(2.5)
  })
})

describe('a wiggle', () => {
  const wiggle = (settings: Settings = {}) =>
    modifier('wiggle', { axis: 'unlinked', frequency: 2, amplitude: 20, phase: 0, ...settings })

  /** The hash worked out with whole numbers of any size, but for the sum, which is a double's. */
  function hash(index: number, seed: number) {
    let a = BigInt.asIntN(32, BigInt(374761393 * index + 668265263 * seed))
    a ^= a >> 13n
    a = BigInt.asIntN(32, a * 1274126177n)
    a ^= a >> 16n
    return Number(a & 268435455n) / 134217728 - 1
  }
  function noise(x: number, seed: number) {
    const i = Math.floor(x)
    const f = x - i
    const w = 6 * f ** 5 - 15 * f ** 4 + 10 * f ** 3
    return hash(i, seed) * f * (1 - w) + hash(i + 1, seed) * (f - 1) * w
  }
  function seedOf(id: string, salt: number) {
    return Number(
      id.split('').reduce((h, unit) => BigInt.asIntN(32, h * 31n + BigInt(unit.charCodeAt(0))), BigInt(salt)),
    )
  }

  it('adds the same noise for the same modifier and time', () => {
    const x = 0.35 * 2
    const expected = [1, 2].map((salt) => {
      const seed = seedOf('amod_wiggle', salt)
      return ((noise(x, seed) + 0.5 * noise(2.1 * x + 100, seed)) / 1.5) * 2.2 * 20
    })
    const { x: wiggledX, y: wiggledY } = evaluateProperty(still({ x: 100, y: 0 }, wiggle()), 0.35, {}) as {
      x: number
      y: number
    }
    expect(wiggledX).toBeCloseTo(100 + expected[0]!, 9)
    expect(wiggledY).toBeCloseTo(expected[1]!, 9)
    expect(evaluateProperty(still(100, wiggle()), 0.35, {})).toBeCloseTo(100 + expected[0]!, 9)
  })

  it('moves on evenly while its frequency changes, however late', () => {
    const { keyframes } = moving(2, 4)
    const late = keyframes.map((key) => ({ ...key, time: 60 + 2 * key.time }))
    const speedUp = still(0, wiggle({ frequency: { value: 2, keyframes: late }, phase: 3 }))
    // The steady one is as far after as many rounds.
    for (const [time, roundsSince60] of [
      [59, -2],
      [61, 2.5],
      [62, 6],
      [63, 10],
    ] as const) {
      const steady = evaluateProperty(still(0, wiggle({ phase: 3 })), 60 + roundsSince60 / 2, {})
      expect(evaluateProperty(speedUp, time, {})).toBeCloseTo(steady as number, 6)
    }
  })

  it('leaves alone what it may not move', () => {
    const point = { x: 1, y: 2 }
    expect(evaluateProperty(still(point, wiggle({ axis: 'z' })), 0.3, {})).toBe(point)
    expect(evaluateProperty(still(5, wiggle({ frequency: 1e-10 })), 0.3, {})).toBe(5)
    expect(evaluateProperty(still(point, wiggle({ axes: ['y'] })), 0.3, {})).toMatchObject({ x: 1 })
    const color = evaluateProperty(still({ r: 1, g: 0, b: 0, a: 0.5 }, wiggle()), 0.3, {}) as { r: number; a: number }
    expect(color.a).toBe(0.5)
    expect(color.r).toBeLessThanOrEqual(1)
  })
})

describe('the end of a motion', () => {
  // It arrives with 100 per second.
  it('bounces back in ever lower arcs', () => {
    const bounce = modifier('bounce', { amplitude: 50, decay: 8, maxBounces: 2 })
    const values = [1, 1.2, 1.4 + 0.2 / Math.E, 1.9].map((t) =>
      rounded(evaluateProperty(moving(0, 100, bounce), t, {})),
    )
    // Thrown back with 300, it takes 0.4 s to return: highest after 0.2 s, at 300 · 0.2 / 2. Then 1/e of both.
    expect(values).toEqual([100, 70, rounded(100 - 30 / Math.E ** 2), 100])
  })

  it('overshoots in ever smaller waves', () => {
    const overshoot = modifier('overshoot', { amplitude: 10, frequency: 1, decay: 2 })
    const property = moving(0, 100, overshoot)
    expect(evaluateProperty(property, 1.25, {})).toBeCloseTo(100 + 10 / Math.sqrt(Math.E), 6)
    expect(evaluateProperty(property, 5.3, {})).toBe(100)
    const arrival = moving({ x: 0, y: 0 }, { x: 100, y: 0 }, { ...overshoot, axes: ['x'] } as Modifier)
    expect(evaluateProperty(arrival, 1.25, {})).toEqual({ x: expect.closeTo(100 + 10 / Math.sqrt(Math.E), 6), y: 0 })
  })
})

it('drifts with time at rates that are not animated', () => {
  const drift = modifier('time', { axis: 'unlinked', multiplier: 3, multiplierY: -1 })
  expect(evaluateProperty(still({ x: 1, y: 1 }, drift), 2, {})).toEqual({ x: 7, y: -1 })
  expect(evaluateProperty(still({ x: 1, y: 1, z: 1 }, drift), 2, {})).toEqual({ x: 7, y: -1, z: 7 })
})

describe('a property link', () => {
  const comp = createComposition({ width: 100, height: 100 })
  function layerOf(id: string, opacity: AnimatedProperty, position: AnimatedProperty = still({ x: 3, y: 5 })): Layer {
    const layer = createLayer('solid', comp)
    const transform = { ...layer.transform, opacity, position } as Layer['transform']
    return { ...layer, id, transform }
  }
  function linkTo(layerId: string, path: string, settings: Settings = {}): ParentModifier {
    const link = { source: { layerId, path }, axis: 'linked', multiplier: 1, multiplierY: 1, shift: 0, shiftY: 0 }
    return modifier('parent', { ...link, ...settings }) as ParentModifier
  }
  function contextOf(...layers: Layer[]): EvaluationContext {
    return makeEvaluationContext({ ...comp, layers })
  }

  it('gives numbers and vectors what they can take of the source', () => {
    const context = contextOf(layerOf('a', still(40)))
    const linked = (value: PropertyValue, path: string, settings?: Settings) =>
      applyLinkModifier(value, 0, linkTo('a', path, settings), context)
    expect(linked(7, 'transform.opacity', { multiplier: 2, shift: 1 })).toBe(81)
    expect(linked(7, 'transform.position', { sourceAxis: 'y' })).toBe(5)
    expect(linked(7, 'transform.position', { sourceAxis: 'z' })).toBe(7)
    expect(linked({ x: 0, y: 0 }, 'transform.position', { multiplier: 2, shiftY: 1 })).toEqual({ x: 6, y: 6 })
    expect(linked({ x: 0, y: 9 }, 'transform.opacity', { axis: 'x' })).toEqual({ x: 40, y: 9 })
    expect(linked({ x: 0, y: 9, z: 8 }, 'transform.position')).toEqual({ x: 3, y: 5, z: 8 })
    expect(linked('text', 'transform.opacity')).toBe('text')
    expect(linked(7, 'transform.constructor')).toBe(7)
  })

  it('back to itself ends at the keys', () => {
    const a = layerOf('a', still(1, linkTo('b', 'transform.opacity', { shift: 10 })))
    const b = layerOf('b', still(2, linkTo('a', 'transform.opacity', { shift: 100 })))
    // a follows b, which follows a as it is keyed.
    expect(evaluateProperty(a.transform.opacity, 0, contextOf(a, b))).toBe(111)
    const asked = { layerId: 'a', path: 'transform.opacity' }
    expect(canLinkProperty([a, b], asked, { layerId: 'b', path: 'transform.opacity' })).toBe(false)
    expect(canLinkProperty([a, b], asked, { layerId: 'b', path: 'transform.rotation' })).toBe(true)
    expect(canLinkProperty([a, b], asked, { layerId: 'b', path: 'props.solid.color' })).toBe(false)
  })

  it('follows chains of any length, and branching ones without the work doubling at each link', () => {
    const follow = (index: number) => linkTo(`l${index + 1}`, 'transform.opacity', { shift: 0.1 })
    const layers = Array.from({ length: 401 }, (_, index) =>
      layerOf(`l${index}`, index < 400 ? still(0, follow(index), follow(index)) : still(50)),
    )
    expect(evaluateProperty(layers[0]!.transform.opacity, 0, contextOf(...layers))).toBeCloseTo(90)
  })

  it('bounces where its source arrives', () => {
    const source = layerOf('a', moving(0, 100))
    const bounce = modifier('bounce', { amplitude: 50, decay: 8, maxBounces: 2 })
    const linked = still(0, linkTo('a', 'transform.opacity'), bounce)
    expect(evaluateProperty(linked, 1.2, contextOf(source))).toBeCloseTo(70, 6)
  })
})

describe('sound', () => {
  afterEach(() => {
    setAudioAnalysis(null)
    evaluationStatus.pendingAudio = false
  })
  const comp = createComposition()
  const sound: Layer = { ...createLayer('audio', comp, { assetId: 'asset' }), id: 'sound', inPoint: 1, outPoint: 3 }
  const asset = { id: 'asset', name: '', type: 'audio' as const }
  const target = createLayer('solid', comp)
  function contextFor(property: AnimatedProperty): EvaluationContext {
    const transform = { ...target.transform, opacity: property as AnimatedProperty<number> }
    const layer = { ...target, transform }
    return {
      comp: { ...comp, layers: [layer, sound] },
      assets: [asset],
      targetLayer: layer,
      targetPath: 'transform.opacity',
    }
  }
  const audio = (settings: Settings = {}) =>
    modifier('audio', { layerId: 'sound', axis: 'linked', multiplier: 100, averageTime: 0, ...settings })

  it('adds its level, within the range of the property', () => {
    const asked: number[] = []
    setAudioAnalysis({ averagedBandLevel: (...args) => asked.push(args[4]) && 0.5, isBandReady: () => true })
    const quiet = still(20, audio())
    expect(evaluateProperty(quiet, 1.5, contextFor(quiet))).toBe(70)
    expect(asked).toEqual([0.5])
    const loud = still(80, audio(), modifier('time', { multiplier: -20 }))
    // Held to 100 before the drift takes 30 away.
    expect(evaluateProperty(loud, 1.5, contextFor(loud))).toBe(70)
    expect(evaluateProperty(quiet, 3, contextFor(quiet))).toBe(20)
  })

  it('is heard at the time that its retiming shows, also when that follows the sound itself', () => {
    const asked: number[] = []
    setAudioAnalysis({ averagedBandLevel: (...args) => asked.push(args[4]) && 0.5, isBandReady: () => true })
    const quiet = still(20, audio())
    const context = contextFor(quiet)
    const timeRemap = still(
      1,
      modifier('time', { multiplier: 2 }),
      audio({ multiplier: 1 }),
    ) as AnimatedProperty<number>
    const retimed = structuredClone(sound)
    if (retimed.props.type === 'audio') retimed.props.audio.timeRemap = timeRemap
    const layers = [context.targetLayer!, retimed]
    evaluateProperty(quiet, 1.5, { ...context, comp: { ...context.comp!, layers } })
    expect(asked).toEqual([1, 4.5])
  })

  it('is as loud as it is played, also when its volume follows other layers or the sound itself', () => {
    setAudioAnalysis({ averagedBandLevel: () => 0.5, isBandReady: () => true })
    const playedAt = (volume: AnimatedProperty): Layer => {
      const played = structuredClone(sound)
      if (played.props.type === 'audio') played.props.audio.volume = volume as AnimatedProperty<number>
      return played
    }
    const levelBeside = (played: Layer, decibels: number, property: AnimatedProperty) => {
      const context = contextFor(property)
      const rotation = still(decibels) as AnimatedProperty<number>
      const fader = { ...target, id: 'fader', transform: { ...target.transform, rotation } }
      const layers = [context.targetLayer!, played, fader]
      return evaluateProperty(property, 2, { ...context, comp: { ...context.comp!, layers } })
    }
    const source = { layerId: 'fader', path: 'transform.rotation' }
    const faded = playedAt(still(0, modifier('parent', { source, axis: 'linked', multiplier: 1, shift: 0 })))
    const growing = still(0, audio({ additive: true }))
    expect(levelBeside(faded, -20, still(0, audio()))).toBeCloseTo(5)
    expect(levelBeside(faded, -20, growing)).toBeCloseTo(5)
    expect(levelBeside(faded, -40, growing)).toBeCloseTo(0.5)
    // A quiet voice that is turned up to the others still moves as they do.
    expect(levelBeside(faded, 14, still(0, audio()))).toBeCloseTo(50)
    // It lowers itself by what is heard at the volume that is keyed.
    const ducked = playedAt(still(0, audio({ multiplier: -40 })))
    expect(levelBeside(ducked, 0, still(0, audio()))).toBeCloseTo(5)
  })

  it('adds up what was heard so far', () => {
    setAudioAnalysis({ averagedBandLevel: () => 0.25, isBandReady: () => true })
    const growing = still(0, audio({ additive: true }))
    const context = contextFor(growing)
    expect(evaluateProperty(growing, 2.001, context)).toBeCloseTo(25.025, 9)
    expect(evaluateProperty(growing, 1.5, context)).toBeCloseTo(12.5, 9)
    expect(evaluateProperty(growing, 9, context)).toBeCloseTo(50, 9)
    // An edit of anything but the sound doesn't add it all up again.
    const averagedBandLevel = vi.fn<() => number>(() => 0.25)
    setAudioAnalysis({ averagedBandLevel, isBandReady: () => true })
    expect(evaluateProperty(growing, 2.9, contextFor(growing))).toBeCloseTo(47.5, 9)
    expect(averagedBandLevel.mock.calls.length).toBeLessThan(5)
  })

  it('goes on in the pieces of a cut sound: in one with another take, through a cross fade, and from a gap on', () => {
    const known = new Set<string>()
    const levels: Record<string, number> = { asset: 0.25, take: 0.5 }
    const averagedBandLevel = (id: string) => (known.has(id) ? levels[id]! : (known.add(id), 0))
    setAudioAnalysis({ averagedBandLevel, isBandReady: (id) => known.has(id) })
    const piece = (id: string, assetId: string, inPoint: number): Layer => ({
      ...createLayer('audio', comp, { assetId }),
      ...{ id, inPoint, outPoint: inPoint + 1, cutGroup: 'cut' },
    })
    const valueAt = (t: number, settings: Settings, start = 0) => {
      const property = still(0, audio(settings))
      const context = contextFor(property)
      const targetLayer = { ...context.targetLayer!, inPoint: start }
      const layers = [targetLayer, piece('a', 'asset', 0), piece('b', 'take', 2), piece('sound', 'asset', 2.5)]
      const assets = [asset, { ...asset, id: 'take' }]
      return evaluateProperty(property, t, { ...context, targetLayer, assets, comp: { ...context.comp!, layers } })
    }
    expect(valueAt(4, { additive: true }, 1.5)).toBeCloseTo(62.5, 9)
    expect(valueAt(4, { additive: true })).toBeCloseTo(87.5, 9)
    expect([0.5, 1.5, 2.7, 3.2].map((t) => valueAt(t, {}))).toEqual([25, 0, 50, 25])
    // Evened out over 0.8 seconds, it dies away behind a piece and rises towards the next one.
    const averageTime = 800
    const evenedOut = [0.999, 1.1, 1.5, 1.76, 1.84, 2, 3, 3.08, 3.6].map((t) =>
      Math.round(valueAt(t, { averageTime }) as number),
    )
    expect(evenedOut).toEqual([25, 19, 0, 20, 30, 50, 50, 40, 19])
  })

  it('is evened out through a cut, as without it where nothing was changed there', () => {
    setAudioAnalysis({
      averagedBandLevel: (_, __, ___, ____, time) => Math.max(0, time - 0.8),
      isBandReady: () => true,
    })
    const property = still(0, audio({ averageTime: 800 }))
    const context = contextFor(property)
    const whole = createLayer('audio', comp, { assetId: 'asset' })
    if (whole.props.type !== 'audio') throw new Error()
    const { audio: medium } = whole.props
    const pieces = ['sound', 'later'].map((id, start): Layer => ({
      ...{ ...whole, id, inPoint: start, outPoint: start + 1, cutGroup: 'cut' },
      props: { type: 'audio', audio: { ...medium, startTime: start } },
    }))
    const layers = [context.targetLayer!, ...pieces]
    const valueAt = (t: number) => evaluateProperty(property, t, { ...context, comp: { ...context.comp!, layers } })
    expect([0.8, 0.9, 1.1].map(valueAt)).toEqual([0, expect.closeTo(10), expect.closeTo(30)])
    // The second piece is silenced.
    const silenced = { ...medium, startTime: 1, volume: staticProperty(-60) }
    layers[2] = { ...pieces[1]!, props: { type: 'audio', audio: silenced } }
    expect([0.9, 1.1, 1.3].map(valueAt)).toEqual([expect.closeTo(10), expect.closeTo(15, 1), expect.closeTo(5, 1)])
  })

  it('that is still being analysed is silent and makes the frame wait', () => {
    setAudioAnalysis({ averagedBandLevel: () => 0, isBandReady: () => false })
    const property = still(20, audio({ additive: true }))
    expect(evaluateProperty(property, 2, contextFor(property))).toBe(20)
    expect(evaluationStatus.pendingAudio).toBe(true)
  })
})

it('keeps the value when a formula fails, and says why', () => {
  const formula = modifier('formula', { expression: 'x' }) as Extract<Modifier, { type: 'formula' }>
  const fail = () => {
    throw new Error('x is unknown')
  }
  setFormulaLanguage({ runFormula: fail, compileFormula: () => ({ ok: false, error: '' }) })
  const property = still(5, formula, modifier('time', { multiplier: 1 }))
  expect(evaluateProperty(property, 2, {})).toBe(7)
  expect(validateFormula(property, formula, 2, {})).toBe('x is unknown')
  setFormulaLanguage(null)
})

it('offers the modifiers that suit a property', () => {
  const text = createLayer('text', createComposition())
  expect(offeredModifierKinds(text, 'props.text.content')).toEqual(['textvar', 'loop', 'framedrop'])
  expect(offeredModifierKinds(text, 'blendMode')).toEqual(['loop', 'formula'])
  expect(offeredModifierKinds(text, 'props.text.fill')).toEqual(['parent', 'formula', 'framedrop'])
  expect(offeredModifierKinds(text, 'props.text.gone')).toEqual([])
  expect(offeredModifierKinds(text, 'transform.rotation', ['wiggle', 'loop'])).toEqual(['wiggle', 'loop'])
  expect(resolvePropertyPath(text, 'props.text.__proto__.x')).toBeUndefined()
})
