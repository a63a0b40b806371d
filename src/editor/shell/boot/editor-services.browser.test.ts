import { afterAll, beforeAll, beforeEach, expect, it, vi } from 'vitest'
import { createMemorySettings, replaceSettingsStorage } from '../../../base/settings-storage.ts'
import { defaultEffectParams } from '../../../document/effects/effect-definitions.ts'
import { EffectRegistry } from '../../../document/effects/effect-registry.ts'
import { installEffectCatalogue } from '../../../render/effects/catalogue/builtin-effects.ts'
import { unmount } from '../../kit/testing/browser-input.ts'
import { SavedFileStore } from '../../services/feedback/saved-file.ts'
import { DockStore } from '../../state/dock/dock-store.ts'
import { isViewportVisible } from '../../state/dock/viewport-visibility.ts'
import { actions, layerNamed, openTestComp, testLayer } from '../../state/testing/test-store.ts'
import { editorStore } from '../../state/editor-store.ts'
import { mountRows, pointAt } from '../../timeline/layers/testing/rows-fixture.tsx'
import { startEditorServices } from './editor-services.ts'

const restoreSettings = replaceSettingsStorage(createMemorySettings())
let end = () => {}
beforeAll(() => {
  installEffectCatalogue()
  end = startEditorServices()
})
afterAll(() => {
  end()
  DockStore.applyDefault()
  restoreSettings()
})

const isRefused = (event: Event, target: EventTarget = document.body) => !target.dispatchEvent(event)
const options = { bubbles: true, cancelable: true }

it('keeps browser habits out of the page', () => {
  const files = new DataTransfer()
  files.items.add(new File([''], 'scene.qvel'))
  const text = new DataTransfer()
  text.setData('text/plain', 'scene')
  expect([
    isRefused(new WheelEvent('wheel', { ...options, ctrlKey: true })),
    isRefused(new WheelEvent('wheel', options)),
    isRefused(new KeyboardEvent('keydown', { ...options, ctrlKey: true, key: '=' })),
    isRefused(new MouseEvent('mousedown', { ...options, button: 1 })),
    isRefused(new MouseEvent('mousedown', options)),
    isRefused(new DragEvent('drop', { ...options, dataTransfer: files })),
    isRefused(new DragEvent('drop', { ...options, dataTransfer: text })),
  ]).toEqual([true, false, true, true, false, true, false])
})

it('has the browser ask before unsaved work is left', () => {
  const isHeld = () => isRefused(new Event('beforeunload', options), window)
  SavedFileStore.resetSavedFile(editorStore.getState().docVersion)
  expect(isHeld()).toBe(false)
  openTestComp([testLayer('solid', 'A')])
  actions.renameLayer('A', 'B')
  expect(isHeld()).toBe(true)
})

it.each([
  ['darwin', 3],
  ['linux', 2],
])('on %s leaves %i of three layers selected after a press with Ctrl on the bar of one', async (platform, count) => {
  vi.stubGlobal('quorvel', { platform })
  openTestComp(['A', 'B', 'C'].map((name) => testLayer('solid', name)))
  actions.selectLayers(['A', 'B', 'C'])
  await mountRows()
  const { x, y } = pointAt('B', 1)
  const press = { ...options, clientX: x, clientY: y, pointerId: 1 }
  document.elementFromPoint(x, y)!.dispatchEvent(new PointerEvent('pointerdown', { ...press, ctrlKey: true }))
  expect(editorStore.getState().selectedLayerIds).toHaveLength(count)
  window.dispatchEvent(new PointerEvent('pointerup', press))
  unmount()
  vi.unstubAllGlobals()
})

beforeEach(() => {
  openTestComp([testLayer('solid', 'A')])
  DockStore.setRootSize(1892, 1012)
  DockStore.applyDefault()
  DockStore.drop('view3d', { kind: 'group', groupId: 'g-viewport', zone: 'center' })
})

it.each<[string, () => void, boolean]>([
  ['a tool of the composition', () => actions.setActiveTool('pen'), true],
  ['the hand', () => actions.setActiveTool('hand'), false],
  ['cropping', () => actions.setCompCrop({ x: 0, y: 0, w: 10, h: 10 }), true],
  ['choosing a colour', () => actions.openColorEditor('A', 'fill'), true],
  ['selecting a layer', () => actions.selectLayers(['A']), false],
])('shows the composition for %s: %#', (_what, act, isShown) => {
  expect(isViewportVisible()).toBe(false)
  act()
  expect(isViewportVisible()).toBe(isShown)
})

it('shows the composition for effects with a point in it', () => {
  actions.selectLayers(['A'])
  const select = (effectId: string) => {
    actions.addEffect('A', effectId, defaultEffectParams(EffectRegistry.get(effectId)!))
    actions.selectEffects([])
    DockStore.openPanel('view3d')
    actions.selectEffects([layerNamed('A').effects.find((effect) => effect.effectId === effectId)!.id])
    return isViewportVisible()
  }
  expect([select('gaussian-blur'), select('lens-blur'), select('bulge')]).toEqual([false, true, true])
  DockStore.openPanel('view3d')
  actions.selectEffects([])
  expect(isViewportVisible()).toBe(false)
})
