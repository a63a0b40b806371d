import { createStore, type ReadableStore } from '../../../base/observable-store.ts'

interface StatusMessage {
  /** Differs for every message, also when the text is the same. */
  id: number
  text: string
  tone: 'info' | 'error'
}

const store = createStore<{ message: StatusMessage | null }>({ message: null })
let lastId = 0
let timer: ReturnType<typeof setTimeout> | undefined

/** What the status bar tells at the moment. */
export const StatusMessageStore: ReadableStore<{ message: StatusMessage | null }> = store

/** Replaces the message before. */
export function showStatusMessage(text: string, tone: StatusMessage['tone'] = 'info', durationMs = 4000): void {
  clearTimeout(timer)
  store.set({ message: { id: ++lastId, text, tone } })
  timer = setTimeout(() => store.set({ message: null }), durationMs)
}
