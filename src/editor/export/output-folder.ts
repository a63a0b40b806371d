import { useEffect, useState } from 'react'
import { desktopChooseDirectory } from '../services/desktop/choose-directory.ts'
import { isSequenceFormat } from '../../preview/export/output-formats.ts'
import { getRenderDir } from '../../preview/performance-settings.ts'
import { shownOutputName, type ExportForm } from './export-form.ts'
import { canPickPageFolder, pickPageFolder } from '../services/desktop/page-folder-picker.ts'

type LocationChange = Pick<ExportForm, 'location' | 'locationLabel'>

/** The last one that the page was given; pages can't store it. */
let pickedFolder: FileSystemDirectoryHandle | null = null

const pageLocation = (pageFolder: FileSystemDirectoryHandle): LocationChange => ({
  location: { dirPath: null, pageFolder },
  locationLabel: pageFolder.name,
})

/** Where the dialog opens again, when that can't be read from its settings. */
export const rememberedLocation = (): LocationChange | null => pickedFolder && pageLocation(pickedFolder)

/** Asks for a folder. Null when the user chose none. */
export async function browseOutputFolder({ location }: ExportForm): Promise<LocationChange | null> {
  const path = await desktopChooseDirectory('export-output-dir', location.dirPath ?? '')
  if (path) return { location: { dirPath: path, pageFolder: null }, locationLabel: path }
  if (globalThis.quorvel) return null
  const pageFolder = await pickPageFolder('quorvel-render-output')
  if (pageFolder === undefined) return { location: { dirPath: null, pageFolder: null }, locationLabel: 'Downloads' }
  pickedFolder = pageFolder ?? pickedFolder
  return pageFolder && pageLocation(pageFolder)
}

interface FolderCheck {
  error: string | null
  /** The output is there already. */
  exists: boolean
  /** The user's usual folder, where the chosen one is gone. */
  replacement: string | null
}

const FINE: FolderCheck = { error: null, exists: false, replacement: null }

async function checkFolder(form: ExportForm): Promise<FolderCheck> {
  const { dirPath, pageFolder } = form.location
  const bridge = globalThis.quorvel
  const name = shownOutputName(form)
  if (!bridge) {
    const needsFolder = isSequenceFormat(form.format) && !pageFolder && canPickPageFolder()
    if (needsFolder) return { ...FINE, error: 'Choose an output folder for the image sequence, click Browse.' }
    return { ...FINE, exists: pageFolder !== null && (await existsInPageFolder(pageFolder, name, form)) }
  }
  if (!dirPath) {
    return { ...FINE, error: 'No output folder chosen. Click Browse to pick where the render will be saved.' }
  }
  const isValid = (path: string) => bridge.dirValid(path).catch(() => false)
  if (await isValid(dirPath)) return { ...FINE, exists: await bridge.fileExists(dirPath, name).catch(() => false) }
  const usual = getRenderDir()
  if (usual && usual !== dirPath && (await isValid(usual))) return { ...FINE, replacement: usual }
  return { ...FINE, error: "The selected output folder no longer exists or isn't writable. Pick a different folder." }
}

async function existsInPageFolder(folder: FileSystemDirectoryHandle, name: string, { format }: ExportForm) {
  const found = isSequenceFormat(format) ? folder.getDirectoryHandle(name) : folder.getFileHandle(name)
  return found.then(
    () => true,
    () => false,
  )
}

/** Follows the form; `runState` makes it look again after each render. */
export function useFolderCheck(form: ExportForm, runState: string, replace: (change: LocationChange) => void) {
  const [check, setCheck] = useState(FINE)
  const { location, format } = form
  const name = shownOutputName(form)
  useEffect(() => {
    let isLatest = true
    checkFolder(form).then((result) => {
      if (!isLatest) return
      setCheck(result)
      if (result.replacement) {
        replace({ location: { dirPath: result.replacement, pageFolder: null }, locationLabel: result.replacement })
      }
    }, console.error)
    return () => {
      isLatest = false
    }
    // The rest of the form has no part in the answer.
    // eslint-disable-next-line react-hooks/exhaustive-deps
  }, [location, format, name, runState])
  return check
}
