import { createStore, type ReadableStore } from '../../../base/observable-store.ts'
import { readJsonSetting, writeJsonSetting } from '../../../base/settings-storage.ts'
import { INSPECTOR_SECTIONS, type InspectorSectionId } from './dock-panels.ts'

const STORAGE_KEY = 'quorvel:inspector-hidden'

interface InspectorHiddenState {
  hidden: readonly InspectorSectionId[]
}

function restore(stored: unknown): InspectorSectionId[] {
  return Array.isArray(stored) ? INSPECTOR_SECTIONS.filter((section) => stored.includes(section)) : []
}

const store = createStore<InspectorHiddenState>({ hidden: readJsonSetting(STORAGE_KEY, restore) })

/** Sections that the user has taken out of the inspector. */
export const InspectorHiddenStore: ReadableStore<InspectorHiddenState> & {
  readonly setHidden: (section: InspectorSectionId, isHidden: boolean) => void
} = {
  ...store,
  setHidden(section, isHidden) {
    const { hidden } = store.get()
    if (hidden.includes(section) === isHidden) return
    store.set({ hidden: isHidden ? [...hidden, section] : hidden.filter((other) => other !== section) })
    writeJsonSetting(STORAGE_KEY, store.get().hidden)
  },
}
