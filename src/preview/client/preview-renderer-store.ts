import { createStore } from '../../base/observable-store.ts'
import { settingsStorage } from '../../base/settings-storage.ts'

export type RenderThread = 'main' | 'worker'
export type RendererStatus = 'initializing' | 'ready' | 'unsupported' | 'error'

interface PreviewRenderer {
  /** The user's choice. */
  thread: RenderThread
  /** Grows with every choice, also of the same thread: a failed worker is then tried again. */
  revision: number
  status: RendererStatus
  actualThread: RenderThread | null
  fallbackReason: string | null
  /** The scale in use while it is below the chosen one. */
  adaptiveResolution: number | null
  /** Whether the picture on the screen is not yet the one that is wanted. */
  loading: boolean
}

const THREAD_KEY = 'quorvel-preview-render-thread'

export const PreviewRendererStore = createStore<PreviewRenderer>({
  thread: settingsStorage.get(THREAD_KEY) === 'main' ? 'main' : 'worker',
  revision: 0,
  status: 'initializing',
  actualThread: null,
  fallbackReason: null,
  adaptiveResolution: null,
  loading: false,
})

export function setRenderThread(thread: RenderThread): void {
  settingsStorage.set(THREAD_KEY, thread)
  PreviewRendererStore.set(({ revision }) => ({ thread, revision: revision + 1 }))
}

export function setPreviewLoading(loading: boolean): void {
  PreviewRendererStore.set({ loading })
}

export function setAdaptiveResolution(selected: number, actual: number): void {
  PreviewRendererStore.set({ adaptiveResolution: actual < selected ? actual : null })
}

/** Resolves when the renderer has started or failed to, or when the signal is aborted. */
export function whenRendererSettled(signal: AbortSignal): Promise<void> {
  const isOver = () => signal.aborted || PreviewRendererStore.get().status !== 'initializing'
  if (isOver()) return Promise.resolve()
  return new Promise((resolve) => {
    const settle = () => {
      if (!isOver()) return
      stopListening()
      signal.removeEventListener('abort', settle)
      resolve()
    }
    const stopListening = PreviewRendererStore.subscribe(settle)
    signal.addEventListener('abort', settle)
  })
}
