import { useEffect, useRef, useState, type PointerEvent as ReactPointerEvent, type RefObject } from 'react'
import { beginPanelDockDrag } from '../../services/docking/dock-drag.ts'
import { inspectorSectionPanelId, type InspectorSectionId } from '../../state/dock/dock-panels.ts'
import type { SectionDropTarget } from './section-order.ts'

const START_DISTANCE = 4
/** Farther outside than this the section leaves the inspector. */
const LEAVE_DISTANCE = 24

interface SectionDrag {
  id: InspectorSectionId
  target: SectionDropTarget | null
}

function isOutside({ clientX, clientY }: PointerEvent, panel: Element): boolean {
  const { left, right, top, bottom } = panel.getBoundingClientRect()
  return (
    clientX < left - LEAVE_DISTANCE ||
    clientX > right + LEAVE_DISTANCE ||
    clientY < top - LEAVE_DISTANCE ||
    clientY > bottom + LEAVE_DISTANCE
  )
}

function targetAt(y: number, panel: Element): SectionDropTarget {
  for (const section of panel.querySelectorAll<HTMLElement>('[data-panel-id]')) {
    const { top, height } = section.getBoundingClientRect()
    if (y < top + height / 2) return section.dataset['panelId'] as InspectorSectionId
  }
  return '__end'
}

/** Sections are reordered by their headers, or dragged out to become panels of their own. */
export function useSectionDrag(
  panelRef: RefObject<HTMLElement | null>,
  onDrop: (id: InspectorSectionId, target: SectionDropTarget) => void,
) {
  const [drag, setDrag] = useState<SectionDrag | null>(null)
  const swallowsClick = useRef(false)
  const watchers = useRef<AbortController | null>(null)
  useEffect(() => () => watchers.current?.abort(), [])

  function press(event: ReactPointerEvent, id: InspectorSectionId) {
    if (event.button !== 0) return
    const start = { x: event.clientX, y: event.clientY }
    let target: SectionDropTarget | null = null
    swallowsClick.current = false
    watchers.current?.abort()
    const { signal } = (watchers.current = new AbortController())

    function end() {
      watchers.current?.abort()
      setDrag(null)
    }
    function move(moved: PointerEvent) {
      const panel = panelRef.current
      if (!panel) return
      const distance = Math.hypot(moved.clientX - start.x, moved.clientY - start.y)
      if (!swallowsClick.current && distance < START_DISTANCE) return
      swallowsClick.current = true
      if (isOutside(moved, panel)) {
        end()
        swallowsClick.current = false
        beginPanelDockDrag(inspectorSectionPanelId(id), moved.clientX, moved.clientY, true)
        return
      }
      target = targetAt(moved.clientY, panel)
      setDrag({ id, target })
    }
    window.addEventListener('pointermove', move, { signal })
    window.addEventListener('pointercancel', end, { signal })
    window.addEventListener(
      'pointerup',
      () => {
        end()
        if (target) onDrop(id, target)
      },
      { signal },
    )
  }

  /** Whether a click is the end of a drag. */
  function isDragClick(): boolean {
    const wasDragged = swallowsClick.current
    swallowsClick.current = false
    return wasDragged
  }
  return { drag, press, isDragClick }
}
