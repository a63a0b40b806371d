import { createStore } from '../../../base/observable-store.ts'
import { cancelAllExportJobs, ExportJobs } from '../export-jobs.ts'
import { hasUnsavedChanges } from '../feedback/saved-file.ts'
import { reportFailedSave, saveProjectToDisk } from './file-flows.ts'

/** Which question about closing the window is open. */
export const CloseQuestion = createStore<{ question: 'unsaved-changes' | 'render-in-progress' | null }>({
  question: null,
})

const WIND_DOWN_MS = 5000

/** The window is about to close, and there is something to lose. */
export function askBeforeClosing(): void {
  CloseQuestion.set({ question: ExportJobs.get().jobs.length > 0 ? 'render-in-progress' : 'unsaved-changes' })
}

export async function answerUnsavedChanges(choice: 'save' | 'discard' | 'cancel'): Promise<void> {
  const bridge = globalThis.quorvel
  CloseQuestion.set({ question: null })
  if (choice === 'cancel') bridge?.cancelClose()
  else if (choice === 'discard') bridge?.confirmClose()
  else if (!(await reportFailedSave(saveProjectToDisk()))) bridge?.cancelClose()
  // Whatever was changed while it was saved would be lost.
  else if (hasUnsavedChanges()) askBeforeClosing()
  else bridge?.confirmClose()
}

export async function answerRenderInProgress(choice: 'stop' | 'cancel'): Promise<void> {
  CloseQuestion.set({ question: null })
  if (choice === 'cancel') return globalThis.quorvel?.cancelClose()
  // The page can't be closed before the renders have ended.
  await Promise.race([cancelAllExportJobs(), new Promise((resolve) => setTimeout(resolve, WIND_DOWN_MS))])
  if (hasUnsavedChanges()) CloseQuestion.set({ question: 'unsaved-changes' })
  else globalThis.quorvel?.confirmClose()
}
