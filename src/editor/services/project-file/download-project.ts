import type { Project } from '../../../document/records/document-types.ts'
import { defaultProjectFileName } from '../feedback/saved-file.ts'
import { saveFileAs } from '../save-file-as.ts'
import { encodeProjectFile } from './project-payload.ts'

const PROJECT_MIME = 'application/vnd.quorvel.project'

/** Saves without the host. Answers the file's name, or null when the user cancelled. */
export async function downloadProjectFile(
  project: Project,
  fileName = defaultProjectFileName(project.name),
): Promise<string | null> {
  const file = new Blob([await encodeProjectFile(project)], { type: PROJECT_MIME })
  return saveFileAs(file, fileName, 'Quorvel project', '.qvel')
}
