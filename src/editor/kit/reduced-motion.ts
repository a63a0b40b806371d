import { createStore, type ReadableStore } from '../../base/observable-store.ts'
import { settingsStorage } from '../../base/settings-storage.ts'

const STORAGE_KEY = 'quorvel-reduce-ui-animations'

interface ReducedMotionState {
  /** The user's own choice; null follows the system. */
  choice: boolean | null
  reduced: boolean
}

const store = createStore<ReducedMotionState>({ choice: null, reduced: false })

function systemQuery(): MediaQueryList | null {
  return typeof matchMedia === 'function' ? matchMedia('(prefers-reduced-motion: reduce)') : null
}

export function systemPrefersReducedMotion(): boolean {
  return systemQuery()?.matches ?? false
}

function readChoice(): boolean | null {
  const stored = settingsStorage.get(STORAGE_KEY)
  return stored === 'true' || stored === 'false' ? stored === 'true' : null
}

function apply(choice: boolean | null) {
  const reduced = choice ?? systemPrefersReducedMotion()
  document.documentElement.setAttribute('data-reduce-motion', String(reduced))
  store.set({ choice, reduced })
}

export const ReducedMotionStore: ReadableStore<ReducedMotionState> & {
  readonly setReduced: (reduced: boolean) => void
} = {
  ...store,
  setReduced(reduced) {
    settingsStorage.set(STORAGE_KEY, String(reduced))
    apply(reduced)
  },
}

/** Whether code that moves things on the screen should go to the end at once. */
export function isReducedMotion(): boolean {
  return readChoice() ?? systemPrefersReducedMotion()
}

/** At the start of the page. The answer ends the watch on the system's setting. */
export function initReducedMotion(): () => void {
  apply(readChoice())
  const query = systemQuery()
  const follow = () => {
    if (store.get().choice === null) apply(null)
  }
  query?.addEventListener('change', follow)
  return () => query?.removeEventListener('change', follow)
}
