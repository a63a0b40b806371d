import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { PROJECT_ITEM_DRAG_TYPE, setProjectItemDrag, type ProjectItemRef } from '../../kit/drag-data.ts'
import { mount, unmount } from '../../kit/testing/browser-input.ts'
import { editorStore } from '../../state/editor-store.ts'
import { activeComp, openTestComp } from '../../state/testing/test-store.ts'
import { ViewportPanel } from '../viewport-panel.tsx'

const state = () => editorStore.getState()
const frame = () => document.querySelector('.checkerboard')!
const boxes = () => document.querySelectorAll('[data-project-drop-bounds]').length

/** Answers whether the drop would be taken. */
function send(type: string, items: readonly ProjectItemRef[], x: number, y: number): string {
  const { left, top, width } = frame().getBoundingClientRect()
  const scale = width / activeComp().width
  const dataTransfer = new DataTransfer()
  dataTransfer.setData(PROJECT_ITEM_DRAG_TYPE, JSON.stringify(items))
  setProjectItemDrag(items)
  const at = { clientX: left + x * scale, clientY: top + y * scale }
  const event = new DragEvent(type, { ...at, dataTransfer, bubbles: true, cancelable: true })
  frame().dispatchEvent(event)
  return event.defaultPrevented ? 'taken' : 'left'
}

beforeEach(async () => {
  openTestComp([], { width: 800, height: 400 })
  state().addAsset({ id: 'a', name: 'a', type: 'image', width: 100, height: 50 })
  state().addAsset({ id: 'b', name: 'b', type: 'image', width: 99, height: 51 })
  mount(
    <div style={{ position: 'absolute', inset: 0, width: 412, height: 300 }}>
      <ViewportPanel />
    </div>,
  )
  await vi.waitUntil(() => frame().getBoundingClientRect().width > 300)
})
afterEach(unmount)

it('makes layers of dragged items where they are dropped, on whole pixels, in one undo step', async () => {
  const items = ['a', 'gone', 'b'].map((id) => ({ kind: 'asset' as const, id }))
  expect(send('dragover', items, 200, 100)).toBe('taken')
  await vi.waitFor(() => expect(boxes()).toBe(2))
  send('drop', items, 200, 100)
  await vi.waitFor(() => expect(boxes()).toBe(0))
  const { layers } = activeComp()
  expect(layers.map(({ name }) => name)).toEqual(['a', 'b'])
  expect(state().selectedLayerIds).toEqual(layers.map(({ id }) => id))
  expect(layers.map(({ transform }) => transform.position.value)).toEqual([
    { x: 200, y: 100 },
    { x: 200.5, y: 100.5 },
  ])
  state().undo()
  expect(activeComp().layers).toEqual([])
})

it('takes nothing that would hold itself, and nothing while something plays', async () => {
  const self = [{ kind: 'comp' as const, id: activeComp().id }]
  send('dragover', self, 200, 100)
  send('drop', self, 200, 100)
  expect([boxes(), activeComp().layers.length]).toEqual([0, 0])
  state().setPlaying(true)
  await vi.waitFor(() => expect(send('dragover', [{ kind: 'asset', id: 'a' }], 200, 100)).toBe('left'))
  state().setPlaying(false)
})
