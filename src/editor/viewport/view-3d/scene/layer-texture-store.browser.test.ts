/*
 * Counts which layers a LayerTextureStore paints, with a stub painter that records ids in place of
 * drawing. paintedAfter empties that record, makes a change, requests every layer through sync and
 * lets the faked timers run. The store also calls sync after each new picture, as a view would, so
 * a key that never settled would show up as extra paints.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { createComposition } from '../../../../document/layers/layer-factory.ts'
import { editorStore } from '../../../state/editor-store.ts'
import { actions, activeComp, layerNamed, openTestComp, testLayer } from '../../../state/testing/test-store.ts'
import { LayerTextureStore } from './layer-texture-store.ts'

const box = { center: { x: 0, y: 0 }, size: { x: 8, y: 8 } }
let painted: string[]
let isComplete: boolean
let sourceReady: () => void
let store: LayerTextureStore

beforeEach(() => {
  // Only the retry timers are faked. Promises stay real, and the store's queue runs on them.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  isComplete = true
  const source = new OffscreenCanvas(8, 8)
  source.getContext('2d')
  store = new LayerTextureStore({
    createPainter(onSourceReady) {
      sourceReady = onSourceReady
      return {
        paint({ layer }) {
          painted.push(layer.id)
          return Promise.resolve({ source, toPicture: [1, 0, 0, 1, 0, 0], isComplete })
        },
        dispose() {},
      }
    },
    onUpdate: sync,
    nextTurn: () => Promise.resolve(),
  })
})

afterEach(() => {
  store.dispose()
  vi.useRealTimers()
})

function sync() {
  const { project, currentTime: time } = editorStore.getState()
  for (const layer of activeComp().layers) store.request(layer.id, { project, comp: activeComp(), layer, time, box })
}

/** The layers that are painted within some time after a change. */
async function paintedAfter(change: () => void, waitMs = 0): Promise<string[]> {
  painted = []
  change()
  sync()
  // Even a wait of 0 is needed, since it lets the store's pending promises settle.
  await vi.advanceTimersByTimeAsync(waitMs)
  return painted
}

it('paints a layer anew only when what it shows has changed', async () => {
  const inner = { ...createComposition(), id: 'inner' }
  openTestComp([testLayer('shape', 'shape'), testLayer('precomp', 'nested', {}, { compId: 'inner' })])
  const setInner = (comp: typeof inner) =>
    editorStore.setState({ project: { ...editorStore.getState().project, compositions: [activeComp(), comp] } })
  expect(await paintedAfter(() => setInner(inner))).toEqual(['shape', 'nested'])
  expect(await paintedAfter(() => actions.setPropertyValue('shape', 'transform.rotation', 30))).toEqual([])
  expect(layerNamed('shape').transform.rotation.value).toBe(30)
  const fill = { r: 0, g: 1, b: 0, a: 1 }
  expect(await paintedAfter(() => actions.setPropertyValue('shape', 'props.shape.fill', fill))).toEqual(['shape'])
  // A new time reaches the nested composition but not the shape, which has no keyframes.
  expect(await paintedAfter(() => actions.setTime(1))).toEqual(['nested'])
  expect(await paintedAfter(() => setInner({ ...inner, layers: [testLayer('solid', 'new')] }))).toEqual(['nested'])
  // With the nested layer as its matte, the shape must follow changes inside that composition too.
  await paintedAfter(() => actions.setLayersMatte(['shape'], 'nested'))
  expect(await paintedAfter(() => setInner(inner))).toEqual(['shape', 'nested'])
})

it('tries an incomplete picture ever more seldom, gives up, and paints it when its source arrives', async () => {
  openTestComp([testLayer('image', 'late')])
  isComplete = false
  // Tries come at 0, 150 and 450 ms; the fourth would come at 1050.
  expect(await paintedAfter(() => {}, 500)).toHaveLength(3)
  // The eight delays add up to 10,250 ms, so this outlasts the ninth and last try.
  await paintedAfter(() => {}, 20_000)
  expect(await paintedAfter(() => {}, 60_000)).toEqual([])
  isComplete = true
  expect(await paintedAfter(sourceReady, 60_000)).toEqual(['late'])
})
