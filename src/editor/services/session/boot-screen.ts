import { createStore } from '../../../base/observable-store.ts'
import { storeHook } from '../../kit/use-store.ts'

interface BootScreenState {
  active: boolean
  label: string
  /** 0 to 1; null when unknown. */
  progress: number | null
}

const store = createStore<BootScreenState>({ active: true, label: 'Starting Up', progress: 0 })
/** What covers the editor while it starts and while a project is opened. */
export const useBootScreen = storeHook(store)

/** The start of the page is the first of them. */
let blockingLoads = 1
/** Questions for which the editor stays uncovered, whatever loads meanwhile. */
let openQuestions = 0
let settle = () => {}
const settled = new Promise<void>((resolve) => {
  settle = resolve
})

/** A late word of a load that was given up doesn't cover the editor again: nothing would uncover it. */
export function showBootStatus(label: string, progress: number | null = null): void {
  store.set({ active: blockingLoads > 0 && openQuestions === 0, label, progress })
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

/** Whether a project is being opened while the editor still starts. */
export const isLoadingBesideStart = (): boolean => blockingLoads > 1

/** For what the user must see: calls `show` at once, or when the editor is next uncovered. */
export function whenUncovered(show: () => void): void {
  if (!store.get().active) return show()
  const stopWaiting = store.subscribe(({ active }) => {
    if (active) return
    stopWaiting()
    show()
  })
}

/** Uncovers the editor for a question. Loads go on, and end, meanwhile. */
export function suspendBootScreen(): void {
  openQuestions++
  if (blockingLoads > 0) hideBootScreen()
}

/** After the question. Without a label the editor stays uncovered until a load has something to say. */
export function resumeBootScreen(label?: string): void {
  openQuestions--
  if (!label || blockingLoads === 0) return
  showBootStatus(label)
  globalThis.quorvel?.splashShow()
}

/** When loading never ends: uncovers the editor, and forgets what was stuck. */
export function dropBootScreen(): void {
  blockingLoads = 0
  store.set({ active: false, progress: null })
}

export const markStartupSettled = (): void => settle()

export const whenStartupSettled = (): Promise<void> => settled
