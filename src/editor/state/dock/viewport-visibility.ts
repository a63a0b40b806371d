import type { ToolId } from '../editor-store-types.ts'
import { findGroupWithPanel, type DockLayout } from './dock-layout.ts'
import type { DockPanelId } from './dock-panels.ts'
import { DockStore } from './dock-store.ts'

/** Whether the panel is the one that its group shows. */
export function isPanelActive(layout: DockLayout, panel: DockPanelId): boolean {
  return findGroupWithPanel(layout, panel)?.active === panel
}

export function isViewportVisible(): boolean {
  return isPanelActive(DockStore.get().layout, 'viewport')
}

export function onViewportVisibilityChange(listener: (isVisible: boolean) => void): () => void {
  return DockStore.subscribe(({ layout }, previous) => {
    if (layout === previous.layout) return
    const isVisible = isPanelActive(layout, 'viewport')
    if (isVisible !== isPanelActive(previous.layout, 'viewport')) listener(isVisible)
  })
}

const VIEWPORT_TOOLS: readonly ToolId[] = ['anchor', 'pen', 'puppet', 'text', 'shape']

export function toolNeedsViewport(tool: ToolId): boolean {
  return VIEWPORT_TOOLS.includes(tool)
}

/** Brings the composition to the front, before something that happens in it. */
export function revealViewport(): void {
  const group = findGroupWithPanel(DockStore.get().layout, 'viewport')
  if (!group) DockStore.openPanel('viewport')
  else if (group.active !== 'viewport') DockStore.activate(group.id, 'viewport')
}
