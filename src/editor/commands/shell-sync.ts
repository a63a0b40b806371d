import type { MenuCommand } from '../../bridge/desktop-bridge.ts'
import { ExportJobs } from '../services/export-jobs.ts'
import { editorStore } from '../state/editor-store.ts'
import { invokeCommand } from './command-handlers.ts'
import { selectAll } from './select-all.ts'
import { defaultProjectFileName, hasUnsavedChanges, SavedFileStore } from '../services/feedback/saved-file.ts'
import { askBeforeClosing } from '../services/desktop/close-request.ts'
import { openDeliveredProject } from '../services/desktop/file-flows.ts'
import { isTextEntryElement } from '../state/text-entry.ts'

const isTyping = () => isTextEntryElement(document.activeElement)

const MENU_COMMANDS: Readonly<Record<MenuCommand, () => void>> = {
  new: () => invokeCommand('file.new'),
  open: () => invokeCommand('file.open'),
  save: () => invokeCommand('file.save'),
  'save-as': () => invokeCommand('file.saveAs'),
  'save-increment': () => invokeCommand('file.saveIncrement'),
  undo: () => editorStore.getState().undo(),
  redo: () => editorStore.getState().redo(),
  cut: () => void document.execCommand('cut'),
  copy: () => void document.execCommand('copy'),
  paste: () => void document.execCommand('paste'),
  'select-all': () => {
    if (isTyping()) document.execCommand('selectAll')
    else selectAll(false)
  },
  'select-inverse': () => {
    if (!isTyping()) selectAll(true)
  },
  'close-request': askBeforeClosing,
}

/** Keeps host and page in step. Answers what ends it. */
export function startDesktopSync(): () => void {
  const bridge = globalThis.quorvel
  if (!bridge) return () => {}
  const endings = [
    bridge.onMenuCommand((command) => MENU_COMMANDS[command]?.()),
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

function followRenders(): () => void {
  const isRendering = () => ExportJobs.get().jobs.length > 0
  const refuse = (event: BeforeUnloadEvent) => {
    if (isRendering()) event.preventDefault()
  }
  let told = isRendering()
  globalThis.quorvel?.setRendering(told)
  const stopListening = ExportJobs.subscribe(() => {
    if (told === isRendering()) return
    told = isRendering()
    globalThis.quorvel?.setRendering(told)
  })
  window.addEventListener('beforeunload', refuse)
  return () => {
    stopListening()
    window.removeEventListener('beforeunload', refuse)
    globalThis.quorvel?.setRendering(false)
  }
}
