import { pickFiles } from '../kit/pick-files.ts'
import { runAsTask } from '../../base/task-list.ts'
import { editorStore } from '../state/editor-store.ts'
import { beginBlockingLoad, endBlockingLoad } from '../services/session/boot-screen.ts'
import {
  installProject,
  useRestorableSession,
  restoreLastSession,
  startNewProject,
} from '../services/session/open-project.ts'
import { blockingWaveformLoad } from '../services/session/task-waits.ts'
import { registerCommandHandler } from './command-handlers.ts'
import { askToConfirm } from '../services/feedback/confirm-store.ts'
import { errorMessageOf, showErrorDialog } from '../services/feedback/error-dialog-store.ts'
import { hasUnsavedChanges, markProjectSaved, SavedFileStore } from '../services/feedback/saved-file.ts'
import { showStatusMessage } from '../services/feedback/status-message.ts'
import { packProject } from '../services/packing/pack-project.ts'
import { downloadProjectFile } from '../services/project-file/download-project.ts'
import { openProjectFile } from '../services/project-file/project-payload.ts'
import { isProjectLoadCancelled } from '../services/project-file/version-gate.ts'
import {
  nextIncrementFileName,
  openProjectFromDisk,
  reportFailedSave,
  saveProjectIncrement,
  saveProjectToDisk,
} from '../services/desktop/file-flows.ts'

/** The file that is being saved in place; null when none was chosen yet. */
let saving: { filePath: string | null } | null = null
let isAskedAgain = false

const save = (write: () => Promise<boolean>) => runAsTask('Saving project…', () => reportFailedSave(write()))

/**
 * Another save in place that comes meanwhile is the same wish, unless more was changed since. Saves to another file follow
 * in turn.
 */
async function saveOnce() {
  const { filePath } = SavedFileStore.get()
  isAskedAgain = saving?.filePath === filePath
  if (isAskedAgain) return
  const own = (saving = { filePath })
  const isSaved = await save(saveInPlace)
  if (saving !== own) return
  saving = null
  if (isSaved && isAskedAgain && hasUnsavedChanges()) await saveOnce()
}

const saveInPlace = () => (isDesktop() ? saveProjectToDisk() : download(knownName()))

/** In a browser without the host a project is saved as a download. */
async function download(fileName: string | null): Promise<boolean> {
  const { project, docVersion } = editorStore.getState()
  const written = await downloadProjectFile(project, fileName ?? undefined)
  if (written) markProjectSaved(project, written, docVersion)
  return written !== null
}

const isDesktop = () => globalThis.quorvel !== undefined
const knownName = () => SavedFileStore.get().fileName

async function confirmNewProject() {
  const isConfirmed = await askToConfirm({
    title: 'New Project',
    message: 'Start a new project? Unsaved changes will be lost.',
    confirmLabel: 'Start New',
    destructive: true,
  })
  if (isConfirmed) await startNewProject()
}

async function confirmRestore() {
  if (!useRestorableSession.get().available) return
  const isConfirmed = await askToConfirm({
    title: 'Restore Last Session',
    message:
      'Reopen the autosaved project from your previous session? The current project will be replaced and unsaved changes will be lost.',
    confirmLabel: 'Restore',
    destructive: true,
  })
  if (isConfirmed) await restoreLastSession()
}

function open() {
  if (isDesktop()) {
    openProjectFromDisk().catch(reportFailedOpening)
    return
  }
  pickFiles('.qvel', false, ([file]) => void openPickedFile(file))
}

function reportFailedOpening(error: unknown) {
  if (isProjectLoadCancelled(error)) return
  const fallback = 'The selected file could not be read as a Quorvel project.'
  showErrorDialog('Could not open project', errorMessageOf(error, fallback))
}

function confirmOpening({ name }: File): Promise<boolean> {
  return askToConfirm({
    title: 'Open Project',
    message: `Open ${name}? Unsaved changes will be lost.`,
    confirmLabel: 'Open',
    destructive: true,
  })
}

async function openPickedFile(file: File) {
  if (hasUnsavedChanges() && !(await confirmOpening(file))) return
  beginBlockingLoad(`Opening ${file.name}`)
  try {
    const project = await openProjectFile(file)
    installProject(project, { name: file.name, path: null })
    await blockingWaveformLoad(project)
  } catch (error) {
    reportFailedOpening(error)
  } finally {
    endBlockingLoad()
  }
}

async function pack() {
  const { project } = editorStore.getState()
  try {
    const written = await runAsTask('Packing project…', (task) =>
      packProject(project, knownName() ?? undefined, (fraction) => task.update(fraction)),
    )
    if (written) showStatusMessage(`Packed ${written}`)
  } catch (error) {
    showErrorDialog('Could not pack project', errorMessageOf(error, 'The project package could not be created.'))
  }
}

const HANDLERS: Readonly<Record<string, () => void>> = {
  'file.new': () => void confirmNewProject(),
  'file.open': open,
  'file.packProject': () => void pack(),
  'file.restoreSession': () => void confirmRestore(),
  'file.save': () => void saveOnce(),
  'file.saveAs': () => void save(() => (isDesktop() ? saveProjectToDisk({ saveAs: true }) : download(null))),
  'file.saveIncrement': () => {
    const name = knownName()
    if (name) void save(() => (isDesktop() ? saveProjectIncrement() : download(nextIncrementFileName(name))))
  },
}

/** For the page's whole life. Answers what ends it. */
export function installFileCommands(): () => void {
  const endings = Object.entries(HANDLERS).map(([id, run]) => registerCommandHandler(id, run))
  return () => endings.forEach((end) => end())
}
