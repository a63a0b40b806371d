import { createStore } from '../../../base/observable-store.ts'
import type { DockDropTarget } from './dock-layout.ts'
import type { DockPanelId } from './dock-panels.ts'

/** In pixels of the window. */
export interface DockRect {
  left: number
  top: number
  width: number
  height: number
}

interface DockDragState {
  /** The dragged panel; null while no drag runs. */
  panel: DockPanelId | null
  x: number
  y: number
  target: DockDropTarget | null
  preview: DockRect | null
  /** Where a preview fades out. */
  lastPreview: DockRect | null
}

export const NO_DOCK_DRAG: Readonly<DockDragState> = {
  panel: null,
  x: 0,
  y: 0,
  target: null,
  preview: null,
  lastPreview: null,
}

/** The panel being dragged, if any. */
export const DockDragStore = createStore<DockDragState>(NO_DOCK_DRAG)
