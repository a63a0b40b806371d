import { afterEach, beforeAll, beforeEach, expect, it } from 'vitest'
import { userEvent } from 'vitest/browser'
import { defaultEffectParams } from '../../../document/effects/effect-definitions.ts'
import { EffectRegistry } from '../../../document/effects/effect-registry.ts'
import type { Layer } from '../../../document/records/layer-types.ts'
import { installEffectCatalogue } from '../../../render/effects/catalogue/builtin-effects.ts'
import { mouse, unmount } from '../../kit/testing/browser-input.ts'
import { editorStore } from '../../state/editor-store.ts'
import { installScopeTracker } from '../../state/selection-scope.ts'
import { actions, layerNamed, openTestComp, testLayer } from '../../state/testing/test-store.ts'
import { compMouse, showOverlay } from '../testing/overlay-input.tsx'
import { MeshWarpControls } from './mesh-warp-controls.tsx'

beforeAll(() => {
  installEffectCatalogue()
  installScopeTracker()
})
beforeEach(() => mouse.moveTo({ x: 5, y: 5 }))
afterEach(unmount)

/** Three by three cells of 200 pixels, from (200, 200) to (800, 800) in the composition. */
function open(members: Partial<Layer> = {}) {
  const params = defaultEffectParams(EffectRegistry.get('mesh-warp')!)
  const effect = { id: 'fx', effectId: 'mesh-warp', enabled: true, params }
  const solid = testLayer('solid', 'solid', { effects: [effect], ...members })
  if (solid.props.type === 'solid') solid.props.solid.size = { x: 600, y: 600 }
  openTestComp([solid])
  editorStore.setState({ selectedLayerIds: ['solid'], selectedEffectIds: ['fx'] })
  showOverlay(MeshWarpControls)
}

const params = () => layerNamed('solid').effects[0]!.params
const valueOf = (id: string) => params()[id]?.value
const near = (x: number, y: number) => ({ x: expect.closeTo(x, 3), y: expect.closeTo(y, 3) })
const selected = () =>
  [...document.querySelectorAll('[data-mesh-point][data-selected="true"]')].map((point) =>
    point.getAttribute('data-mesh-point'),
  )
const handles = () => document.querySelectorAll('[data-mesh-handle]').length
const at = (col: number, row: number) => ({ x: 200 + 200 * col, y: 200 + 200 * row })

it('keeps the area of the layer for the grid, which is no edit', () => {
  open()
  expect(valueOf('meshData')).toEqual({ x: -300, y: -300, w: 600, h: 600 })
  const { project } = editorStore.getState()
  actions.undo()
  expect(editorStore.getState().project).toBe(project)
})

it('selects points, whose handles lead to their neighbours, without changing them', async () => {
  open()
  const before = Object.keys(params())
  await compMouse.click(at(0, 0))
  expect([selected(), handles()]).toEqual([['0,0'], 2])
  await compMouse.click(at(1, 0))
  expect([selected(), handles()]).toEqual([['0,1'], 3])
  await compMouse.click(at(1, 1), 'Shift')
  expect([selected(), handles()]).toEqual([['0,1', '1,1'], 7])
  await compMouse.click({ x: 500, y: 500 })
  expect(selected()).toEqual([])
  await compMouse.drag({ x: 100, y: 100 }, { x: 420, y: 420 })
  expect(selected()).toEqual(['0,0', '0,1', '1,0', '1,1'])
  expect(Object.keys(params())).toEqual(before)
})

it('moves selected points in one step, and resets them with the delete key', async () => {
  open()
  await compMouse.click(at(1, 1))
  await compMouse.click(at(2, 1), 'Shift')
  await compMouse.drag(at(1, 1), { x: 440, y: 430 })
  expect([valueOf('mv_1_1'), valueOf('mv_1_2')]).toEqual([near(-60, -70), near(140, -70)])
  actions.undo()
  expect(valueOf('mv_1_1')).toBeUndefined()
  await compMouse.drag(at(1, 1), { x: 440, y: 430 }, 'Shift')
  expect(valueOf('mv_1_1')).toEqual(near(-60, -100))
  await userEvent.keyboard('{Delete}')
  expect([valueOf('mv_1_1'), valueOf('mv_1_2'), selected()]).toEqual([undefined, undefined, ['1,1', '1,2']])
})

it('turns a handle with the one across, until Alt parts them', async () => {
  open()
  await compMouse.click(at(1, 1))
  const right = { x: 400 + 200 / 3, y: 400 }
  await compMouse.drag(right, { x: right.x, y: 460 })
  expect([valueOf('mh_1_1_0'), valueOf('mh_1_1_2')]).toEqual([near(200 / 3, 60), near(-200 / 3, -60)])
  await compMouse.drag({ x: right.x, y: 460 }, { x: right.x, y: 500 }, 'Alt')
  expect([valueOf('mh_1_1_0'), valueOf('mh_1_1_2')]).toEqual([near(200 / 3, 100), near(-200 / 3, -60)])
  await compMouse.drag({ x: right.x, y: 500 }, { x: right.x, y: 400 })
  expect([valueOf('mh_1_1_0'), valueOf('mh_1_1_2')]).toEqual([near(200 / 3, 0), near(-200 / 3, -60)])
})

it('leaves the picture to a drawing tool, except for the points', async () => {
  open()
  editorStore.setState({ activeTool: 'pen' })
  await expect.poll(() => document.elementFromPoint(40 + 250, 30 + 250)?.closest('[data-fx-overlay]')).toBeNull()
  await compMouse.click(at(1, 1))
  expect(selected()).toEqual(['1,1'])
})

it.each<[string, Partial<Layer>]>([
  ['hidden', { visible: false }],
  ['locked', { locked: true }],
])('shows nothing on a layer that is %s', (_, members) => {
  open(members)
  expect(document.querySelector('[data-mesh-point]')).toBeNull()
})
