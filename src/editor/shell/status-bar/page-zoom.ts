import { createStore, type ReadableStore } from '../../../base/observable-store.ts'
import { settingsStorage } from '../../../base/settings-storage.ts'

const STORAGE_KEY = 'quorvel:ui-zoom'

/** Coarse at the ends and fine around 1; counted in thousandths, which add up exactly. */
function listSteps(): number[] {
  const steps: number[] = []
  for (let count = 500; count <= 2000; count += count >= 800 && count < 1200 ? 25 : 50) steps.push(count / 1000)
  return steps
}

export const PAGE_ZOOM_STEPS: readonly number[] = listSteps()
const ORIGINAL_SIZE = PAGE_ZOOM_STEPS.indexOf(1)

const store = createStore({ index: ORIGINAL_SIZE })

/** The size of the whole interface, as a step of `PAGE_ZOOM_STEPS`. */
export const PageZoomStore: ReadableStore<{ index: number }> = store

function apply(index: number) {
  store.set({ index })
  globalThis.zoomBridge?.setZoomFactor(PAGE_ZOOM_STEPS[index]!)
}

/** Only the host can zoom the page. */
export const canZoomPage = (): boolean => typeof globalThis.zoomBridge?.setZoomFactor === 'function'

/** At the start of the page. Without a stored size the page keeps the host's. */
export function restorePageZoom(): void {
  const text = settingsStorage.get(STORAGE_KEY)
  const stored = Number(text)
  if (!canZoomPage() || text === null || text.trim() === '' || !Number.isFinite(stored)) return
  const distance = (index: number) => Math.abs(PAGE_ZOOM_STEPS[index]! - stored)
  // Of two steps that are equally near the original size wins, else the lower one.
  const nearest = [...PAGE_ZOOM_STEPS.keys()].reduce(
    (best, index) => (distance(index) < distance(best) ? index : best),
    ORIGINAL_SIZE,
  )
  apply(nearest)
}

export function stepPageZoom(steps: 1 | -1): void {
  const index = Math.min(Math.max(0, store.get().index + steps), PAGE_ZOOM_STEPS.length - 1)
  if (!canZoomPage()) return
  apply(index)
  settingsStorage.set(STORAGE_KEY, String(PAGE_ZOOM_STEPS[index]))
}

/** "82.5%" */
export function formatPageZoom(factor: number): string {
  return `${Number((factor * 100).toFixed(1))}%`
}
