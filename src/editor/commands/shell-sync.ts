import type { MenuCommand } from '../../bridge/desktop-bridge.ts'
import { ExportJobs } from '../services/export-jobs.ts'
import { editorStore } from '../state/editor-store.ts'
import { defaultProjectFileName, hasUnsavedChanges, SavedFileStore } from '../services/feedback/saved-file.ts'
import { askBeforeClosing } from '../services/desktop/close-request.ts'
import { openDeliveredProject } from '../services/desktop/file-flows.ts'
import { storeLastEdit } from '../services/session/session-autosave.ts'

const MENU_COMMANDS: Readonly<Record<MenuCommand, () => void>> = {
  'close-request': askBeforeClosing,
  'end-request': () => void storeLastEdit().then(() => globalThis.quorvel?.confirmClose()),
}

/** Keeps host and page in step. Answers what ends it. */
export function startDesktopSync(): () => void {
  const bridge = globalThis.quorvel
  if (!bridge) return askBeforeLeaving()
  const endings = [
    bridge.onMenuCommand((command) => MENU_COMMANDS[command]()),
    bridge.onOpenProject((file) => void openDeliveredProject(file)),
    followDocument(),
    followRenders(),
  ]
  // Only now, as the host sends its project in answer.
  bridge.rendererReady()
  return () => {
    for (const end of endings) end()
  }
}

function followDocument(): () => void {
  let told = ''
  const tell = () => {
    const { fileName, filePath } = SavedFileStore.get()
    const { name } = editorStore.getState().project
    const isDirty = hasUnsavedChanges()
    const state = JSON.stringify([isDirty, fileName, filePath, name])
    if (state === told) return
    told = state
    // The title is marked by what the host knows when it comes.
    globalThis.quorvel?.setDirty(isDirty)
    globalThis.quorvel?.setCanSaveIncrement(fileName !== null)
    globalThis.quorvel?.setTitle(fileName ?? defaultProjectFileName(name), filePath)
  }
  tell()
  const endings = [editorStore.subscribe(tell), SavedFileStore.subscribe(tell)]
  return () => {
    for (const end of endings) end()
  }
}

const isRendering = () => ExportJobs.get().jobs.length > 0

/** Without the host it's the browser that asks. */
function askBeforeLeaving(): () => void {
  const ask = (event: Event) => (hasUnsavedChanges() || isRendering()) && event.preventDefault()
  window.addEventListener('beforeunload', ask)
  return () => window.removeEventListener('beforeunload', ask)
}

function followRenders(): () => void {
  let told = isRendering()
  globalThis.quorvel?.setRendering(told)
  const stopListening = ExportJobs.subscribe(() => {
    if (told === isRendering()) return
    told = isRendering()
    globalThis.quorvel?.setRendering(told)
  })
  return () => {
    stopListening()
    globalThis.quorvel?.setRendering(false)
  }
}
