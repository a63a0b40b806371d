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
let timer: ReturnType<typeof setTimeout> | undefined
/** How long the message is still to be seen, and since when it is. */
let leftMs = 0
let shownSince: number | null = null

/** What the status bar tells at the moment. */
export const StatusMessageStore: ReadableStore<{ message: StatusMessage | null }> = store

/** Replaces the message before. The time behind a running task, which is shown instead, doesn't count. */
export function showStatusMessage(text: string, tone: StatusMessage['tone'] = 'info', durationMs = 4000): void {
  pause()
  store.set({ message: { id: ++lastId, text, tone } })
  leftMs = durationMs
  if (TaskList.get().tasks.length === 0) run()
}

function run() {
  shownSince = performance.now()
  timer = setTimeout(() => {
    shownSince = null
    store.set({ message: null })
  }, leftMs)
}

function pause() {
  clearTimeout(timer)
  if (shownSince !== null) leftMs -= performance.now() - shownSince
  shownSince = null
}

TaskList.subscribe(({ tasks }) => {
  if (tasks.length > 0) pause()
  else if (store.get().message && shownSince === null) run()
})
