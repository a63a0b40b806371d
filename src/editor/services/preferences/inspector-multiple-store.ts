import { createStore, type ReadableStore } from '../../../base/observable-store.ts'

const store = createStore({ multiple: false })

/** Whether several sections of the inspector may be open at a time. */
export const InspectorMultipleStore: ReadableStore<{ multiple: boolean }> & {
  readonly setMultiple: (multiple: boolean) => void
} = { ...store, setMultiple: (multiple) => store.set({ multiple }) }
