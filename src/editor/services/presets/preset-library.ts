import { compareNames } from '../../../base/compare-names.ts'
import { isRecord } from '../../../base/is-record.ts'
import { createStore, type ReadableStore } from '../../../base/observable-store.ts'
import { readJsonSetting, settingsStorage } from '../../../base/settings-storage.ts'
import type { PresetFileEntry } from '../../../bridge/desktop-bridge.ts'
import { getPresetsDir, PRESETS_DIR_CHANGED_EVENT } from '../../../preview/performance-settings.ts'
import {
  desktopListPresets,
  desktopWatchPresets,
  hasDesktopPresets,
  onDesktopPresetsChanged,
} from './desktop-presets.ts'
import { parsePresetEntry, type EffectPresetEntry } from './preset-file.ts'

const PAGE_LIBRARY_KEY = 'quorvel:preset-library'

const isFileEntry = (value: unknown): value is PresetFileEntry =>
  isRecord(value) && typeof value['relPath'] === 'string' && typeof value['contents'] === 'string'

/** The presets that were saved without a host. */
export function readPagePresetLibrary(): PresetFileEntry[] {
  return readJsonSetting(PAGE_LIBRARY_KEY, (stored) => (Array.isArray(stored) ? stored.filter(isFileEntry) : []))
}

/** Answers whether the preset will outlive the page. */
export function addToPagePresetLibrary(file: PresetFileEntry): boolean {
  return settingsStorage.set(PAGE_LIBRARY_KEY, JSON.stringify([...readPagePresetLibrary(), file]))
}

interface LibraryState {
  /** Sorted by path. Empty until the first `refresh`. */
  entries: readonly EffectPresetEntry[]
  /** The folder that they came from; empty for the page's own library. */
  root: string
  loading: boolean
}

const store = createStore<LibraryState>({ entries: [], root: '', loading: false })
let latestRefresh: Promise<void> | null = null

async function readLibrary(): Promise<LibraryState> {
  const root = hasDesktopPresets() ? getPresetsDir() : ''
  const files = root ? await desktopListPresets(root) : readPagePresetLibrary()
  const entries = files.flatMap((file) => parsePresetEntry(file) ?? [])
  return { entries: entries.toSorted((a, b) => compareNames(a.relPath, b.relPath)), root, loading: false }
}

function refresh(): Promise<void> {
  store.set({ loading: true })
  // A slow listing of the folder before must not replace a newer one.
  const own: Promise<void> = readLibrary().then((state) => (latestRefresh === own ? store.set(state) : latestRefresh!))
  latestRefresh = own
  return own
}

/** The saved effect presets. An entry is applied by giving its effects to `applyEffectPreset`. */
export const EffectPresetLibrary: ReadableStore<LibraryState> & { readonly refresh: () => Promise<void> } = {
  ...store,
  refresh,
}

/** Keeps the library up to date with the presets folder. Answers what ends that. */
export function followPresetFolder(): () => void {
  const listeners = new AbortController()
  const update = () => void refresh()
  function watch() {
    void desktopWatchPresets(getPresetsDir())
    update()
  }
  window.addEventListener('focus', update, { signal: listeners.signal })
  window.addEventListener(PRESETS_DIR_CHANGED_EVENT, watch, { signal: listeners.signal })
  listeners.signal.addEventListener('abort', onDesktopPresetsChanged(update))
  watch()
  return () => listeners.abort()
}
