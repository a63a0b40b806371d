import { beforeEach, expect, it, onTestFinished } from 'vitest'
import { setTextFrameMeasure } from '../../../document/evaluation/evaluation-context.ts'
import type { Vec2 } from '../../../document/records/value-types.ts'
import { actions, activeComp, layerNamed, openTestComp, testLayer } from '../../state/testing/test-store.ts'
import { alignLayers, distributeLayers, moveAnchorToBoxPoint } from './align-layers.ts'
import { fitLayersToComp, layerCompBounds } from './fit-layers.ts'

const boundsOf = (id: string) => layerCompBounds(activeComp(), layerNamed(id), 0)
const lefts = (...ids: string[]) => ids.map((id) => Math.round(boundsOf(id).minX))

/** Squares of 100 pixels, with their left sides at these places. */
function openSquares(places: Record<string, number>) {
  openTestComp(Object.keys(places).map((id) => testLayer('shape', id, {}, { shapeKind: 'rectangle' })))
  for (const [id, left] of Object.entries(places)) {
    actions.setPropertyValue(id, 'props.shape.size', { x: 100, y: 100 })
    actions.setPropertyValue(id, 'transform.position', { x: left + 50, y: 500 })
  }
  actions.selectLayers(Object.keys(places))
}

beforeEach(() => openSquares({ a: 0, b: 10, c: 50, d: 90 }))

it('aligns several layers to each other or to the frame, and one to the frame, in one undo step', () => {
  alignLayers('right')
  expect(lefts('a', 'b', 'c', 'd')).toEqual([90, 90, 90, 90])
  actions.undo()
  expect(lefts('a', 'b', 'c', 'd')).toEqual([0, 10, 50, 90])
  alignLayers('center-h', 'composition')
  expect(lefts('a', 'b')).toEqual([450, 450])
  actions.selectLayers(['a'])
  alignLayers('bottom', 'selection')
  expect(boundsOf('a').maxY).toBeCloseTo(1000)
})

it('aligns a layer and its child both, and leaves locked ones out', () => {
  actions.setLayerParent('a', 'c')
  actions.updateLayer('b', (layer) => (layer.locked = true))
  alignLayers('left', 'composition')
  expect(lefts('a', 'b', 'c', 'd')).toEqual([0, 10, 0, 0])
})

it('aligns texts by their lines, as larger ones have wider margins', () => {
  openTestComp([testLayer('text', 'headline'), testLayer('text', 'caption')])
  actions.selectLayers(['headline', 'caption'])
  const frames = {
    headline: { size: { x: 480, y: 200 }, lines: { x: 400, y: 120 } },
    caption: { size: { x: 120, y: 50 }, lines: { x: 100, y: 30 } },
  }
  setTextFrameMeasure((_comp, { id }) => frames[id as keyof typeof frames])
  onTestFinished(() => setTextFrameMeasure(null))
  alignLayers('left', 'composition')
  const middles = ['headline', 'caption'].map((id) => layerNamed(id).transform.position.value.x)
  expect(middles).toEqual([200, 50])
})

it('distributes the middles evenly', () => {
  distributeLayers('horizontal')
  expect(lefts('a', 'b', 'c', 'd')).toEqual([0, 30, 60, 90])
})

it('leaves out sounds and the camera, unless that is selected alone', () => {
  openSquares({ a: 600, b: 650, c: 700 })
  const others = [actions.addLayer('audio'), actions.addLayer('camera')]
  const before = others.map((id) => layerNamed(id))
  actions.selectLayers(['a', 'b', 'c', ...others])
  distributeLayers('horizontal')
  expect(lefts('a', 'b', 'c')).toEqual([600, 650, 700])
  alignLayers('left')
  expect(lefts('a', 'b', 'c')).toEqual([600, 600, 600])
  fitLayersToComp('both')
  expect(others.map((id) => layerNamed(id))).toEqual(before)
  actions.selectLayers([others[1]!])
  alignLayers('left')
  expect(layerNamed(others[1]!)).not.toEqual(before[1])
})

it('moves the anchor within the box and not the layer', () => {
  actions.setPropertyValue('a', 'transform.rotation', 30)
  const before = boundsOf('a')
  moveAnchorToBoxPoint({ x: 0, y: 1 })
  expect(layerNamed('a').transform.anchor.value as Vec2).toMatchObject({ x: -50, y: 50 })
  for (const [side, value] of Object.entries(boundsOf('a'))) expect(value).toBeCloseTo(before[side as 'minX'])
})

it('leaves a connector alone', () => {
  openTestComp([testLayer('connector', 'line')])
  actions.selectLayers(['line'])
  const before = layerNamed('line')
  alignLayers('left', 'composition')
  expect(layerNamed('line')).toBe(before)
})
