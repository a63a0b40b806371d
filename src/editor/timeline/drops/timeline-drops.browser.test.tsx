import { afterAll, beforeAll, beforeEach, expect, it } from 'vitest'
import { page } from 'vitest/browser'
import { installEffectCatalogue } from '../../../render/effects/catalogue/builtin-effects.ts'
import { EFFECT_DRAG_TYPE, PROJECT_ITEM_DRAG_TYPE, type ProjectItemRef } from '../../kit/drag-data.ts'
import { mount, unmount } from '../../kit/testing/browser-input.ts'
import { ErrorDialogStore } from '../../services/feedback/error-dialog-store.ts'
import { StatusMessageStore } from '../../services/feedback/status-message.ts'
import { changeDocumentWithoutUndo } from '../../state/document-commit.ts'
import { editorStore } from '../../state/editor-store.ts'
import { actions, layerNamed, layerNames, openTestComp, testLayer } from '../../state/testing/test-store.ts'
import { timelineTracks } from '../element-markers.ts'
import { TimelinePanel } from '../timeline-panel.tsx'

const asset = (id: string) => ({ id, name: id, type: 'image' as const, width: 100, height: 50 })

function dragEvent(type: string, row: number, data: DataTransfer, init: DragEventInit = {}) {
  const rows = [...document.querySelectorAll('[data-layer-row]')]
  const clientY = (rows[row]?.getBoundingClientRect().top ?? rows.at(-1)!.getBoundingClientRect().bottom) + 2
  const options = { bubbles: true, cancelable: true, clientX: 700, clientY, dataTransfer: data, ...init }
  timelineTracks()!.dispatchEvent(new DragEvent(type, options))
}

function dataOf(type: string, value: unknown): DataTransfer {
  const data = new DataTransfer()
  data.setData(type, typeof value === 'string' ? value : JSON.stringify(value))
  return data
}

function drop(row: number, items: ProjectItemRef[], init?: DragEventInit) {
  dragEvent('drop', row, dataOf(PROJECT_ITEM_DRAG_TYPE, items), init)
}

afterAll(unmount)
beforeAll(async () => {
  installEffectCatalogue()
  await page.viewport(1200, 400)
})
beforeEach(() => {
  unmount()
  openTestComp(['a', 'b', 'c'].map((id) => testLayer('solid', id)))
  changeDocumentWithoutUndo((draft) => {
    draft.project.assets = [asset('one'), asset('two')]
  })
  mount(
    <div style={{ display: 'flex', height: 400 }}>
      <TimelinePanel />
    </div>,
  )
})

it('adds project items where they are dropped, in their order, as one step', () => {
  drop(2, [
    { kind: 'asset', id: 'one' },
    { kind: 'comp', id: 'comp' },
    { kind: 'asset', id: 'two' },
  ])
  expect(layerNames()).toEqual(['a', 'b', 'one', 'two', 'c'])
  expect(editorStore.getState().selectedLayerIds).toEqual(['one', 'two'].map((name) => layerNamed(name).id))
  actions.undo()
  expect(layerNames()).toEqual(['a', 'b', 'c'])
})

it('replaces the sources of the selected layers with Alt, by one item only', () => {
  drop(1, [{ kind: 'asset', id: 'one' }])
  const isTwo = () => JSON.stringify(layerNamed(editorStore.getState().selectedLayerIds[0]!).props).includes('two')
  drop(
    0,
    ['one', 'two'].map((id) => ({ kind: 'asset' as const, id })),
    { altKey: true },
  )
  expect([isTwo(), StatusMessageStore.get().message?.text]).toEqual([false, expect.stringContaining('only one')])
  drop(0, [{ kind: 'asset', id: 'two' }], { altKey: true })
  expect([isTwo(), layerNames().length]).toEqual([true, 4])
  actions.addAsset({ ...asset('film'), type: 'video' })
  drop(0, [{ kind: 'asset', id: 'film' }], { altKey: true })
  expect([isTwo(), StatusMessageStore.get().message?.text]).toEqual([
    true,
    expect.stringContaining('of their own kind'),
  ])
})

it('tells that a film dropped in place of another keeps its tracking', () => {
  for (const id of ['shaky', 'calm']) actions.addAsset({ ...asset(id), type: 'video' })
  drop(0, [{ kind: 'asset', id: 'shaky' }])
  const [layerId] = editorStore.getState().selectedLayerIds
  const message = () => StatusMessageStore.get().message?.text
  drop(0, [{ kind: 'asset', id: 'calm' }], { altKey: true })
  expect(message() ?? '').not.toContain('tracking')
  const settings = {
    point: { x: 9, y: 9 },
    trackSize: 9,
    searchSize: { x: 9, y: 9 },
    confidence: 0,
    quality: 'low',
  } as const
  actions.updateLayer(layerId!, ({ props }) => {
    const tracker = { id: 't', name: 'T', ...settings, samples: {}, rev: 0, samplesRev: 0 }
    if (props.type === 'video') props.video.tracking = { fps: 25, trackers: [tracker] }
  })
  drop(0, [{ kind: 'asset', id: 'shaky' }], { altKey: true })
  expect(message()).toContain('“shaky” keeps the tracking of the film before')
})

it('shows where items would go and which layer would get an effect', async () => {
  dragEvent('dragover', 1, dataOf(PROJECT_ITEM_DRAG_TYPE, []))
  await expect.poll(() => document.querySelector('[class*="dropLine"]')).not.toBeNull()
  dragEvent('dragleave', 1, new DataTransfer())
  dragEvent('dragover', 1, dataOf(EFFECT_DRAG_TYPE, 'glow'))
  await expect.poll(() => document.querySelector('.fx-drop-target [data-layer-id="b"]')).not.toBeNull()
  expect(document.querySelector('[class*="dropLine"]')).toBeNull()
})

it('adds an effect to all selected layers that take it, as one step', () => {
  const effects = () => ['a', 'b', 'c'].map((id) => layerNamed(id).effects.length)
  actions.updateLayer('b', (layer) => {
    layer.locked = true
  })
  dragEvent('drop', 1, dataOf(EFFECT_DRAG_TYPE, 'glow'))
  expect(effects()).toEqual([0, 0, 0])
  actions.selectLayers(['a', 'c'])
  dragEvent('drop', 2, dataOf(EFFECT_DRAG_TYPE, 'glow'))
  expect(effects()).toEqual([1, 0, 1])
  actions.undo()
  expect(effects()).toEqual([0, 0, 0])
})

it('imports the good ones of dropped files and tells which one is damaged', async () => {
  const canvas = new OffscreenCanvas(4, 2)
  canvas.getContext('2d')!.fillRect(0, 0, 4, 2)
  const data = new DataTransfer()
  data.items.add(new File(['no film at all'], 'broken.mp4', { type: 'video/mp4' }))
  data.items.add(
    new File([await canvas.convertToBlob()], 'a name with far more than 25 letters.png', { type: 'image/png' }),
  )
  dragEvent('drop', 1, data)
  await expect.poll(layerNames).toHaveLength(4)
  expect(layerNames()[1]).toBe('a name with far more than')
  expect(JSON.stringify(ErrorDialogStore.get())).toContain('broken.mp4')
  ErrorDialogStore.dismiss()
})
