import { beforeEach, expect, it } from 'vitest'
import { staticProperty } from '../../../document/layers/layer-factory.ts'
import { layerWorldMatrix } from '../../../document/layers/layer-matrices.ts'
import { findActiveLayer, getActiveComp } from '../../state/document-lookups.ts'
import { editorStore } from '../../state/editor-store.ts'
import { fitLayersToComp, flipLayers, layerCompBounds } from './fit-layers.ts'

const store = () => editorStore.getState()
const layerOf = (id: string) => findActiveLayer(store().project, id)!
const boundsOf = (id: string) => layerCompBounds(getActiveComp(store().project)!, layerOf(id), 0)

let id: string
beforeEach(() => {
  store().newProject()
  id = store().addLayer('shape')
  store().setPropertyValue(id, 'props.shape.size', { x: 100, y: 50 })
  store().setPropertyValue(id, 'transform.position', { x: 300, y: 200 })
})

it('fits layers to the frame in one undo step, also turned ones inside a scaled parent', () => {
  const parent = store().addLayer('shape', { nullLayer: true })
  store().setPropertyValue(parent, 'transform.scale', { x: 50, y: 50 })
  store().setLayerParent(id, parent)
  store().setPropertyValue(id, 'transform.rotation', 90)
  const before = layerOf(id)
  fitLayersToComp('both', [id])
  const { minX, minY, maxX, maxY } = boundsOf(id)
  expect([minX, minY]).toEqual([expect.closeTo(0, 0), expect.closeTo(0, 0)])
  expect([maxX / 1920, maxY / 1080]).toEqual([expect.closeTo(1, 2), expect.closeTo(1, 2)])
  store().undo()
  expect(layerOf(id)).toEqual(before)
})

it('keeps the proportions and the height when it fits the width, and flips back to the same', () => {
  fitLayersToComp('width', [id])
  expect(layerOf(id).transform.scale.value).toEqual({ x: expect.closeTo(1920), y: expect.closeTo(1920) })
  expect(layerOf(id).transform.position.value).toEqual({ x: expect.closeTo(960), y: 200 })
  const { scale } = layerOf(id).transform
  flipLayers('horizontal', [id])
  expect(layerOf(id).transform.scale.value).toMatchObject({ x: expect.closeTo(-1920) })
  flipLayers('horizontal', [id])
  expect(layerOf(id).transform.scale).toEqual(scale)
})

it('fits a child as well as its parent, and flips both as one', () => {
  const parent = store().addLayer('shape')
  store().setPropertyValue(parent, 'props.shape.size', { x: 400, y: 300 })
  store().setLayerParent(id, parent)
  fitLayersToComp('width', [id, parent])
  for (const each of [id, parent]) {
    expect(boundsOf(each)).toMatchObject({ minX: expect.closeTo(0, 0), maxX: expect.closeTo(1920, 0) })
  }
  const mirrored = () => [id, parent].map((each) => Math.sign(layerOf(each).transform.scale.value.x))
  flipLayers('horizontal', [id, parent])
  expect(mirrored()).toEqual([1, -1])
})

it.each([
  ['a photo with a gentle push as a whole', [100, 125], [-100, -125]],
  ['a layer that pops up as a whole', [0, 110, 100], [-0, -110, -100]],
  ['what turns round from here on at the playhead only', [100, 100], [-100, 100]],
  ['what turns over anyway at the playhead only', [100, -100], [-100, -100]],
])('flips %s', (_case, values, flipped) => {
  for (const [time, x] of values.entries()) store().addOrUpdateKeyframe(id, 'transform.scale', time, { x, y: 100 })
  flipLayers('horizontal', [id])
  const { keyframes } = layerOf(id).transform.scale
  expect(keyframes.map(({ value }) => value)).toEqual(flipped.map((x) => ({ x, y: 100 })))
})

it('mirrors a banner that unrolls as a whole', () => {
  for (const [time, y] of [0, 110, 100].entries()) {
    store().addOrUpdateKeyframe(id, 'transform.scale', time, { x: 100, y })
  }
  flipLayers('horizontal', [id])
  expect(layerOf(id).transform.scale.keyframes.map(({ value }) => value.x)).toEqual([-100, -100, -100])
})

it('mirrors a layer that grows by itself or with music as a whole', () => {
  store().addModifier(id, 'transform.scale', 'time')
  const [growth] = layerOf(id).transform.scale.modifiers!
  store().updateModifier(id, 'transform.scale', growth!.id, { multiplier: staticProperty(10) })
  flipLayers('horizontal', [id])
  const matrix = layerWorldMatrix(getActiveComp(store().project)!, layerOf(id), 2, null, true)
  expect([matrix[0], matrix[5]]).toEqual([expect.closeTo(-1.2), expect.closeTo(1.2)])
})
