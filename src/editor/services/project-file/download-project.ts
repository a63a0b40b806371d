import type { Project } from '../../../document/records/document-types.ts'
import { defaultProjectFileName } from '../feedback/saved-file.ts'
import { saveFileAs } from '../save-file-as.ts'
import { encodeProjectFile } from './project-payload.ts'

const PROJECT_FILE = {
  title: 'Save Project',
  description: 'Quorvel project',
  mime: 'application/vnd.quorvel.project',
  extension: 'qvel',
}

/** Saves without the host. Answers the file's name, or null when the user cancelled. */
export async function downloadProjectFile(
  project: Project,
  fileName = defaultProjectFileName(project.name),
): Promise<string | null> {
  return saveFileAs(new Blob([await encodeProjectFile(project)]), fileName, PROJECT_FILE)
}
