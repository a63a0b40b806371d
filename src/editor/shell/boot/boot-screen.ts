import { createStore, type ReadableStore } from '../../../base/observable-store.ts'

export interface BootScreenState {
  active: boolean
  label: string
  /** 0 to 1; null when unknown. */
  progress: number | null
}

const store = createStore<BootScreenState>({ active: true, label: 'Starting Up', progress: 0 })

/** What covers the editor while it starts and while a project is opened. */
export const BootScreen: ReadableStore<BootScreenState> = store

/** The start of the page is the first of them. */
let blockingLoads = 1
let isSettled = false
let settle = () => {}
const settled = new Promise<void>((resolve) => {
  settle = resolve
})

export function showBootStatus(label: string, progress: number | null = null): void {
  store.set({ active: true, label, progress })
  globalThis.quorvel?.splashStatus(label, progress)
}

function hideBootScreen() {
  store.set({ active: false, progress: 1 })
  globalThis.quorvel?.bootDone()
}

/** Covers the editor until the load ends. */
export function beginBlockingLoad(label: string): void {
  const wasShown = blockingLoads > 0
  blockingLoads++
  showBootStatus(label)
  if (!wasShown) globalThis.quorvel?.splashShow()
}

export function endBlockingLoad(): void {
  if (blockingLoads > 0 && --blockingLoads === 0) hideBootScreen()
}

/** Uncovers the editor for a question. Answers what `resumeBootScreen` needs. */
export function suspendBootScreen(): number {
  const count = blockingLoads
  blockingLoads = 0
  if (count > 0) hideBootScreen()
  return count
}

/** Without a label the editor stays uncovered, and only the loads count again. */
export function resumeBootScreen(count: number, label?: string): void {
  if (count <= 0) return
  const wasShown = blockingLoads > 0
  blockingLoads += count
  if (!label) return
  showBootStatus(label)
  if (!wasShown) globalThis.quorvel?.splashShow()
}

/** When loading never ends: uncovers the editor, and forgets what was stuck. */
export function dropBootScreen(): void {
  blockingLoads = 0
  store.set({ active: false, progress: null })
}

export function markStartupSettled(): void {
  isSettled = true
  settle()
}

export const hasStartupSettled = (): boolean => isSettled

export const whenStartupSettled = (): Promise<void> => settled
