import { useSyncExternalStore } from 'react'
import type { ReadableStore } from '../../base/observable-store.ts'

export function useStore<State>(store: ReadableStore<State>): State
/** The selector returns a plain value or an object that the state holds, never one that it builds. */
export function useStore<State, Selected>(store: ReadableStore<State>, select: (state: State) => Selected): Selected
export function useStore<State>(store: ReadableStore<State>, select: (state: State) => unknown = (state) => state) {
  return useSyncExternalStore(store.subscribe, () => select(store.get()))
}

/** A store that components call as a hook, and that all other code reads as any store. */
type StoreHook<State> = (() => State) & ReadableStore<State>

export function storeHook<State>(store: ReadableStore<State>): StoreHook<State> {
  const useWholeState = () => useStore(store)
  return Object.assign(useWholeState, { get: store.get, subscribe: store.subscribe })
}
