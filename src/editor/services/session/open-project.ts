import { createStore } from '../../../base/observable-store.ts'
import { storeHook } from '../../kit/use-store.ts'
import type { Project } from '../../../document/records/document-types.ts'
import { lackingFramesText } from '../../../media/asset-store/disk-sequence.ts'
import { reportImportNotice } from '../../../media/import/import-notices.ts'
import { missingFontsIn } from '../../../render/content/fonts/missing-fonts.ts'
import { editorStore } from '../../state/editor-store.ts'
import { showErrorDialog } from '../feedback/error-dialog-store.ts'
import { SavedFileStore } from '../feedback/saved-file.ts'
import { loadAutosavedSession } from '../project-file/autosave.ts'
import { isProjectLoadCancelled } from '../project-file/version-gate.ts'
import { refreshChangedMedia } from '../media-refresh.ts'
import { beginBlockingLoad, endBlockingLoad, showBootStatus } from './boot-screen.ts'
import { openStartupProject } from './startup-project.ts'
import { blockingWaveformLoad } from './task-waits.ts'

const restorable = createStore({ available: false })

/** Whether the last session can be brought back. */
export const useRestorableSession = storeHook(restorable)

export const setSessionRestorable = (available: boolean): void => restorable.set({ available })

interface ProjectFileName {
  name: string
  path: string | null
}

/** Puts a project in place of the open one. It belongs to a file from the same moment on, or to none. */
export function installProject(project: Project, file: ProjectFileName | null, { isSaved = true } = {}): void {
  editorStore.getState().setProject(project)
  const savedVersion = isSaved ? editorStore.getState().docVersion : -1
  if (file) SavedFileStore.markSaved(file.name, savedVersion, file.path)
  else SavedFileStore.resetSavedFile(savedVersion)
  void refreshChangedMedia()
  void tellWhatIsMissing(project)
}

/** Grows with each project that is opened or imported. */
let opened = 0

type ProjectItems = Pick<Project, 'assets' | 'compositions'>

export async function tellWhatIsMissing({ assets, compositions }: ProjectItems): Promise<void> {
  const own = ++opened
  const missing = assets.filter(({ objectUrl }) => !objectUrl).length
  const fonts = await missingFontsIn(compositions)
  if (own !== opened) return
  const relink =
    missing === 1 ? '1 media file is missing. Reimport it' : `${missing} media files are missing. Reimport them`
  const texts = [
    ...(missing > 0 ? [`${relink} from the Project panel.`] : []),
    ...assets.map(lackingFramesText).filter(Boolean),
    ...(fonts.length > 0 ? [`Missing fonts are replaced: ${fonts.join(', ')}.`] : []),
  ]
  if (texts.length > 0) reportImportNotice(texts.join(' '))
}

/** Answers whether the last session is open again. */
export async function restoreLastSession(): Promise<boolean> {
  beginBlockingLoad('Restoring Last Session')
  try {
    const project = await loadSession()
    if (!project) return false
    showBootStatus('Loading Project Assets')
    if (!installSession(project)) return false
    setSessionRestorable(false)
    await blockingWaveformLoad(project)
    return true
  } finally {
    endBlockingLoad()
  }
}

function installSession(project: Project): boolean {
  try {
    installProject(project, null, { isSaved: false })
    return true
  } catch (error) {
    console.error('[boot] restored project could not be applied:', error)
    showErrorDialog(
      'Could not restore last session',
      'The autosaved project appears to be damaged and could not be opened. Your current project is unchanged.',
    )
    return false
  }
}

async function loadSession(): Promise<Project | null> {
  try {
    const project = await loadAutosavedSession()
    if (!project) setSessionRestorable(false)
    return project
  } catch (error) {
    console.error('[boot] session restore failed:', error)
    showErrorDialog(
      'Could not restore last session',
      'The autosaved project data could not be read, it may be corrupted. Your current project is unchanged, and project files you saved to disk are unaffected.',
    )
    return null
  }
}

/** A new document, from the startup project when there is one. */
export async function startNewProject(): Promise<void> {
  beginBlockingLoad('Opening Startup Project')
  try {
    const project = await openStartupProject().catch(reportStartupProject)
    if (project) {
      installProject(project, null)
      // All projects that begin so have the same compositions, and guides belong to these.
      for (const { id } of project.compositions) editorStore.getState().clearGuides(id)
      await blockingWaveformLoad(project)
    } else {
      editorStore.getState().newProject()
      SavedFileStore.resetSavedFile(editorStore.getState().docVersion)
    }
  } finally {
    endBlockingLoad()
  }
}

function reportStartupProject(error: unknown): null {
  if (isProjectLoadCancelled(error)) return null
  console.error('[boot] startup project could not be opened:', error)
  showErrorDialog(
    'Could not open startup project',
    'The saved startup project could not be read, it may be damaged. A blank project was created instead — you can set a new startup project in Preferences.',
  )
  return null
}
