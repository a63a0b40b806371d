import { createStore, type ReadableStore } from '../../base/observable-store.ts'
import type { Tracker, TrackerRef } from '../../document/records/tracking-types.ts'

/** A question to the user: which trackers of a film do layers follow, and in what? */
export interface TrackerParentRequest {
  /** Of the layer that will follow, or how many they are. */
  childName: string
  parentName: string
  /** Those with at least one tracked frame. */
  trackers: readonly Tracker[]
  initial: TrackerRef | null
}

const store = createStore<{ info: TrackerParentRequest | null }>({ info: null })
let resolvePending: ((answer: TrackerRef | null) => void) | null = null

/** Holds the request that the dialog shows. */
export const TrackerParentRequestStore: ReadableStore<{ info: TrackerParentRequest | null }> = store

/** Opens the dialog. Null when the user cancels, or another request takes its place. */
export function requestTrackerParenting(request: TrackerParentRequest): Promise<TrackerRef | null> {
  resolveTrackerParentRequest(null)
  return new Promise((resolve) => {
    resolvePending = resolve
    store.set({ info: request })
  })
}

/** For the dialog, which closes by it. */
export function resolveTrackerParentRequest(answer: TrackerRef | null): void {
  const resolve = resolvePending
  resolvePending = null
  store.set({ info: null })
  resolve?.(answer)
}
