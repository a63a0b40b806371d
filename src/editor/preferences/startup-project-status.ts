import { createStore } from '../../base/observable-store.ts'
import { storeHook } from '../kit/use-store.ts'
import { askToConfirm } from '../services/feedback/confirm-store.ts'
import { errorMessageOf } from '../services/feedback/error-dialog-store.ts'
import { showStatusMessage } from '../services/feedback/status-message.ts'
import {
  clearStartupProject,
  readStartupProjectInfo,
  saveStartupProject,
  type StartupProjectInfo,
} from '../services/session/startup-project.ts'
import { editorStore } from '../state/editor-store.ts'

interface StartupProjectStatus {
  /** Undefined until it was read for the first time. */
  info: StartupProjectInfo | null | undefined
  busy: 'saving' | 'clearing' | null
  error: string | null
}

const store = createStore<StartupProjectStatus>({ info: undefined, busy: null, error: null })

/** Outlives the page of the preferences, as packing goes on when the user leaves it. */
export const useStartupProjectStatus = storeHook(store)

export async function refreshStartupProject(): Promise<void> {
  const before = store.get().info
  const info = await readStartupProjectInfo()
  // What was saved or cleared meanwhile is newer.
  if (store.get().info === before) store.set({ info })
}

/** For when the page that showed it is left. A failure that comes later waits for the next visit. */
export function forgetStartupProjectError(): void {
  store.set({ error: null })
}

/** Also in the status bar: the user may have left the preferences by now. */
function fail(error: string) {
  store.set({ error, busy: null })
  showStatusMessage(error, 'error')
}

/** Asks first when there is a startup project already. */
export async function saveCurrentAsStartupProject(): Promise<void> {
  const { info } = store.get()
  const message = `Replace "${info?.name}" with the current project? The previous startup project and all of its packed assets will be removed.`
  const question = { title: 'Replace Startup Project', message, confirmLabel: 'Replace', destructive: true }
  if (info && !(await askToConfirm(question))) return
  store.set({ busy: 'saving', error: null })
  try {
    store.set({ info: await saveStartupProject(editorStore.getState().project), busy: null })
  } catch (error) {
    console.error('[preferences] could not save the startup project:', error)
    fail(errorMessageOf(error, 'The project could not be saved as the startup project.'))
  }
}

export async function askToClearStartupProject({ name }: StartupProjectInfo): Promise<void> {
  const message = `Remove "${name}" and its packed assets? New projects will start with an empty composition.`
  if (!(await askToConfirm({ title: 'Clear Startup Project', message, confirmLabel: 'Clear', destructive: true })))
    return
  store.set({ busy: 'clearing', error: null })
  try {
    await clearStartupProject()
    store.set({ info: null, busy: null })
  } catch (error) {
    console.error('[preferences] could not clear the startup project:', error)
    fail('The startup project could not be removed.')
  }
}

const counted = (count: number, noun: string) => `${count} ${noun}${count === 1 ? '' : 's'}`

function sizeText(bytes: number): string {
  if (bytes < 1024) return `${bytes} B`
  const power = Math.min(3, Math.floor(Math.log2(bytes) / 10))
  const size = bytes / 1024 ** power
  return `${size.toFixed(size < 10 ? 1 : 0)} ${['KB', 'MB', 'GB'][power - 1]}`
}

export function describeStartupProject({
  compositionCount,
  assetCount,
  byteSize,
  savedAt,
}: StartupProjectInfo): string {
  const time = new Date(savedAt).toLocaleString(undefined, { dateStyle: 'medium', timeStyle: 'short' })
  return [
    counted(compositionCount, 'composition'),
    counted(assetCount, 'asset'),
    sizeText(byteSize),
    `Saved ${time}`,
  ].join(' · ')
}
