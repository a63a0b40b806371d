import type { Project } from '../../../document/records/document-types.ts'
import { encodePngAside } from '../../../preview/export/picture-encoder.ts'
import { withDrawnFrame } from '../../../preview/export/frame-capture.ts'
import { describePngColors } from '../../../preview/export/png-colors.ts'
import { downloadFile } from '../../../preview/export/output-destinations.ts'
import {
  getSnapshotDir,
  getSnapshotDirHandle,
  setSnapshotDir,
  setSnapshotDirHandle,
} from '../../../preview/performance-settings.ts'
import { canvasColorSpace, loadDisplayedColors } from '../../../render/compositor/color/displayed-colors.ts'
import { desktopChooseDirectory } from '../../services/desktop/choose-directory.ts'
import { drawWithFreshMedia } from '../../services/media-refresh.ts'
import { showStatusMessage } from '../../services/feedback/status-message.ts'
import { getActiveComp } from '../../state/document-lookups.ts'
import { editorStore } from '../../state/editor-store.ts'
import { frameFileName, uniquePngName } from './file-names.ts'
import { pickPageFolder } from '../../services/desktop/page-folder-picker.ts'

/** Somewhere to put files, with no overwriting. */
interface Folder {
  isTaken: (name: string) => Promise<boolean | null>
  write: (name: string, data: Blob) => Promise<boolean>
}

function hostFolder(path: string): Folder {
  const bridge = globalThis.quorvel!
  return {
    isTaken: (name) => bridge.fileExists(path, name).catch(() => false),
    async write(name, data) {
      const bytes = new Uint8Array(await data.arrayBuffer())
      return bridge.saveBinaryFile(path, name, bytes).then(
        ({ ok }) => ok,
        () => false,
      )
    },
  }
}

function pageFolder(handle: FileSystemDirectoryHandle): Folder {
  return {
    isTaken: (name) =>
      handle.getFileHandle(name).then(
        () => true,
        (error: unknown) => (error instanceof DOMException && error.name === 'NotFoundError' ? false : null),
      ),
    async write(name, data) {
      try {
        const file = await handle.getFileHandle(name, { create: true })
        const writable = await file.createWritable()
        await writable.write(data)
        await writable.close()
        return true
      } catch {
        return false
      }
    },
  }
}

/** Saves take turns: two that looked for a free name at the same time would find the same one. */
let lastSave: Promise<unknown> = Promise.resolve()

/** Answers the file's name, or null when the folder takes no files. */
function saveIn(folder: Folder, base: string, data: Blob): Promise<string | null> {
  const save = lastSave.then(async () => {
    const name = await uniquePngName(base, folder.isTaken)
    return (await folder.write(name, data)) ? name : null
  })
  lastSave = save.catch(() => null)
  return save
}

function knownFolder(): Folder | null {
  const handle = getSnapshotDirHandle()
  if (handle) return pageFolder(handle)
  const path = getSnapshotDir()
  return path && globalThis.quorvel ? hostFolder(path) : null
}

/** Asks the user; the folder is kept for the next time. Null when none was chosen, undefined when nobody can ask. */
async function chooseFolder(): Promise<Folder | null | undefined> {
  if (globalThis.quorvel) {
    const path = await desktopChooseDirectory('snapshot-dir', getSnapshotDir())
    if (!path) return null
    setSnapshotDir(path)
    return hostFolder(path)
  }
  const handle = await pickPageFolder('quorvel-snapshots')
  if (!handle) return handle
  setSnapshotDirHandle(handle)
  return pageFolder(handle)
}

/** Answers the file's name, or null when the user chose no folder. */
async function saveFile(base: string, data: Blob): Promise<string | null> {
  const known = knownFolder()
  const kept = known && (await saveIn(known, base, data))
  if (kept) return kept
  const chosen = await chooseFolder()
  if (chosen === null) return null
  const saved = chosen && (await saveIn(chosen, base, data))
  if (saved) return saved
  downloadFile(data, `${base}.png`)
  return `${base}.png`
}

/** Writes the frame at the playhead to a file, at the composition's full size. */
export async function saveFrameAsPng(): Promise<void> {
  const { project, currentTime } = editorStore.getState()
  const comp = getActiveComp(project)
  if (!comp) return
  const { data, isComplete } = await drawWithFreshMedia(comp, (...fresh) =>
    withDrawnFrame(...fresh, currentTime, async (surface, isDrawn) => ({
      data: await encodePng(surface, project),
      isComplete: isDrawn,
    })),
  )
  const name = await saveFile(frameFileName(comp.name, Math.round(currentTime * comp.fps)), data)
  if (!name) return
  showStatusMessage(`Saved ${name}`)
  if (!isComplete) showStatusMessage(`Saved ${name}, but some media were not ready and are missing in it`, 'error')
}

async function encodePng(surface: OffscreenCanvas, { colorManagement }: Project): Promise<Blob> {
  const { width, height } = surface
  const colors = await loadDisplayedColors(colorManagement)
  const file = await encodePngAside(surface, { width, height, colorSpace: canvasColorSpace(colors) })
  return describePngColors(file, colors)
}

/** For buttons and menus. */
export function startSaveFrame(): void {
  saveFrameAsPng().catch((error: unknown) => {
    const message = error instanceof Error ? error.message : ''
    showStatusMessage(message || 'Snapshot failed', 'error')
  })
}
