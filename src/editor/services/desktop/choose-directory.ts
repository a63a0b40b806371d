import { folderOfPath } from '../../../media/asset-store/desktop-paths.ts'
import { errorMessageOf, showErrorDialog } from '../feedback/error-dialog-store.ts'
import { SavedFileStore } from '../feedback/saved-file.ts'

type FolderPurpose = 'render-dir' | 'presets-dir' | 'snapshot-dir' | 'export-output-dir' | 'formula-skill-dir'

/** The folder chosen last for each purpose. */
const chosen = new Map<FolderPurpose, string>()

/**
 * Asks for a folder, beginning at the given one, at the one chosen last for this purpose, or beside the project's file.
 * Null without the host, when the user chose none, and after telling that the dialog failed.
 */
export async function desktopChooseDirectory(purpose: FolderPurpose, startFolder = ''): Promise<string | null> {
  const start = startFolder || chosen.get(purpose) || folderOfPath(SavedFileStore.get().filePath ?? '')
  const folder = (await globalThis.quorvel?.chooseDirectory(start || null).catch(reportFailure)) ?? null
  if (folder?.trim()) chosen.set(purpose, folder.trim())
  return folder
}

function reportFailure(error: unknown): null {
  showErrorDialog('Could not choose a folder', errorMessageOf(error, 'The dialog could not be shown.'))
  return null
}
