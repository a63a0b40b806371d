import { afterEach, expect, it } from 'vitest'
import { setAudioAnalysis, setEvaluationAssets } from '../../../document/evaluation/evaluation-context.ts'
import { staticProperty } from '../../../document/layers/layer-factory.ts'
import { mediumOf } from '../../../document/records/value-predicates.ts'
import { ensureAssetPcm, setAudioDecoder } from '../../../sound/audio-analysis.ts'
import { unmount } from '../../kit/testing/browser-input.ts'
import { layerOf, mountRows, store } from './testing/rows-fixture.tsx'

afterEach(() => {
  unmount()
  setAudioDecoder(null)
  setAudioAnalysis(null)
  setEvaluationAssets(undefined)
})

it('shows how loud music is beneath a voice, also once the voice is moved', async () => {
  store().newProject()
  setAudioDecoder(async () => ({ pcm: new Float32Array(2000).fill(0.8), sampleRate: 1000 }))
  setAudioAnalysis({ averagedBandLevel: () => 1, isBandReady: () => true })
  const [voice, music] = ['voice', 'music'].map((id) => {
    store().addAsset({ id, name: id, type: 'audio', duration: 2, objectUrl: `blob:${id}` })
    return store().addLayer('audio', { assetId: id, assetDuration: 2 })
  })
  setEvaluationAssets(store().project.assets)
  // Sound that is found later draws all pictures anew.
  await Promise.all(['voice', 'music'].map((id) => ensureAssetPcm(id, `blob:${id}`)))
  store().addModifier(music!, 'props.audio.volume', 'audio')
  const { id } = mediumOf(layerOf(music!))!.volume.modifiers![0]!
  store().updateModifier(music!, 'props.audio.volume', id, { layerId: voice!, multiplier: staticProperty(-20) })
  await mountRows()
  const picture = () => document.querySelector(`[data-layer-id="${music}"] img`)!.getAttribute('src')
  const before = picture()
  expect(before).toContain('image/png')
  store().moveLayersInTime([{ id: voice!, targetIn: 1 }])
  await expect.poll(picture).not.toBe(before)
})
