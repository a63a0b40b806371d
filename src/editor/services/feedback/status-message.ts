import { createStore, type ReadableStore } from '../../../base/observable-store.ts'
import { TaskList } from '../../../base/task-list.ts'

interface StatusMessage {
  /** Differs for every message, also when the text is the same. */
  id: number
  text: string
  tone: 'info' | 'error'
}

const store = createStore<{ message: StatusMessage | null }>({ message: null })
let lastId = 0
let endMessage = () => {}

/** What the status bar tells at the moment. */
export const StatusMessageStore: ReadableStore<{ message: StatusMessage | null }> = store

/** Replaces the message before. Running tasks are shown instead, so that the time of an error begins after them. */
export function showStatusMessage(text: string, tone: StatusMessage['tone'] = 'info', durationMs = 4000): void {
  endMessage()
  let timer: ReturnType<typeof setTimeout> | undefined
  const run = () => {
    clearTimeout(timer)
    if (tone === 'info' || TaskList.get().tasks.length === 0) timer = setTimeout(endMessage, durationMs)
  }
  const unsubscribe = tone === 'error' ? TaskList.subscribe(run) : undefined
  endMessage = () => {
    clearTimeout(timer)
    unsubscribe?.()
    store.set({ message: null })
  }
  store.set({ message: { id: ++lastId, text, tone } })
  run()
}
