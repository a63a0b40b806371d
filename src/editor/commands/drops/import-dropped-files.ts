import { importImageSequence } from '../../../media/import/import-media.ts'
import { groupImageSequences } from '../../../media/import/image-sequence.ts'
import { reportImportFailures, type ImportFailure } from '../imports/import-failures.ts'
import { importFileAsItem } from '../imports/import-file.ts'
import { askAboutPsdFiles } from '../imports/import-psd.ts'
import type { ImportedItem } from '../imports/imported-item.ts'

/** Numbered frames first, then the other files in their order. A file that can't be read is told and holds up no other. */
export async function importDroppedFiles(dropped: Promise<readonly File[]>): Promise<ImportedItem[]> {
  const failures: ImportFailure[] = []
  const files = await dropped.catch((error: unknown) => {
    failures.push({ name: 'Folder', error })
    return []
  })
  const { sequences, rest } = await groupImageSequences(files)
  askAboutPsdFiles(rest)
  const jobs = [
    ...sequences.map((group) => ({ name: group.name, run: () => importImageSequence(group.files, group.name) })),
    ...rest.map((file) => ({ name: file.name, run: () => importFileAsItem(file) })),
  ]
  const imported: ImportedItem[] = []
  for (const { name, run } of jobs) {
    try {
      const item = await run()
      if (item) imported.push(item)
    } catch (error) {
      failures.push({ name, error })
    }
  }
  reportImportFailures(failures)
  return imported
}
