import { beforeEach, expect, it } from 'vitest'
import type { Layer } from '../../../document/records/layer-types.ts'
import { ensureAssetPcm, setAudioDecoder } from '../../../sound/audio-analysis.ts'
import { greatestPeak } from '../../../sound/peak-pyramid.ts'
import { findActiveLayer, getActiveComp } from '../../state/document-lookups.ts'
import { editorStore } from '../../state/editor-store.ts'
import { layerAudioPeak } from './layer-audio-peak.ts'

const store = () => editorStore.getState()
const layerOf = (id: string): Layer => findActiveLayer(store().project, id)!

/** Between each two seconds from 0 to 4. */
function levelsOf(id: string): number[] | null {
  const levels = layerAudioPeak(
    layerOf(id),
    Float64Array.of(0, 1, 2, 3, 4),
    store().project,
    getActiveComp(store().project)!,
  )
  return levels && [...levels].map((level) => Math.round(level * 1000) / 1000)
}

beforeEach(async () => {
  store().newProject()
  // One second at half, one at full swing.
  const pcm = Float32Array.from({ length: 2000 }, (_, index) => (index < 1000 ? 0.5 : -1))
  setAudioDecoder(async () => ({ pcm, sampleRate: 1000 }))
  store().addAsset({ id: 'sound', name: 'Sound', type: 'audio', duration: 2, objectUrl: 'blob:sound' })
  await ensureAssetPcm('sound', 'blob:sound')
  setAudioDecoder(null)
})

it('reads a sound where the layer plays it, as loud as it is set', () => {
  const id = store().addLayer('audio', { assetId: 'sound', assetDuration: 2 })
  expect(levelsOf(id)).toEqual([0.5, 1, 0, 0])
  store().moveLayersInTime([{ id, targetIn: 1 }])
  store().setPropertyValue(id, 'props.audio.volume', -6)
  expect(levelsOf(id)).toEqual([0, 0.251, 0.501, 0])
})

it('sums what is heard in nested compositions, and stops at one inside itself', () => {
  const outer = store().project.activeCompId
  const inner = store().createComp({ name: 'Inner' })
  const [muted, , second] = [1, 2, 3].map(() => store().addLayer('audio', { assetId: 'sound', assetDuration: 2 }))
  store().updateLayer(muted!, (layer) => (layer.audio = false))
  store().updateLayer(second!, (layer) => (layer.outPoint = 1))
  store().setActiveComp(outer)
  const nested = store().addCompAsLayer(inner)!
  expect(levelsOf(nested)).toEqual([1, 1, 0, 0])
  store().updateLayer(nested, ({ props }) => {
    if (props.type === 'precomp') props.precomp.compId = outer
  })
  expect(levelsOf(nested)).toBeNull()
})

it('finds the greatest peak of long stretches as of short ones', () => {
  const peaks = new Float32Array(100_000)
  peaks[70_001] = 0.75
  expect(greatestPeak(peaks, 0, 100_000)).toBe(0.75)
  expect(greatestPeak(peaks, 0, 60_000)).toBe(0)
  expect(greatestPeak(peaks, 70_001, 70_001)).toBe(0.75)
  expect(greatestPeak(peaks, 100_000, 200_000)).toBe(0)
})
