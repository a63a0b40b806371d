import type { DockPanelId } from './dock-panels.ts'

/** Panels that share one frame as tabs. */
export interface DockGroup {
  kind: 'group'
  id: string
  tabs: readonly DockPanelId[]
  active: DockPanelId
}

/** Children side by side (row) or stacked (column). */
export interface DockSplit {
  kind: 'split'
  id: string
  dir: 'row' | 'column'
  children: readonly DockLayout[]
  /** One fraction per child; they sum to 1. */
  sizes: readonly number[]
  /** The extent in pixels that the fractions were last fitted to. */
  sizeBasis?: number
}

export type DockLayout = DockSplit | DockGroup

export type DockEdge = 'left' | 'right' | 'top' | 'bottom'

export type DockDropTarget =
  /** In the center as a tab: at `index` among the group's other tabs, or last. */
  { kind: 'group'; groupId: string; zone: DockEdge | 'center'; index?: number } | { kind: 'root'; zone: DockEdge }

/** Between two neighbours, in pixels. */
export const DOCK_GUTTER = 6

/** What the default layout gives the side columns and the timeline, in pixels. */
const DEFAULT_SIZES = { left: 312, right: 288, bottom: 286, minWidth: 880, minHeight: 506 }

export function newDockId(prefix: 'g' | 's' | 'ws'): string {
  const random = Array.from({ length: 8 }, () => Math.floor(Math.random() * 36).toString(36))
  return `${prefix}-${random.join('')}`
}

export const directionOfEdge = (edge: DockEdge): DockSplit['dir'] =>
  edge === 'left' || edge === 'right' ? 'row' : 'column'

export const isLeadingEdge = (edge: DockEdge): boolean => edge === 'left' || edge === 'top'

/** For a dock area of this size in pixels. */
export function defaultDockLayout(width: number, height: number): DockLayout {
  const { left, right, bottom, minWidth, minHeight } = DEFAULT_SIZES
  const innerWidth = Math.max(width - 2 * DOCK_GUTTER, minWidth)
  const innerHeight = Math.max(height - DOCK_GUTTER, minHeight)
  const group = (id: string, ...tabs: [DockPanelId, ...DockPanelId[]]): DockGroup => ({
    kind: 'group',
    id,
    tabs,
    active: tabs[0],
  })
  const top: DockSplit = {
    kind: 'split',
    id: 's-top',
    dir: 'row',
    children: [group('g-left', 'project', 'layer'), group('g-viewport', 'viewport'), group('g-right', 'inspector')],
    sizes: [left, innerWidth - left - right, right].map((size) => size / innerWidth),
  }
  return {
    kind: 'split',
    id: 's-root',
    dir: 'column',
    children: [top, group('g-timeline', 'timeline')],
    sizes: [(innerHeight - bottom) / innerHeight, bottom / innerHeight],
  }
}

/** The fractions in the same proportions, summing to 1. */
export function normalizeSizes(sizes: readonly number[]): number[] {
  const sum = sizes.reduce((total, size) => total + size, 0) || 1
  return sizes.map((size) => size / sum)
}

/** Removes empty groups and needless splits; null when nothing is left. */
export function normalizeDockLayout(node: DockLayout): DockLayout | null {
  if (node.kind === 'group') {
    const [first] = node.tabs
    if (!first) return null
    return node.tabs.includes(node.active) ? node : { ...node, active: first }
  }
  const children: DockLayout[] = []
  const sizes: number[] = []
  node.children.forEach((child, index) => {
    const share = node.sizes[index] ?? 1 / node.children.length
    const normal = normalizeDockLayout(child)
    if (normal?.kind === 'split' && normal.dir === node.dir) {
      children.push(...normal.children)
      sizes.push(...normal.sizes.map((size) => share * size))
    } else if (normal) {
      children.push(normal)
      sizes.push(share)
    }
  })
  if (children.length < 2) return children[0] ?? null
  return { ...node, children, sizes: normalizeSizes(sizes) }
}

function dockGroups(node: DockLayout): DockGroup[] {
  return node.kind === 'group' ? [node] : node.children.flatMap(dockGroups)
}

export function layoutPanelIds(node: DockLayout): DockPanelId[] {
  return dockGroups(node).flatMap(({ tabs }) => tabs)
}

/** The panel that each group shows. */
export function activeDockTabs(node: DockLayout): DockPanelId[] {
  return dockGroups(node).map(({ active }) => active)
}

export function findDockGroup(node: DockLayout, groupId: string): DockGroup | null {
  return dockGroups(node).find(({ id }) => id === groupId) ?? null
}

export function findGroupWithPanel(node: DockLayout, panel: DockPanelId): DockGroup | null {
  return dockGroups(node).find(({ tabs }) => tabs.includes(panel)) ?? null
}

export function findDockSplit(node: DockLayout, splitId: string): DockSplit | null {
  if (node.kind === 'group') return null
  if (node.id === splitId) return node
  for (const child of node.children) {
    const found = findDockSplit(child, splitId)
    if (found) return found
  }
  return null
}

/** Replaces nodes from the innermost outwards; whatever stays the same keeps its identity. */
export function mapDockLayout(node: DockLayout, change: (node: DockLayout) => DockLayout): DockLayout {
  if (node.kind === 'group') return change(node)
  const children = node.children.map((child) => mapDockLayout(child, change))
  const isSame = children.every((child, index) => child === node.children[index])
  return change(isSame ? node : { ...node, children })
}

/** The tree's shape as text: nesting, directions and tabs, without sizes. */
export function layoutSignature(node: DockLayout): string {
  if (node.kind === 'group') return `[${node.tabs.join(',')}]`
  return `${node.dir}(${node.children.map(layoutSignature).join('|')})`
}
