import {
  directionOfEdge,
  findDockGroup,
  findGroupWithPanel,
  isLeadingEdge,
  layoutPanelIds,
  mapDockLayout,
  newDockId,
  normalizeDockLayout,
  type DockDropTarget,
  type DockEdge,
  type DockGroup,
  type DockLayout,
  type DockSplit,
} from './dock-layout.ts'
import { isClosablePanel, panelPlacement, type DockPanelId } from './dock-panels.ts'

/** How much of the whole a panel gets along an edge of the workspace. */
const EDGE_SHARE = 0.25

function replaceGroup(layout: DockLayout, groupId: string, replace: (group: DockGroup) => DockLayout): DockLayout {
  return mapDockLayout(layout, (node) => (node.kind === 'group' && node.id === groupId ? replace(node) : node))
}

/** May leave the group empty, for the normalisation that follows. The tab on its left takes an active panel's place. */
function takePanelOut(layout: DockLayout, group: DockGroup, panel: DockPanelId): DockLayout {
  const tabs = group.tabs.filter((tab) => tab !== panel)
  const left = tabs[Math.max(0, group.tabs.indexOf(panel) - 1)]
  const active = group.active === panel && left ? left : group.active
  return replaceGroup(layout, group.id, () => ({ ...group, tabs, active }))
}

/** Gives a group's space to the child beside it that holds `panel`, instead of spreading it over all when it goes. */
function giveShareToNeighbour(layout: DockLayout, groupId: string, panel: DockPanelId): DockLayout {
  return mapDockLayout(layout, (node) => {
    if (node.kind === 'group') return node
    const own = node.children.findIndex(({ id }) => id === groupId)
    const taker = [own - 1, own + 1].find((index) => {
      const child = node.children[index]
      return own >= 0 && child && layoutPanelIds(child).includes(panel)
    })
    if (taker === undefined) return node
    const sizes = [...node.sizes]
    sizes[taker]! += sizes[own]!
    sizes[own] = 0
    return { ...node, sizes }
  })
}

function splitAtEdge(edge: DockEdge, added: DockLayout, rest: DockLayout, share: number): DockSplit {
  const isFirst = isLeadingEdge(edge)
  return {
    kind: 'split',
    id: newDockId('s'),
    dir: directionOfEdge(edge),
    children: isFirst ? [added, rest] : [rest, added],
    sizes: isFirst ? [share, 1 - share] : [1 - share, share],
  }
}

/** Whether the drop would leave the layout as it is. */
export function isNoOpDrop(layout: DockLayout, panel: DockPanelId, target: DockDropTarget): boolean {
  const own = findGroupWithPanel(layout, panel)
  if (!own) return false
  const isAlone = own.tabs.length === 1
  if (target.kind === 'root') {
    if (!isAlone || layout.kind === 'group' || layout.dir !== directionOfEdge(target.zone)) return false
    return layout.children.at(isLeadingEdge(target.zone) ? 0 : -1)?.id === own.id
  }
  if (target.groupId !== own.id) return false
  if (target.zone !== 'center') return isAlone
  return target.index === undefined || target.index === own.tabs.indexOf(panel)
}

const TWIN_VIEWS: Readonly<Partial<Record<DockPanelId, DockPanelId>>> = { view3d: 'viewport', viewport: 'view3d' }

/** Moves or inserts a panel. Answers the very same layout when that changes nothing. */
export function dropPanel(layout: DockLayout, panel: DockPanelId, target: DockDropTarget): DockLayout {
  const targetGroup = target.kind === 'group' ? findDockGroup(layout, target.groupId) : null
  if (isNoOpDrop(layout, panel, target) || (target.kind === 'group' && !targetGroup)) return layout
  const source = findGroupWithPanel(layout, panel)
  const twin = TWIN_VIEWS[panel]
  const joinsTwin = twin !== undefined && target.zone === 'center' && targetGroup?.tabs.includes(twin)
  const shared = source?.tabs.length === 1 && joinsTwin ? giveShareToNeighbour(layout, source.id, twin) : layout
  const rest = source ? normalizeDockLayout(takePanelOut(shared, source, panel)) : layout
  const added: DockGroup = { kind: 'group', id: newDockId('g'), tabs: [panel], active: panel }
  if (!rest) return added
  return normalizeDockLayout(insertPanel(rest, added, panel, target)) ?? layout
}

function insertPanel(rest: DockLayout, added: DockGroup, panel: DockPanelId, target: DockDropTarget): DockLayout {
  if (target.kind === 'root') return splitAtEdge(target.zone, added, rest, EDGE_SHARE)
  const { groupId, zone, index = Infinity } = target
  return replaceGroup(rest, groupId, (group) => {
    if (zone !== 'center') return splitAtEdge(zone, added, group, 0.5)
    const place = Math.min(Math.max(0, index), group.tabs.length)
    return { ...group, tabs: group.tabs.toSpliced(place, 0, panel), active: panel }
  })
}

/** Shows a panel of the group. */
export function activateTab(layout: DockLayout, groupId: string, panel: DockPanelId): DockLayout {
  return replaceGroup(layout, groupId, (group) =>
    group.tabs.includes(panel) && group.active !== panel ? { ...group, active: panel } : group,
  )
}

/** Brings a panel to the front, or puts it where it is usually found. */
export function openPanelInLayout(layout: DockLayout, panel: DockPanelId): DockLayout {
  const own = findGroupWithPanel(layout, panel)
  if (own) return activateTab(layout, own.id, panel)
  const { beside, join, edge } = panelPlacement(panel)
  const besideGroup = beside && findGroupWithPanel(layout, beside)
  if (besideGroup) return dropPanel(layout, panel, { kind: 'group', groupId: besideGroup.id, zone: 'right' })
  const joined = join && findGroupWithPanel(layout, join)
  if (joined) return dropPanel(layout, panel, { kind: 'group', groupId: joined.id, zone: 'center' })
  return dropPanel(layout, panel, { kind: 'root', zone: edge })
}

/** Required panels stay. */
export function closePanelInLayout(layout: DockLayout, panel: DockPanelId): DockLayout {
  const own = findGroupWithPanel(layout, panel)
  if (!own || !isClosablePanel(panel)) return layout
  const rest = panel === 'view3d' ? leaveToViewport(layout, own) : layout
  return normalizeDockLayout(takePanelOut(rest, findDockGroup(rest, own.id) ?? own, panel)) ?? layout
}

/** The composition takes back the place that the 3D view took from it. */
function leaveToViewport(layout: DockLayout, own: DockGroup): DockLayout {
  if (own.tabs.length === 1) return giveShareToNeighbour(layout, own.id, 'viewport')
  return own.active === 'view3d' ? activateTab(layout, own.id, 'viewport') : layout
}
