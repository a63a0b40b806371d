import { describe, expect, it } from 'vitest'
import { evaluateLayerEffects } from '../../../document/layers/layer-effects.ts'
import { createComposition, createLayer } from '../../../document/layers/layer-factory.ts'
import { effect } from '../../testing/layer-effects.ts'
import { BUILTIN_EFFECTS, installEffectCatalogue } from './builtin-effects.ts'
import { sampleTwitchMotion, twitchExtremes, twitchHash } from './twitch-motion.ts'

installEffectCatalogue()

const standard = Object.fromEntries(
  BUILTIN_EFFECTS.find(({ id }) => id === 'twitch')!.params.map((param) => [param.id, param.default]),
)
const REST = sampleTwitchMotion({})

describe('the motion of Twitch', () => {
  it('is always the same', () => {
    expect([twitchHash(1, 0), twitchHash(0, 503), twitchHash(-1, 0), twitchHash(5, 37)]).toEqual(
      [0.50812446105, 0.64655735661, 0.54049834552, 0.06309588767].map((value) => expect.closeTo(value, 10) as number),
    )
    const expected = {
      blur: 0.176339,
      exposure: 0.00538,
      scaleX: 1.006503,
      scaleY: 1.006503,
      slideX: -3.390648,
      slideY: 0.406233,
      rotation: 0.00023,
      splitX: 0,
      splitY: 0.199036,
      splitSpin: -0.000304,
      splitZoomX: 0.000038,
      splitZoomY: 0.000038,
      opacity: 1,
    }
    const entries = Object.entries(expected).map(([id, value]) => [id, expect.closeTo(value, 5) as number])
    expect(sampleTwitchMotion(standard, 0.5)).toEqual(Object.fromEntries(entries))
  })

  it('rests between bursts, and without amplitude or frequency', () => {
    const bursts = { ...standard, mode: 1 }
    expect(sampleTwitchMotion(bursts, 0.05)).not.toEqual(REST)
    const still = [
      sampleTwitchMotion(bursts, 0.2),
      sampleTwitchMotion({ ...bursts, probability: 0 }, 0.05),
      sampleTwitchMotion({ ...standard, amplitude: 0 }, 0.5),
      sampleTwitchMotion({ ...standard, frequency: 0 }, 0.5),
      sampleTwitchMotion(standard, NaN),
    ]
    expect(still).toEqual(still.map(() => REST))
  })

  it('becomes faster evenly while its frequency rises, however late', () => {
    const comp = createComposition({ duration: 90 })
    const keyframes = [4, 8].map((value, i) => ({ id: `${i}`, time: 60 + 2 * i, value, easing: 'linear' as const }))
    const twitch = effect('twitch', standard)
    twitch.params['frequency'] = { value: 4, keyframes }
    const layer = { ...createLayer('solid', comp), effects: [twitch] }
    const at = (time: number) => sampleTwitchMotion(evaluateLayerEffects(layer, time, comp)[0]!.params, time).slideX
    // After 240 beats in a minute, there are 5 more in the next second and 12 in two, then 8 each second.
    expect([60, 61, 63].map(at)).toEqual(
      [240, 245, 260].map((beats) => expect.closeTo(sampleTwitchMotion(standard, beats / 4).slideX, 6) as number),
    )
  })

  it('never leaves its extremes, and splits colours only while something moves', () => {
    const params = { ...standard, amplitude: 300, smoothness: 0, uniformScale: 0, scale: { x: 20, y: 50 } }
    const most = twitchExtremes(params)
    const samples = Array.from({ length: 500 }, (_, index) => sampleTwitchMotion(params, index / 97))
    const reached = (id: 'slideX' | 'slideY' | 'rotation' | 'scaleX' | 'scaleY') =>
      Math.max(...samples.map((sample) => Math.abs(sample[id]))) / most[id]
    const shares = (['slideX', 'slideY', 'rotation', 'scaleX', 'scaleY'] as const).map(reached)
    expect(shares.every((share) => share > 0.7 && share <= 1)).toBe(true)
    expect(Math.max(...samples.map(({ splitX, splitY }) => Math.hypot(splitX, splitY)))).toBe(0)
  })
})
