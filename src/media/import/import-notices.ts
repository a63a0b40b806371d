import { createStore, type ReadableStore } from '../../base/observable-store.ts'

const store = createStore<{ notice: { text: string } | null }>({ notice: null })

/** What was last found wrong with a file that was imported or opened all the same. */
export const importNotices: ReadableStore<{ notice: { text: string } | null }> = store

export function reportImportNotice(text: string): void {
  store.set({ notice: { text } })
}
