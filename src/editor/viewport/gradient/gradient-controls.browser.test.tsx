import { afterEach, beforeAll, beforeEach, expect, it } from 'vitest'
import { defaultEffectParams } from '../../../document/effects/effect-definitions.ts'
import { EffectRegistry } from '../../../document/effects/effect-registry.ts'
import { staticProperty } from '../../../document/layers/layer-factory.ts'
import type { Paint, Vec2 } from '../../../document/records/value-types.ts'
import { installEffectCatalogue } from '../../../render/effects/catalogue/builtin-effects.ts'
import { mouse, unmount } from '../../kit/testing/browser-input.ts'
import { paintOfSlot } from '../../state/actions/paint.ts'
import { editorStore } from '../../state/editor-store.ts'
import { actions, layerNamed, openTestComp, testLayer } from '../../state/testing/test-store.ts'
import { compMouse, showOverlay } from '../testing/overlay-input.tsx'
import { GradientControls } from './gradient-controls.tsx'

beforeAll(installEffectCatalogue)
beforeEach(() => mouse.moveTo({ x: 5, y: 5 }))
afterEach(unmount)

const LINEAR: Paint = {
  type: 'linear',
  start: { x: 0, y: 0.5 },
  end: { x: 1, y: 0.5 },
  stops: [
    { pos: 0, color: { r: 0, g: 0, b: 0, a: 1 } },
    { pos: 1, color: { r: 1, g: 1, b: 1, a: 1 } },
  ],
}

/** 400 pixels wide and high, about a place in the composition. */
function square(id: string, position: Vec2) {
  const layer = testLayer('solid', id)
  layer.transform.position.value = position
  if (layer.props.type !== 'solid') throw new Error('No solid')
  layer.props.solid.size = { x: 400, y: 400 }
  layer.props.solid.colorPaint = structuredClone(LINEAR)
  return layer
}

const near = (x: number, y: number) => ({ x: expect.closeTo(x, 3), y: expect.closeTo(y, 3) })
const ends = (id: string) => {
  const { start, end } = paintOfSlot(layerNamed(id), 'color')!
  return [start, end]
}

it('places the ends for all selected layers, level with Shift, and draws a new gradient beside them', async () => {
  openTestComp([square('a', { x: 300, y: 500 }), square('b', { x: 700, y: 500 })])
  actions.selectLayers(['a', 'b'])
  editorStore.setState({ colorEditor: { layerId: 'a', prop: 'color' } })
  showOverlay(GradientControls)
  await compMouse.drag({ x: 500, y: 500 }, { x: 900, y: 540 }, 'Shift')
  expect(ends('a')).toEqual([near(0, 0.5), near(2, 0.5)])
  expect(ends('b')).toEqual([near(-1, 0.5), near(1, 0.5)])
  actions.undo()
  expect(ends('a')).toEqual([LINEAR.start, LINEAR.end])

  await compMouse.click({ x: 300, y: 400 })
  expect(ends('a')).toEqual([LINEAR.start, LINEAR.end])
  await compMouse.drag({ x: 200, y: 400 }, { x: 200, y: 600 })
  expect(ends('a')).toEqual([near(0.25, 0.25), near(0.25, 0.75)])
  actions.undo()
  expect(ends('a')).toEqual([LINEAR.start, LINEAR.end])
})

it('places the ends on the outline as path effects have changed it', async () => {
  const layer = testLayer('shape', 'a', {}, { shapeKind: 'rectangle', shapeSize: { x: 300, y: 300 } })
  layer.transform.position.value = { x: 300, y: 300 }
  if (layer.props.type === 'shape') layer.props.shape.fillPaint = structuredClone(LINEAR)
  const params = { ...defaultEffectParams(EffectRegistry.get('offset-path')!), amount: staticProperty(50) }
  openTestComp([{ ...layer, effects: [{ id: 'fx', effectId: 'offset-path', enabled: true, params }] }])
  actions.selectLayers(['a'])
  editorStore.setState({ colorEditor: { layerId: 'a', prop: 'fill' } })
  showOverlay(GradientControls)
  await compMouse.drag({ x: 500, y: 300 }, { x: 300, y: 500 })
  expect(paintOfSlot(layerNamed('a'), 'fill')).toMatchObject({ start: near(0, 0.5), end: near(0.5, 1) })
})

it('places the gradient of a Fill effect, unless the effect is off', async () => {
  const layer = square('a', { x: 500, y: 500 })
  const params = { ...defaultEffectParams(EffectRegistry.get('fill')!), fillType: staticProperty(2) }
  openTestComp([{ ...layer, effects: [{ id: 'fx', effectId: 'fill', enabled: true, params }] }])
  actions.selectLayers(['a'])
  const target = { layerId: 'a', effectPath: 'effects.fx.color', label: 'Color', paintFx: 'fx' }
  editorStore.setState({ colorEditor: target })
  showOverlay(GradientControls)
  await compMouse.drag({ x: 400, y: 400 }, { x: 600, y: 600 })
  const { start, end } = layerNamed('a').effects[0]!.params
  expect([start!.value, end!.value]).toEqual([near(0.25, 0.25), near(0.75, 0.75)])
  actions.updateLayer('a', ({ effects }) => {
    effects[0]!.enabled = false
  })
  await expect.poll(() => document.querySelector('[aria-label="Gradient controls"]')).toBeNull()
})
