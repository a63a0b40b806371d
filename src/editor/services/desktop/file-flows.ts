import { PROJECT_EXTENSION } from '../../../bridge/app-config.ts'
import type { DesktopBridge, OpenedProjectFile } from '../../../bridge/desktop-bridge.ts'
import { baseNameOfPath, folderOfPath, joinPath } from '../../../media/asset-store/desktop-paths.ts'
import { editorStore } from '../../state/editor-store.ts'
import { beginBlockingLoad, endBlockingLoad } from '../session/boot-screen.ts'
import { installProject } from '../session/open-project.ts'
import { blockingWaveformLoad } from '../session/task-waits.ts'
import { askToConfirm } from '../feedback/confirm-store.ts'
import { errorMessageOf, showErrorDialog } from '../feedback/error-dialog-store.ts'
import { defaultProjectFileName, markProjectSaved, SavedFileStore } from '../feedback/saved-file.ts'
import { decodeProjectFile, encodeProjectFile } from '../project-file/project-payload.ts'
import { isProjectLoadCancelled } from '../project-file/version-gate.ts'

const PROJECT_FILES = { name: 'Quorvel Project', extension: PROJECT_EXTENSION }

/** A server that has gone away may never answer. The saves that follow, to another place, mustn't wait for it. */
const SILENCE_MS = 10_000

/** Waits for the host's answer, and lets the next save begin when there is none. */
type AskHost = <Answer>(answer: Promise<Answer>) => Promise<Answer>

let lastTurn: Promise<unknown> = Promise.resolve()
/** Saves by their numbers, as a late one may end after the next. */
let lastBegun = 0
let lastDone = 0

/** One save after the other: the next goes to the place that was chosen for the one before. */
function inTurn(save: (ask: AskHost) => Promise<boolean>): Promise<boolean> {
  let giveWay = () => {}
  const silence = new Promise<void>((resolve) => (giveWay = resolve))
  const ask: AskHost = async (answer) => {
    const timer = setTimeout(giveWay, SILENCE_MS)
    return answer.finally(() => clearTimeout(timer))
  }
  const own = lastTurn.then(() => save(ask))
  lastTurn = Promise.race([own.catch(() => {}), silence])
  return own
}

/** Answers whether the project was written; not when the user cancelled. */
export function saveProjectToDisk({ saveAs = false }: { saveAs?: boolean } = {}): Promise<boolean> {
  return inTurn(async (ask) => {
    const { fileName, filePath } = SavedFileStore.get()
    const name = fileName ?? defaultProjectFileName(editorStore.getState().project.name)
    return writeProject(name, saveAs ? null : filePath, ask)
  })
}

/** Saves under the next number that is free, and goes on with that file. */
export function saveProjectIncrement(): Promise<boolean> {
  return inTurn(async (ask) => {
    const bridge = globalThis.quorvel
    const { fileName, filePath } = SavedFileStore.get()
    if (!bridge || !fileName) return false
    const folder = filePath && folderOfPath(filePath)
    let name = nextIncrementFileName(fileName)
    while (folder && (await ask(bridge.fileExists(folder, name)).catch(() => false))) name = nextIncrementFileName(name)
    return writeProject(name, folder ? joinPath(folder, name) : null, ask)
  })
}

/** Without a path the user is asked for one. */
async function writeProject(name: string, path: string | null, ask: AskHost): Promise<boolean> {
  const bridge = globalThis.quorvel
  const own = ++lastBegun
  if (!bridge || (path && !(await mayReplace(bridge, path, ask)))) return false
  // The file refers to media from its own place.
  const place =
    path ?? (await bridge.chooseSavePath({ title: 'Save Project', defaultName: name, filter: PROJECT_FILES }))
  if (!place) return false
  const { project, docVersion } = editorStore.getState()
  const contents = await encodeProjectFile(project, { filePath: place })
  const written = await ask(bridge.saveFile(name, contents, place))
  if (!written) return false
  // The user goes on in the file that was saved to since.
  if (own < lastDone) return true
  lastDone = own
  // What was changed while the host wrote is still unsaved.
  markProjectSaved(project, baseNameOfPath(written), docVersion, written)
  return true
}

/** Two people may have the same project open, or one person in two places. */
async function mayReplace(bridge: DesktopBridge, path: string, ask: AskHost): Promise<boolean> {
  if (!(await ask(bridge.isFileOvertaken(path)).catch(() => false))) return true
  const name = baseNameOfPath(path)
  return askToConfirm({
    title: 'Project Changed on Disk',
    message: `“${name}” was saved by someone else or in another window since you opened it. Replace that version with yours? To keep both, cancel and use File → Save As.`,
    confirmLabel: 'Replace',
    destructive: true,
  })
}

/** "scene.qvel" becomes "scene 2.qvel", "take09.qvel" becomes "take10.qvel". */
export function nextIncrementFileName(name: string): string {
  const [, stem, digits] = /^(.*?)(\d+)\.qvel$/s.exec(name) ?? []
  if (digits !== undefined) return `${stem}${BigInt(digits) + 1n}.qvel`
  return `${name.replace(/\.qvel$/i, '')} 2.qvel`
}

/** Lets the user choose a project, which the application opens afresh. */
export async function openProjectFromDisk(): Promise<boolean> {
  return (await globalThis.quorvel?.openProjectInNewInstance()) ?? false
}

/** Opens a file that the host has read. Tells the user itself when that fails. */
export async function openDeliveredProject({ name, path, contents }: OpenedProjectFile): Promise<void> {
  beginBlockingLoad(`Opening ${name}`)
  try {
    const project = await decodeProjectFile(contents, { fileName: name, filePath: path })
    installProject(project, { name, path })
    globalThis.quorvel?.projectLoaded(path).catch(() => {})
    await blockingWaveformLoad(project)
  } catch (error) {
    if (isProjectLoadCancelled(error)) return
    const fallback = 'The file could not be read as a Quorvel project.'
    showErrorDialog('Could not open project', errorMessageOf(error, fallback))
  } finally {
    endBlockingLoad()
  }
}

/** Runs a save that nobody waits for, and tells the user when it fails. */
export async function reportFailedSave(save: Promise<boolean>): Promise<boolean> {
  try {
    return await save
  } catch (error) {
    showErrorDialog('Could not save project', errorMessageOf(error, 'The project could not be saved.'))
    return false
  }
}
