import { afterAll, expect, it } from 'vitest'
import { runStepsSync } from '../../../base/cooperative-tasks.ts'
import {
  createComposition,
  createLayer,
  createMaskEffect,
  staticProperty,
} from '../../../document/layers/layer-factory.ts'
import { evaluateLayerRenderState } from '../../../document/layers/layer-render-state.ts'
import { primitiveShapePath } from '../../../document/paths/primitive-shapes.ts'
import type { PropertyValue } from '../../../document/records/value-types.ts'
import { ensureAssetPcm, pruneAudioAnalysis, setAudioDecoder } from '../../../sound/audio-analysis.ts'
import { passBench, pixelAt } from '../../testing/pass-bench.ts'
import { createEngineContext } from './create-engine-context.ts'

const { gl, read } = passBench()
const comp = createComposition({ width: 100, height: 100, duration: 10 })
const sound = { ...createLayer('audio', comp, { assetId: 'a' }), id: 'sound', cutGroup: 'cut', outPoint: 0.2 }
const laterHalf = { ...sound, id: 'later half', inPoint: 0.2, outPoint: 10 }
const mask = createMaskEffect()
mask.params['path'] = staticProperty({
  ...primitiveShapePath('rectangle', { x: 0, y: 0 }, { x: 80, y: 0 }),
  closed: false,
})

afterAll(() => {
  setAudioDecoder(null)
  pruneAudioAnalysis(new Set())
})

it('draws the sound of another layer along a mask, also after a cut in it, alone or over the layer', async () => {
  setAudioDecoder(() => Promise.resolve({ pcm: new Float32Array(48000).fill(0), sampleRate: 48000 }))
  const engine = createEngineContext(gl)
  const asset = { id: 'a', name: '', type: 'audio' as const, objectUrl: 'blob:a' }
  engine.frame = { ...engine.frame, assets: new Map([['a', asset]]) }
  engine.scope = { ...engine.scope, width: 100, height: 100, resScale: 1 }
  const layer = { ...createLayer('solid', comp), effects: [mask] }
  const scene = { ...comp, layers: [layer, sound, laterHalf] }
  const state = evaluateLayerRenderState(scene, layer, 0.5)
  const input = engine.targets.acquire(100, 100)
  const draw = (params: Record<string, PropertyValue>) => {
    const effect = { effectId: 'audio-spectrum', instanceId: 'fx', params: { audioLayer: 'sound', ...params } }
    const target = runStepsSync(engine.parts.spectra.render(input, effect, { state, drawn: scene, time: 0.5 }, 0))
    if (!target) return null
    const picture = read(target)
    engine.targets.release(target)
    return [10, 50].map((y) => pixelAt(picture, 50, y).map((value) => Math.round(value)))
  }
  expect(draw({ path: 'gone' })).toBeNull()
  expect(engine.frameIncomplete).toBe(false)
  // Silent dots lie on the line itself.
  const dots = { path: mask.id, displayStyle: 2, thickness: 5, frequencyBands: 33 }
  expect(draw(dots)).toEqual([
    [0, 0, 0, 0],
    [1, 0, 1, 1],
  ])
  expect(engine.frameIncomplete).toBe(true)
  await ensureAssetPcm('a', 'blob:a')
  engine.frameIncomplete = false
  expect(draw({ ...dots, compositeOnOriginal: 1 })![1]).toEqual([1, 0, 1, 1])
  expect(engine.frameIncomplete).toBe(false)
})
