import { expect, it } from 'vitest'
import { transformPoint3 } from '../../../document/geometry/matrix-math.ts'
import { staticProperty } from '../../../document/layers/layer-factory.ts'
import { layerWorldMatrix } from '../../../document/layers/layer-matrices.ts'
import { setLayer3D } from '../../../document/layers/three-d-values.ts'
import type { TextProps } from '../../../document/records/layer-types.ts'
import type { PathValue } from '../../../document/records/value-types.ts'
import { editorStore } from '../../state/editor-store.ts'
import { activeComp, layerNamed, openTestComp, testLayer } from '../../state/testing/test-store.ts'
import { createBoxResize } from './box-resize.ts'

const textOf = ({ props }: { props: object }) => (props as { text: TextProps }).text

function topLeftCorner() {
  const layer = layerNamed('title')
  const { x, y } = textOf(layer).boxSize!.value
  return transformPoint3(layerWorldMatrix(activeComp(), layer, 0, null), { x: -x / 2, y: -y / 2, z: 0 })
}

it('leaves the opposite corner of a text in space where it is', () => {
  const layer = testLayer('text', 'title')
  textOf(layer).boxSize = staticProperty({ x: 400, y: 300 })
  setLayer3D(layer, true)
  layer.transform.yRotation = staticProperty(40)
  openTestComp([layer])
  const { x, y, z } = topLeftCorner()
  const scene = { comp: activeComp(), project: editorStore.getState().project, time: 0 }
  const drag = createBoxResize(scene as Parameters<typeof createBoxResize>[0], layerNamed('title'), { x: 1, y: 1 })!
  drag.update({ point: { x: 760, y: 720 }, shiftKey: false } as Parameters<typeof drag.update>[0])
  expect(textOf(layerNamed('title')).boxSize!.value.x).toBeGreaterThan(450)
  expect(topLeftCorner()).toEqual({ x: expect.closeTo(x), y: expect.closeTo(y), z: expect.closeTo(z) })
})

it('leaves a title at rest where it came in, whose box is resized later', () => {
  const layer = testLayer('text', 'title')
  textOf(layer).boxSize = staticProperty({ x: 400, y: 300 })
  layer.transform.position.keyframes = [
    { id: 'k0', time: 0, value: { x: -300, y: 540 }, easing: 'linear' },
    { id: 'k1', time: 1, value: { x: 960, y: 540 }, easing: 'linear' },
  ]
  openTestComp([layer])
  const scene = { comp: activeComp(), project: editorStore.getState().project, time: 3 }
  const drag = createBoxResize(scene as Parameters<typeof createBoxResize>[0], layerNamed('title'), { x: 1, y: 0 })!
  for (const x of [1200, 1260])
    drag.update({ point: { x, y: 540 }, shiftKey: false } as Parameters<typeof drag.update>[0])
  expect(textOf(layerNamed('title')).boxSize!.value).toEqual({ x: 500, y: 300 })
  const { keyframes } = layerNamed('title').transform.position
  expect(keyframes.map(({ time, value }) => [time, value])).toEqual([
    [0, { x: -250, y: 540 }],
    [1, { x: 1010, y: 540 }],
  ])
})

it.each([
  ['its own', undefined],
  ["a formula's", [{ id: 'm', type: 'formula', expression: '[700, 300]' }]],
])('leaves the left edge, masks and children of a text where they are, whose place is %s', (_, modifiers) => {
  const title = testLayer('text', 'title')
  textOf(title).boxSize = staticProperty({ x: 400, y: 300 })
  Object.assign(title.transform.position, { modifiers })
  const badge = testLayer('solid', 'badge')
  Object.assign(badge, { parentId: 'title' })
  badge.transform.position.value = { x: -220, y: 0 }
  const corner = { p: { x: -150, y: 20 }, in: { x: 0, y: 0 }, out: { x: 0, y: 0 } }
  const path = staticProperty({ closed: true, vertices: [corner] })
  title.effects = [{ id: 'm', effectId: 'mask', enabled: true, params: { path } }]
  openTestComp([badge, title])
  const points = () => {
    const matrix = layerWorldMatrix(activeComp(), layerNamed('title'), 0, null)
    const { vertices } = layerNamed('title').effects[0]!.params['path']!.value as PathValue
    const masked = { ...vertices[0]!.p, z: 0 }
    const child = layerWorldMatrix(activeComp(), layerNamed('badge'), 0, null)
    return [topLeftCorner(), transformPoint3(matrix, masked), transformPoint3(child, { x: 0, y: 0, z: 0 })]
  }
  const before = points()
  const scene = { comp: activeComp(), project: editorStore.getState().project, time: 0 }
  const drag = createBoxResize(scene as Parameters<typeof createBoxResize>[0], layerNamed('title'), { x: 1, y: 0 })!
  for (const x of [1300, 1400])
    drag.update({ point: { x, y: 540 }, shiftKey: false } as Parameters<typeof drag.update>[0])
  expect(textOf(layerNamed('title')).boxSize!.value.x).toBeGreaterThan(600)
  expect(points()).toEqual(before)
})
