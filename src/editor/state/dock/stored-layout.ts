import { isRecord } from '../../../base/is-record.ts'
import { layoutPanelIds, normalizeDockLayout, type DockLayout } from './dock-layout.ts'
import { ALL_DOCK_PANELS, REQUIRED_PANELS, type DockPanelId } from './dock-panels.ts'

const isPositive = (value: unknown): value is number => Number.isFinite(value) && (value as number) > 0

/** Any parsed JSON value: a layout that can be shown, or null. */
export function validateDockLayout(value: unknown): DockLayout | null {
  const layout = validateNode(value, new Set())
  if (!layout) return null
  const panels = layoutPanelIds(layout)
  return REQUIRED_PANELS.every((panel) => panels.includes(panel)) ? normalizeDockLayout(layout) : null
}

function validateNode(value: unknown, seen: Set<DockPanelId>): DockLayout | null {
  if (!isRecord(value) || typeof value.id !== 'string') return null
  if (value.kind === 'group') return validateGroup(value, value.id, seen)
  if (value.kind === 'split') return validateSplit(value, value.id, seen)
  return null
}

function validateGroup({ tabs, active }: Record<string, unknown>, id: string, seen: Set<DockPanelId>) {
  if (!Array.isArray(tabs)) return null
  const panels: DockPanelId[] = []
  for (const tab of tabs) {
    const panel = ALL_DOCK_PANELS.find((known) => known === tab)
    if (!panel || seen.has(panel)) return null
    seen.add(panel)
    panels.push(panel)
  }
  const [first] = panels
  if (!first) return null
  return { kind: 'group', id, tabs: panels, active: panels.find((panel) => panel === active) ?? first } as const
}

function validateSplit(value: Record<string, unknown>, id: string, seen: Set<DockPanelId>): DockLayout | null {
  const { dir, children, sizes, sizeBasis } = value
  if (dir !== 'row' && dir !== 'column') return null
  if (!Array.isArray(children) || !Array.isArray(sizes) || !sizes.length || sizes.length !== children.length)
    return null
  const nodes: DockLayout[] = []
  for (const child of children) {
    const node = validateNode(child, seen)
    if (!node) return null
    nodes.push(node)
  }
  return {
    kind: 'split',
    id,
    dir,
    children: nodes,
    sizes: sizes.map((size) => (isPositive(size) ? size : 1 / sizes.length)),
    ...(isPositive(sizeBasis) && { sizeBasis }),
  }
}
