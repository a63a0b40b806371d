import { isRecord } from '../../../base/is-record.ts'
import type { ReadableStore } from '../../../base/observable-store.ts'
import { readJsonSetting, writeJsonSetting } from '../../../base/settings-storage.ts'
import type { DockLayout } from './dock-layout.ts'
import { validateDockLayout } from './stored-layout.ts'

interface StoredWorkspace {
  id: string
  name: string
  layout: DockLayout
}

interface StoredDock {
  layout: DockLayout | null
  workspaces: readonly StoredWorkspace[]
  activeWorkspaceId: string | null
}

const LAYOUT_KEY = 'quorvel.dock.layout.v1'
const WORKSPACES_KEY = 'quorvel.dock.workspaces.v1'
const ACTIVE_KEY = 'quorvel.dock.activeWorkspace.v1'

/** A drag changes the layout with every move. */
const WRITE_DELAY_MS = 200

/** What is missing or damaged is left out. */
export function readStoredDock(): StoredDock {
  return {
    layout: readJsonSetting(LAYOUT_KEY, validateDockLayout),
    workspaces: readJsonSetting(WORKSPACES_KEY, (list) => (Array.isArray(list) ? list.flatMap(validateWorkspace) : [])),
    activeWorkspaceId: readJsonSetting(ACTIVE_KEY, (id) => (typeof id === 'string' ? id : null)),
  }
}

function validateWorkspace(value: unknown): StoredWorkspace[] {
  if (!isRecord(value) || typeof value.id !== 'string' || typeof value.name !== 'string') return []
  const layout = validateDockLayout(value.layout)
  return layout ? [{ id: value.id, name: value.name, layout }] : []
}

/** Writes what changes: the layout once it rests, or when the page goes; the rest at once. */
export function keepDockStored(store: ReadableStore<StoredDock & { layout: DockLayout }>): void {
  let timer: ReturnType<typeof setTimeout> | undefined
  const writeLayout = () => {
    clearTimeout(timer)
    timer = undefined
    writeJsonSetting(LAYOUT_KEY, store.get().layout)
  }
  store.subscribe((state, previous) => {
    if (state.layout !== previous.layout) {
      clearTimeout(timer)
      timer = setTimeout(writeLayout, WRITE_DELAY_MS)
    }
    if (state.workspaces !== previous.workspaces) writeJsonSetting(WORKSPACES_KEY, state.workspaces)
    if (state.activeWorkspaceId !== previous.activeWorkspaceId) writeJsonSetting(ACTIVE_KEY, state.activeWorkspaceId)
  })
  const page = globalThis as { addEventListener?: (type: string, listener: () => void) => void }
  page.addEventListener?.('pagehide', () => {
    // Another window of the editor may have written since; a layout at rest is stored already.
    if (timer !== undefined) writeLayout()
  })
}
