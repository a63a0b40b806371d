import type { Project } from '../../../document/records/document-types.ts'
import { chooseSaveTarget, writeTo } from '../save-file-as.ts'
import { collectPackageEntries } from './package-entries.ts'
import { packageBaseName } from './package-names.ts'
import { writeArchive } from './write-archive.ts'

const ARCHIVE = { title: 'Pack Project', description: 'ZIP archive', mime: 'application/zip', extension: 'zip' }

/**
 * Writes the project with all that it needs into one archive, which is complete or absent. Answers the archive's name,
 * or null when the user cancelled. Fails with a sentence for the user.
 */
export async function packProject(
  project: Project,
  name = project.name,
  onProgress: (fraction: number) => void = () => {},
): Promise<string | null> {
  const target = await chooseSaveTarget(`${packageBaseName(name)}.zip`, ARCHIVE)
  if (!target) return null
  const entries = await collectPackageEntries(project, target.name)
  await writeTo(target, (write) => writeArchive(entries, write, onProgress))
  return target.name
}
