import type { DockRect } from '../../state/dock/dock-drag-store.ts'
import { findDockGroup, findGroupWithPanel, type DockDropTarget } from '../../state/dock/dock-layout.ts'
import { isNoOpDrop } from '../../state/dock/dock-moves.ts'
import { isInspectorSectionPanel, type DockPanelId } from '../../state/dock/dock-panels.ts'
import { DockStore } from '../../state/dock/dock-store.ts'
import { containsPoint, dockEdgeRect, insetRect, nearestSide } from './dock-rects.ts'

interface DropPlace {
  target: DockDropTarget
  /** Shows the place, in pixels of the window. */
  preview: DockRect
}

/** How near the edge of the workspace a drop means the whole edge, in pixels. */
const WORKSPACE_EDGE = 16
/** How deep the edges of a group reach. */
const GROUP_EDGE = 0.3
const MARKER_WIDTH = 3

/** Where the panel would land if it were let go here; null where that changes nothing. */
export function findDropPlace(panel: DockPanelId, x: number, y: number): DropPlace | null {
  const workspace = document.querySelector('[data-dock-root]')
  const area = workspace?.getBoundingClientRect()
  if (!workspace || !area || !containsPoint(area, x, y)) return null
  const atEdge = findWorkspaceEdge(area, x, y)
  if (atEdge && !isNoOpDrop(DockStore.get().layout, panel, atEdge.target)) return atEdge
  for (const group of workspace.querySelectorAll<HTMLElement>('[data-dock-group]')) {
    const frame = group.getBoundingClientRect()
    if (!containsPoint(frame, x, y)) continue
    const place = findTabPlace(group, panel, x, y) ?? findZone(group, frame, x, y)
    return isNoOpDrop(DockStore.get().layout, panel, place.target) || isInspectorsOwn(panel, place.target)
      ? null
      : place
  }
  return null
}

function findWorkspaceEdge(area: DOMRect, x: number, y: number): DropPlace | null {
  const distances = { left: x - area.left, right: area.right - x, top: y - area.top, bottom: area.bottom - y }
  const zone = nearestSide(distances)
  if (distances[zone] >= WORKSPACE_EDGE) return null
  return { target: { kind: 'root', zone }, preview: insetRect(dockEdgeRect(area, zone, 0.25, 360), 6) }
}

/** Between the tabs, while the pointer is over the tab bar. */
function findTabPlace(group: HTMLElement, panel: DockPanelId, x: number, y: number): DropPlace | null {
  const bar = group.querySelector('[data-dock-tabbar]')?.getBoundingClientRect()
  if (!bar || y > bar.bottom) return null
  const tabs = [...group.querySelectorAll<HTMLElement>('[data-dock-tab]')]
    .filter((tab) => tab.dataset['dockTab'] !== panel)
    .map((tab) => tab.getBoundingClientRect())
  const index = tabs.filter(({ left, width }) => left + width / 2 < x).length
  const line = tabs[index]?.left ?? tabs.at(-1)?.right ?? bar.left + 4
  return {
    target: { kind: 'group', groupId: group.dataset['dockGroup']!, zone: 'center', index },
    preview: { left: line - MARKER_WIDTH / 2, top: bar.top + 6, width: MARKER_WIDTH, height: bar.height - 12 },
  }
}

function findZone(group: HTMLElement, frame: DOMRect, x: number, y: number): DropPlace {
  const distances = {
    left: (x - frame.left) / frame.width,
    right: (frame.right - x) / frame.width,
    top: (y - frame.top) / frame.height,
    bottom: (frame.bottom - y) / frame.height,
  }
  const side = nearestSide(distances)
  const zone = distances[side] > GROUP_EDGE ? 'center' : side
  return {
    target: { kind: 'group', groupId: group.dataset['dockGroup']!, zone },
    preview: insetRect(zone === 'center' ? frame : dockEdgeRect(frame, zone, 0.5), 4),
  }
}

/** A section dragged out of the inspector's list, and back over it. */
function isInspectorsOwn(panel: DockPanelId, target: DockDropTarget): boolean {
  if (target.kind !== 'group' || target.zone !== 'center' || target.index !== undefined) return false
  const { layout } = DockStore.get()
  return (
    isInspectorSectionPanel(panel) &&
    !findGroupWithPanel(layout, panel) &&
    findDockGroup(layout, target.groupId)?.active === 'inspector'
  )
}
