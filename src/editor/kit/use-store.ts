import { useSyncExternalStore } from 'react'
import type { ReadableStore } from '../../base/observable-store.ts'

export function useStore<State>(store: ReadableStore<State>): State
/** The selector returns a plain value or an object that the state holds, never one that it builds. */
export function useStore<State, Selected>(store: ReadableStore<State>, select: (state: State) => Selected): Selected
export function useStore<State>(store: ReadableStore<State>, select: (state: State) => unknown = (state) => state) {
  return useSyncExternalStore(store.subscribe, () => select(store.get()))
}
