import { importImageSequence } from '../../../media/import/import-media.ts'
import { groupImageSequences } from '../../../media/import/image-sequence.ts'
import { errorMessageOf, showErrorDialog } from '../../services/feedback/error-dialog-store.ts'
import { importFileAsItem } from '../imports/import-file.ts'
import { askAboutPsdFiles } from '../imports/import-psd.ts'
import type { ImportedItem } from '../imports/imported-item.ts'

function reportUnread(name: string, error: unknown) {
  showErrorDialog('Could not import file', `${name}: ${errorMessageOf(error, 'The file could not be read.')}`)
}

/** Numbered frames first, then the other files in their order. A file that can't be read is told and holds up no other. */
export async function importDroppedFiles(dropped: Promise<readonly File[]>): Promise<ImportedItem[]> {
  const files = await dropped.catch((error: unknown) => {
    reportUnread('Folder', error)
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
      reportUnread(name, error)
    }
  }
  return imported
}
