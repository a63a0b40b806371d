import { afterAll, expect, it } from 'vitest'
import { createComposition, createLayer, staticProperty } from '../document/layers/layer-factory.ts'
import { ensureAssetPcm, pruneAudioAnalysis, setAudioDecoder } from './audio-analysis.ts'
import { accumulateSpectrumBands, spectrumBandsOf } from './spectrum-bands.ts'

const bandsOf = (mags: number[], from: number, to: number, count: number) => {
  const bands = new Float32Array(count)
  accumulateSpectrumBands({ mags: Float32Array.from(mags), binHz: 10 }, from, to, bands)
  return [...bands].map((level) => +level.toFixed(3))
}

afterAll(() => {
  setAudioDecoder(null)
  pruneAudioAnalysis(new Set())
})

it('divides the range into equal intervals, whichever end comes first', () => {
  // 11 to 22, 22 to 44 and 44 to 88 Hz: wide bands take their loudest bin.
  const mags = [0, 0.1, 0.2, 0.3, 0.4, 0.5, 0.6, 0.7, 0.8]
  expect(bandsOf(mags, 11, 88, 3)).toEqual([0.3, 0.5, 0.8])
  expect(bandsOf(mags, 88, 11, 3)).toEqual([0.3, 0.5, 0.8])
  // Narrower than a bin: between its neighbours.
  expect(bandsOf([0, 0, 0.5, 1], 20, 30, 2).every((level) => level > 0.5 && level < 1)).toBe(true)
  expect(bandsOf([0.5], 5000, 9000, 1)).toEqual([0])
})

it('hears a layer as loud as it plays, and nothing of layers that do not', async () => {
  const pcm = Float32Array.from({ length: 48000 }, (_, k) => Math.sin((2 * Math.PI * 1000 * k) / 48000))
  setAudioDecoder(() => Promise.resolve({ pcm, sampleRate: 48000 }))
  const comp = createComposition({ duration: 10 })
  const layer = createLayer('audio', comp, { assetId: 'a' })
  if (layer.props.type !== 'audio') throw new Error('Not a sound')
  const assets = new Map([['a', { id: 'a', name: '', type: 'audio' as const, objectUrl: 'blob:a' }]])
  const request = { frequencies: { x: 900, y: 1100 }, bandCount: 1, offset: 0, averageTime: 0, holdsPeaks: false }
  const hear = (t: number, more = {}) => spectrumBandsOf(comp, layer, assets, t, { ...request, ...more })
  expect(hear(0.5).isPending).toBe(true)
  await ensureAssetPcm('a', 'blob:a')
  const full = hear(0.5).levels[0]!
  expect(full).toBeGreaterThan(0.9)
  expect(hear(0.5, { offset: 5 })).toEqual({ levels: new Float32Array(1), isPending: false })
  expect(hear(1.06, { holdsPeaks: true }).levels[0]).toBeGreaterThan(hear(1.06).levels[0]!)
  expect(hear(1, { averageTime: 0.1 }).levels[0]).toBeLessThan(full)
  // Turned up, a quiet sound looks like one that was recorded as loud.
  const quiet = hear(1.01).levels[0]!
  layer.props.audio.volume = staticProperty(6)
  expect(hear(1.01).levels[0]).toBeCloseTo(quiet + 6 / 60, 4)
  layer.props.audio.volume = staticProperty(-60)
  expect(hear(0.5).levels[0]).toBe(0)
  const fade = { id: 'fade', type: 'time' as const, axis: 'linked' as const, multiplier: staticProperty(-120) }
  layer.props.audio.volume = { ...staticProperty(0), modifiers: [{ ...fade, multiplierY: staticProperty(0) }] }
  expect(hear(0.5).levels[0]).toBe(0)
})
