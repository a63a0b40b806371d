import { useEffect, useRef, useState, type PointerEvent, type RefObject } from 'react'
import { isSameValue } from '../../../base/same-value.ts'
import { startDragSession, swallowNextClick } from '../../kit/drag-session.ts'
import { moveItem, selectItem, type EditDraft, type PseudoDraft } from './editor-draft.ts'
import type { PseudoDropPosition, PseudoItemRef, PseudoSubpanel } from './editor-items.ts'

const START_DISTANCE = 4
const SCROLL_MARGIN = 24
const SCROLL_STEP = 8

export interface ItemDrag {
  item: PseudoItemRef
  drop: PseudoDropPosition | null
}

/** From 0 at the element's top edge to 1 at its bottom edge. */
function heightWithin(element: Element, y: number): number {
  const { top, height } = element.getBoundingClientRect()
  return (y - top) / height
}

function dropOnHeader(subpanel: PseudoSubpanel, index: number, isCollapsed: boolean, height: number) {
  const { id, params } = subpanel
  const showsControls = !isCollapsed && params.length > 0
  if (height < (showsControls ? 0.5 : 0.3)) return { container: null, index }
  if (isCollapsed && height > 0.7) return { container: null, index: index + 1 }
  return { container: id, index: showsControls ? 0 : params.length }
}

function dropPositionAt(list: HTMLElement, draft: PseudoDraft, dragged: PseudoItemRef, x: number, y: number) {
  const under = document.elementFromPoint(x, y)
  if (!under || !list.contains(under)) return null
  const entry = under.closest<HTMLElement>('[data-top-index]')
  if (!entry) return { container: null, index: draft.items.length }
  const index = Number(entry.dataset['topIndex'])
  const item = draft.items[index]
  const part = under.closest<HTMLElement>('[data-part]')
  const beside = (element: Element, at: number) => (heightWithin(element, y) < 0.5 ? at : at + 1)
  if (dragged.kind === 'group' || item?.kind !== 'group' || !part)
    return { container: null, index: beside(entry, index) }
  if (part.dataset['part'] === 'header') {
    return dropOnHeader(item, index, draft.collapsed.has(item.id), heightWithin(part, y))
  }
  const isSlot = part.dataset['part'] === 'slot'
  return { container: item.id, index: isSlot ? 0 : beside(part, Number(part.dataset['index'])) }
}

function scrollNearEdges(list: HTMLElement, y: number) {
  const { top, bottom } = list.getBoundingClientRect()
  if (y < top + SCROLL_MARGIN) list.scrollTop -= SCROLL_STEP
  else if (y > bottom - SCROLL_MARGIN) list.scrollTop += SCROLL_STEP
}

/** After an edit that may build the row anew elsewhere. Meanwhile the list holds the focus, so that no key is lost. */
export function focusSelectedRow(list: HTMLElement) {
  list.focus()
  requestAnimationFrame(() => list.querySelector<HTMLElement>('[aria-current="true"]')?.focus())
}

/** Dragging the rows of the list; `press` is for their pointer-down. */
export function useItemDrag(listRef: RefObject<HTMLElement | null>, draft: PseudoDraft, edit: EditDraft) {
  const [drag, setDrag] = useState<ItemDrag | null>(null)
  const stop = useRef<() => void>(undefined)
  useEffect(() => () => stop.current?.(), [])

  function press({ button, pointerType, clientX, clientY }: PointerEvent, item: PseudoItemRef) {
    if (button !== 0 || pointerType === 'touch') return
    let running: ItemDrag | null = null
    stop.current?.()
    stop.current = startDragSession({
      move(x, y) {
        if (!running && Math.hypot(x - clientX, y - clientY) < START_DISTANCE) return
        if (!running) edit((present) => selectItem(present, item))
        scrollNearEdges(listRef.current!, y)
        const drop = dropPositionAt(listRef.current!, draft, item, x, y)
        if (running && isSameValue(running.drop, drop)) return
        running = { item, drop }
        setDrag(running)
      },
      drop() {
        if (!running) return
        const { drop } = running
        swallowNextClick()
        setDrag(null)
        if (drop) edit((present) => moveItem(present, item, drop))
        focusSelectedRow(listRef.current!)
      },
      cancel: () => setDrag(null),
    })
  }
  return { drag, press }
}
