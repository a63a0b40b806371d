import { createStore, type ReadableStore } from '../../../base/observable-store.ts'
import { keepPreference } from '../kept-preference.ts'

const store = createStore({ enabled: false })

/** Whether the wheel zooms in one movement or in steps. */
export const SmoothZoomStore: ReadableStore<{ enabled: boolean }> & {
  readonly setEnabled: (enabled: boolean) => void
} = { ...store, setEnabled: (enabled) => store.set({ enabled }) }

/** At the start of the page. */
export function initSmoothZoomPreference(): () => void {
  return keepPreference({
    key: 'quorvel-smooth-zoom-v1',
    read: store.get,
    subscribe: store.subscribe,
    restore: (stored) => ({ enabled: stored === true }),
    apply: store.set,
    encode: ({ enabled }) => enabled,
  })
}
