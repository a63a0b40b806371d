import { isModifierKey } from '../kit/key-events.ts'
import { SpacePanState } from '../kit/space-pan-state.ts'
import { matchesShortcut } from '../commands/shortcuts.ts'
import type { ToolId } from '../state/editor-store-types.ts'
import { isTextEntryElement } from '../state/text-entry.ts'

const ZOOM_CONTROLS = ['Zoom level', 'Timeline zoom', 'Zoom in timeline', 'Zoom out timeline']
  .map((label) => `[aria-label="${label}"]`)
  .join()
const PRIMARY = 1
const MIDDLE = 4

/** Whether the input only pans or zooms a view, so that nothing is edited by it. */
export function isViewNavigationInput(event: Event, activeTool: ToolId): boolean {
  const { target } = event
  if (!(target instanceof Element)) return false
  if (target.closest(ZOOM_CONTROLS)) return true
  if (isTextEntryElement(target)) return false
  if (event instanceof KeyboardEvent) {
    const isBound = matchesShortcut(event, 'playback.toggle') || matchesShortcut(event, 'tools.hand')
    return isModifierKey(event) || isBound
  }
  const viewport = target.closest('[data-viewport-scroll]')
  if (!viewport && !target.closest('#timeline-tracks')) return false
  if (event instanceof WheelEvent) return true
  return event instanceof PointerEvent && isPan(event, activeTool, Boolean(viewport))
}

function isPan(event: PointerEvent, activeTool: ToolId, isInViewport: boolean): boolean {
  if (event.button === 1 || event.buttons & MIDDLE) return true
  const isPrimary = event.type === 'pointermove' ? Boolean(event.buttons & PRIMARY) : event.button === 0
  if (!isPrimary) return false
  const isInGraph = Boolean((event.target as Element).closest('[data-graph-editor]'))
  return SpacePanState.held || (activeTool === 'hand' && (isInViewport || isInGraph))
}
