import { keyValueStore } from '../../../base/key-value-store.ts'
import { createStore, type ReadableStore } from '../../../base/observable-store.ts'

const STORAGE_KEY = 'quorvel-smooth-zoom-v1'

const store = createStore({ enabled: false })

/** Whether the wheel zooms in one movement or in steps. */
export const SmoothZoomStore: ReadableStore<{ enabled: boolean }> & {
  readonly setEnabled: (enabled: boolean) => void
} = { ...store, setEnabled: (enabled) => store.set({ enabled }) }

/** At the start of the page. A change made before the stored value arrives wins over it. */
export function initSmoothZoomPreference(): () => void {
  let phase: 'reading' | 'changed while reading' | 'applying' | 'ready' | 'ended' = 'reading'
  let writes: Promise<void> = Promise.resolve()
  const write = () => {
    writes = writes.then(() => keyValueStore.set(STORAGE_KEY, store.get().enabled)).catch(() => {})
  }
  const unsubscribe = store.subscribe(() => {
    if (phase === 'reading') phase = 'changed while reading'
    if (phase === 'ready') write()
  })
  const finishReading = (stored: unknown) => {
    if (phase === 'ended') return
    if (phase === 'changed while reading') write()
    else if (stored !== undefined) {
      phase = 'applying'
      store.set({ enabled: stored === true })
    }
    phase = 'ready'
  }
  keyValueStore.get(STORAGE_KEY).then(finishReading, () => finishReading(undefined))
  return () => {
    phase = 'ended'
    unsubscribe()
  }
}
