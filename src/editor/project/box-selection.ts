import { createStore, type ReadableStore } from '../../base/observable-store.ts'
import { startDragAutoScroll } from '../kit/drag-auto-scroll.ts'
import { swallowNextClick } from '../kit/drag-session.ts'
import type { Rect } from '../../document/records/value-types.ts'
import { ProjectPanelStore, selectItems } from './panel-state.ts'

const THRESHOLD = 3

const store = createStore<{ box: Rect | null }>({ box: null })
/** In pixels of the list's content. */
export const SelectionBoxStore: ReadableStore<{ box: Rect | null }> = store

/** Selects the lines that a rectangle touches, dragged from the list's empty space. */
export function startBoxSelection(press: PointerEvent, list: HTMLElement): void {
  const watchers = new AbortController()
  const { signal } = watchers
  const base = press.shiftKey || press.ctrlKey || press.metaKey ? ProjectPanelStore.get().selectedIds : []
  const contentPoint = ({ clientX, clientY }: MouseEvent) => {
    const { left, top } = list.getBoundingClientRect()
    return { x: clientX - left + list.scrollLeft, y: clientY - top + list.scrollTop }
  }
  const from = contentPoint(press)
  let pointer: MouseEvent = press
  let hasMoved = false
  const scroll = startDragAutoScroll(list, select, { axes: 'y' })

  function select() {
    const point = contentPoint(pointer)
    const x = Math.min(list.clientWidth, Math.max(0, point.x))
    const y = Math.min(list.scrollHeight, Math.max(0, point.y))
    const box = { x: Math.min(from.x, x), y: Math.min(from.y, y), w: Math.abs(x - from.x), h: Math.abs(y - from.y) }
    store.set({ box })
    const lines = [...list.querySelectorAll<HTMLElement>('[data-project-item]')]
    const hits = lines.filter(
      ({ offsetTop, offsetHeight }) => offsetTop < box.y + box.h && offsetTop + offsetHeight > box.y,
    )
    selectItems([...base, ...hits.map((line) => line.dataset['projectItem']!)])
  }

  function move(event: PointerEvent) {
    pointer = event
    const distance = Math.max(Math.abs(event.clientX - press.clientX), Math.abs(event.clientY - press.clientY))
    hasMoved ||= distance >= THRESHOLD
    if (!hasMoved) return
    select()
    scroll.update(event.clientX, event.clientY)
  }

  function end() {
    watchers.abort()
    scroll.stop()
    store.set({ box: null })
    if (hasMoved) swallowNextClick()
  }

  window.addEventListener('pointermove', move, { signal })
  window.addEventListener('pointerup', end, { signal })
  window.addEventListener('pointercancel', end, { signal })
}
