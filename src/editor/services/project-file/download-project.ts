import type { Project } from '../../../document/records/document-types.ts'
import { downloadFile } from '../../../preview/export/output-destinations.ts'
import { defaultProjectFileName } from '../feedback/saved-file.ts'
import { encodeProjectFile } from './project-payload.ts'

export const PROJECT_MIME = 'application/vnd.quorvel.project'

type SavePicker = (options: object) => Promise<FileSystemFileHandle>

/** Saves without the host. Answers the file's name, or null when the user cancelled. */
export async function downloadProjectFile(
  project: Project,
  fileName = defaultProjectFileName(project.name),
): Promise<string | null> {
  const file = new Blob([await encodeProjectFile(project)], { type: PROJECT_MIME })
  const { showSaveFilePicker } = globalThis as { showSaveFilePicker?: SavePicker }
  if (showSaveFilePicker) {
    try {
      const types = [{ description: 'Quorvel project', accept: { [PROJECT_MIME]: ['.qvel'] } }]
      const handle = await showSaveFilePicker.call(globalThis, { suggestedName: fileName, types })
      const writable = await handle.createWritable()
      await writable.write(file)
      await writable.close()
      return handle.name
    } catch (error) {
      if (error instanceof DOMException && error.name === 'AbortError') return null
    }
  }
  downloadFile(file, fileName)
  return fileName
}
