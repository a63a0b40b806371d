import { createStore, type ReadableStore } from '../../../base/observable-store.ts'
import type { MarkerTarget } from '../../state/editor-store-types.ts'

const lock = createStore({ markersLocked: false })

/** Freezes all markers until it is switched off or the editor closes. */
export const MarkerLockStore: ReadableStore<{ markersLocked: boolean }> & {
  readonly toggleMarkersLocked: () => void
} = {
  ...lock,
  toggleMarkersLocked: () => lock.set(({ markersLocked }) => ({ markersLocked: !markersLocked })),
}

export interface MarkerEditorRequest {
  target: MarkerTarget
  markerId: string
  /** In window coordinates: the horizontal centre of the element that asked, and its edges. */
  anchor: { left: number; top: number; bottom: number }
}

const requests = createStore<{ request: MarkerEditorRequest | null }>({ request: null })

/** The marker whose editor is open. */
export const MarkerEditorRequestStore: ReadableStore<{ request: MarkerEditorRequest | null }> & {
  readonly set: (request: MarkerEditorRequest | null) => void
} = {
  get: requests.get,
  subscribe: requests.subscribe,
  set: (request) => requests.set({ request }),
}

export function openMarkerEditorAt(target: MarkerTarget, markerId: string, element: Element): void {
  if (lock.get().markersLocked) return
  const { left, width, top, bottom } = element.getBoundingClientRect()
  MarkerEditorRequestStore.set({ target, markerId, anchor: { left: left + width / 2, top, bottom } })
}
