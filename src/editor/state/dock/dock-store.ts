import { createStore, type ReadableStore } from '../../../base/observable-store.ts'
import { layoutFits, resizeSplit, type TabHeaderPredicate } from './dock-fitting.ts'
import {
  defaultDockLayout,
  DOCK_GUTTER,
  findDockGroup,
  findGroupWithPanel,
  newDockId,
  type DockDropTarget,
  type DockLayout,
} from './dock-layout.ts'
import { activateTab, closePanelInLayout, dropPanel, openPanelInLayout } from './dock-moves.ts'
import { isInspectorSectionPanel, type DockPanelId } from './dock-panels.ts'
import { keepDockStored, readStoredDock } from './dock-storage.ts'

export interface SavedWorkspace {
  id: string
  name: string
  layout: DockLayout
}

interface DockState {
  layout: DockLayout
  workspaces: readonly SavedWorkspace[]
  /** Null after the active workspace was deleted. */
  activeWorkspaceId: string | null
  /** The dock area in pixels, without its margin. */
  rootSize: { width: number; height: number }
  /** The group with this panel is to flash once for each `n`. */
  flash: { panel: DockPanelId; n: number } | null
}

export const DEFAULT_WORKSPACE_ID = 'default'

/** Title bar, status bar and margins; the first report of the real size replaces the guess. */
const CHROME_HEIGHT = 92

let hasTabHeader: TabHeaderPredicate = () => true

/** Tells the store which groups need room for a tab bar. */
export function setTabHeaderPredicate(predicate: TabHeaderPredicate): void {
  hasTabHeader = predicate
}

function guessRootSize() {
  const { innerWidth = 0, innerHeight = 0 } = globalThis as { innerWidth?: number; innerHeight?: number }
  return { width: innerWidth - 2 * DOCK_GUTTER, height: innerHeight - CHROME_HEIGHT }
}

interface DockActions {
  setRootSize: (width: number, height: number) => void
  drop: (panel: DockPanelId, target: DockDropTarget) => void
  /** Whether the drop changes nothing or its result fits. */
  canDrop: (panel: DockPanelId, target: DockDropTarget) => boolean
  activate: (groupId: string, panel: DockPanelId) => void
  closePanel: (panel: DockPanelId) => void
  openPanel: (panel: DockPanelId) => void
  resize: (splitId: string, sizes: readonly number[], sizeBasis?: number) => void
  replaceLayout: (layout: DockLayout) => void
  applyDefault: () => void
  /** Overwrites the workspace of that name, whatever its letter case. */
  saveWorkspace: (name: string) => void
  applyWorkspace: (id: string) => void
  deleteWorkspace: (id: string) => void
}

export function createDockStore(): ReadableStore<DockState> & DockActions {
  const stored = readStoredDock()
  const rootSize = guessRootSize()
  let waitsForSize = !stored.layout
  const store = createStore<DockState>({
    layout: stored.layout ?? defaultDockLayout(rootSize.width, rootSize.height),
    workspaces: stored.workspaces,
    activeWorkspaceId: stored.activeWorkspaceId ?? DEFAULT_WORKSPACE_ID,
    rootSize,
    flash: null,
  })
  keepDockStored(store)

  const fits = (layout: DockLayout) => {
    const { width, height } = store.get().rootSize
    return layoutFits(layout, width, height, hasTabHeader)
  }
  const flash = (panel: DockPanelId) => ({ flash: { panel, n: (store.get().flash?.n ?? 0) + 1 } })
  const changeLayout = (change: (layout: DockLayout) => DockLayout) => {
    store.set(({ layout }) => ({ layout: change(layout) }))
  }

  function setRootSize(width: number, height: number) {
    const { rootSize: known } = store.get()
    const size = { width, height }
    if (waitsForSize && width > 0 && height > 0) {
      waitsForSize = false
      store.set({ rootSize: size, layout: defaultDockLayout(width, height) })
    } else if (width !== known.width || height !== known.height) {
      store.set({ rootSize: size })
    }
  }

  /** A section dropped on the body of the inspector goes back into it. */
  function returnsToInspector(panel: DockPanelId, target: DockDropTarget): boolean {
    if (!isInspectorSectionPanel(panel) || target.kind !== 'group') return false
    if (target.zone !== 'center' || target.index !== undefined) return false
    return findDockGroup(store.get().layout, target.groupId)?.active === 'inspector'
  }

  function drop(panel: DockPanelId, target: DockDropTarget) {
    const { layout } = store.get()
    if (returnsToInspector(panel, target)) {
      if (findGroupWithPanel(layout, panel)) {
        store.set({ layout: closePanelInLayout(layout, panel), ...flash('inspector') })
      }
      return
    }
    const dropped = dropPanel(layout, panel, target)
    if (dropped !== layout && fits(dropped)) store.set({ layout: dropped, ...flash(panel) })
  }

  function canDrop(panel: DockPanelId, target: DockDropTarget) {
    if (returnsToInspector(panel, target)) return true
    const { layout } = store.get()
    const dropped = dropPanel(layout, panel, target)
    return dropped === layout || fits(dropped)
  }

  function openPanel(panel: DockPanelId) {
    const { layout } = store.get()
    const opened = openPanelInLayout(layout, panel)
    // Another tab of a group needs no more room than before.
    const isRefused = !findGroupWithPanel(layout, panel) && !fits(opened)
    store.set({ ...(!isRefused && { layout: opened }), ...flash(panel) })
  }

  function applyDefault() {
    const { width, height } = store.get().rootSize
    store.set({ layout: defaultDockLayout(width, height), activeWorkspaceId: DEFAULT_WORKSPACE_ID, flash: null })
  }

  function saveWorkspace(typedName: string) {
    const name = typedName.trim()
    if (!name) return
    const { workspaces, layout } = store.get()
    const replaced = workspaces.find((workspace) => workspace.name.toLowerCase() === name.toLowerCase())
    const saved = { id: replaced?.id ?? newDockId('ws'), name, layout }
    store.set({
      workspaces: replaced
        ? workspaces.map((workspace) => (workspace === replaced ? saved : workspace))
        : [...workspaces, saved],
      activeWorkspaceId: saved.id,
    })
  }

  function applyWorkspace(id: string) {
    if (id === DEFAULT_WORKSPACE_ID) return applyDefault()
    const workspace = store.get().workspaces.find((saved) => saved.id === id)
    if (workspace) store.set({ layout: workspace.layout, activeWorkspaceId: id, flash: null })
  }

  function deleteWorkspace(id: string) {
    store.set(({ workspaces, activeWorkspaceId }) => ({
      workspaces: workspaces.filter((workspace) => workspace.id !== id),
      activeWorkspaceId: activeWorkspaceId === id ? null : activeWorkspaceId,
    }))
  }

  return {
    get: store.get,
    subscribe: store.subscribe,
    setRootSize,
    drop,
    canDrop,
    activate: (groupId, panel) => changeLayout((layout) => activateTab(layout, groupId, panel)),
    closePanel: (panel) => changeLayout((layout) => closePanelInLayout(layout, panel)),
    openPanel,
    resize: (splitId, sizes, sizeBasis) => changeLayout((layout) => resizeSplit(layout, splitId, sizes, sizeBasis)),
    replaceLayout: (layout) => store.set({ layout }),
    applyDefault,
    saveWorkspace,
    applyWorkspace,
    deleteWorkspace,
  }
}

/** The layout of the editor's panels. It is no part of the project and has no undo. */
export const DockStore = createDockStore()
