import { describe, expect, it } from 'vitest'
import { LagMute } from '../lag-mute.ts'
import { Bitcrusher } from './bitcrusher.ts'
import { fanOutChannels } from './fan-out.ts'
import { PitchShifter } from './pitch-shifter.ts'

const wave = (frequency: number, length: number) =>
  Float32Array.from({ length }, (_, i) => Math.sin((2 * Math.PI * frequency * i) / 48_000))

/** How often the wave goes up through zero. */
const periods = (samples: Float32Array) =>
  samples.reduce((count, value, i) => count + (i > 0 && samples[i - 1]! < 0 && value >= 0 ? 1 : 0), 0)

describe('a shifted pitch', () => {
  it('is as much higher as asked for, and as long', () => {
    const [input, output] = [wave(440, 48_000), new Float32Array(48_000)]
    new PitchShifter().process([input], [output], 2)
    expect(periods(output.subarray(8000)) / periods(input.subarray(8000))).toBeCloseTo(2, 1)
  })

  it.each([{}, { search: 1024, isSmooth: true }])('keeps every tone as loud as it is: %o', (options) => {
    const levelOf = (samples: Float32Array) => Math.sqrt(samples.reduce((sum, x) => sum + x * x, 0) / samples.length)
    for (const semitones of [-12, 1, 7]) {
      for (const frequency of [60, 141, 330, 440, 1000, 3000]) {
        const [input, output] = [wave(frequency, 96_000), new Float32Array(96_000)]
        new PitchShifter(options).process([input], [output], 2 ** (semitones / 12))
        const parts = Array.from({ length: 36 }, (_, part) =>
          levelOf(output.subarray(9600 + part * 2400).subarray(0, 2400)),
        )
        const isKept = parts.every((level) => Math.abs(level - Math.SQRT1_2) < 0.05)
        expect({ semitones, frequency, isKept }).toEqual({ semitones, frequency, isKept: true })
      }
    }
  })

  it.each([-12, -5, 3, 12])('has every hit once, and on its beat: %i semitones', (semitones) => {
    const beats = Array.from({ length: 20 }, (_, index) => 3000 + index * 15_053)
    const [input, output] = [wave(330, 308_000).map((sample) => sample / 20), new Float32Array(308_000)]
    for (const beat of beats) wave(1500, 240).forEach((sample, i) => (input[beat + i]! += sample / 2))
    new PitchShifter().process([input], [output], 2 ** (semitones / 12))
    const hits: number[] = []
    let last = -Infinity
    for (const [at, sample] of output.entries()) {
      if (Math.abs(sample) < 0.3) continue
      if (at - last > 240) hits.push(at)
      last = at
    }
    expect(hits).toHaveLength(beats.length)
    for (const [index, hit] of hits.entries()) expect(Math.abs(hit - beats[index]!)).toBeLessThan(960)
  })

  it.each([3, 7, 12])('lets a hit fade without hearing it again: %i semitones', (semitones) => {
    const input = wave(1500, 15_000).map((sample, i) => sample * Math.exp(-i / 1500))
    const output = new Float32Array(15_000)
    new PitchShifter().process([input], [output], 2 ** (semitones / 12))
    const levels = Array.from({ length: 20 }, (_, part) =>
      Math.hypot(...output.subarray(2400 + part * 480).subarray(0, 480)),
    )
    for (const [part, level] of levels.slice(1).entries()) expect(level).toBeLessThan(levels[part]!)
  })

  it.each([{}, { search: 1024, isSmooth: true }])('lets a buzz pulse as evenly as it does: %o', (options) => {
    for (const [semitones, frequency, pulse] of [
      [-12, 220, 14],
      [-7, 110, 9],
    ] as const) {
      const pulses = wave(pulse, 240_000)
      const input = wave(frequency, 240_000).map((sample, i) => sample * (0.6 + 0.4 * pulses[i]!))
      const output = new Float32Array(240_000)
      new PitchShifter(options).process([input], [output], 2 ** (semitones / 12))
      const length = Math.round(96_000 / pulse)
      const levels = Array.from({ length: Math.floor(192_000 / length) }, (_, part) =>
        Math.hypot(...output.subarray(48_000 + part * length).subarray(0, length)),
      )
      expect(Math.max(...levels) / Math.min(...levels)).toBeLessThan(1.2)
    }
  })

  it('of nothing leaves the sound bit for bit', () => {
    const [input, output] = [wave(440, 128), new Float32Array(128)]
    new PitchShifter().process([input], [output], 1)
    expect(output).toEqual(input)
  })

  it('ends without a click', () => {
    const [shifter, input, output] = [new PitchShifter(), wave(330, 12_800), new Float32Array(12_800)]
    for (const [start, end, ratio] of [
      [0, 6400, 0.8],
      [6400, 12_800, 1],
    ] as const) {
      shifter.process([input.subarray(start, end)], [output.subarray(start, end)], ratio)
    }
    const steps = output.slice(1).map((sample, i) => Math.abs(sample - output[i]!))
    expect(Math.max(...steps)).toBeLessThan(0.05)
    expect(output.subarray(7500)).toEqual(input.subarray(7500))
  })

  it('goes on without a gap when it leaves nothing', () => {
    const [shifter, output] = [new PitchShifter(), new Float32Array(128)]
    shifter.process([new Float32Array(4096).fill(0.5)], [new Float32Array(4096)], 1)
    shifter.process([new Float32Array(128).fill(0.5)], [output], 1.01)
    expect(Math.min(...output)).toBeCloseTo(0.5)
  })
})

it('crushes to few bits and holds samples, and gives mono sound to both sides', () => {
  const output = [new Float32Array(4), new Float32Array(4)]
  new Bitcrusher().process([Float32Array.of(0.4, 0.1, 0.9, 0.1)], output, { bits: 2, reduction: 2, mix: 1 })
  fanOutChannels(output, 1)
  expect(output).toEqual([Float32Array.of(0.5, 0.5, 1, 1), Float32Array.of(0.5, 0.5, 1, 1)])
})

it('silences sound that would stutter until rendering keeps up again', () => {
  const mute = new LagMute()
  const answers = [true, false, true, false, false].map((isLagging, tick) => mute.isMuted(isLagging, tick * 100))
  expect(answers).toEqual([false, false, false, true, true])
  expect([mute.isMuted(false, 1200), mute.isMuted(false, 1500)]).toEqual([true, false])
})
