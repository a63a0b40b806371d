import type { Asset } from '../../../document/records/document-types.ts'
import { importImageSequence, importMediaFile } from '../../../media/import/import-media.ts'
import { groupImageSequences } from '../../../media/import/image-sequence.ts'
import { errorMessageOf, showErrorDialog } from '../../services/feedback/error-dialog-store.ts'
import { clampName } from '../../state/names.ts'

/** What a dropped file has become: media that no project holds yet, or a composition of the open one. */
export type DroppedImport = Asset | { type: 'precomp'; id: string }

const isSvg = ({ name, type }: File) => type === 'image/svg+xml' || /\.svg$/i.test(name)

async function importFile(file: File): Promise<DroppedImport | null> {
  const asset = await importMediaFile(file)
  return asset && { ...asset, ...(isSvg(file) && { vector: true }) }
}

function reportUnread(name: string, error: unknown) {
  showErrorDialog('Could not import file', `${name}: ${errorMessageOf(error, 'The file could not be read.')}`)
}

/** Numbered frames first, then the other files in their order. A file that can't be read is told and holds up no other. */
export async function importDroppedFiles(dropped: Promise<readonly File[]>): Promise<DroppedImport[]> {
  const files = await dropped.catch((error: unknown) => {
    reportUnread('Folder', error)
    return []
  })
  const { sequences, rest } = await groupImageSequences(files)
  const jobs = [
    ...sequences.map((group) => ({ name: group.name, run: () => importImageSequence(group.files, group.name) })),
    ...rest.map((file) => ({ name: file.name, run: () => importFile(file) })),
  ]
  const imported: DroppedImport[] = []
  for (const { name, run } of jobs) {
    try {
      const item = await run()
      if (item) imported.push('name' in item ? { ...item, name: clampName(item.name) } : item)
    } catch (error) {
      reportUnread(name, error)
    }
  }
  return imported
}
