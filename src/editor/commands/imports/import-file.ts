import { importMediaFile } from '../../../media/import/import-media.ts'
import { isPsdFile } from '../../../media/psd/psd-file.ts'
import { errorMessageOf, queueErrorDialog } from '../../services/feedback/error-dialog-store.ts'
import { LeftOutFile } from './import-failures.ts'
import { importPsdFile } from './import-psd.ts'
import type { ImportedItem } from './imported-item.ts'

/**
 * One file, wherever it was dropped or picked; drawings come in flat. Null for a Photoshop document
 * that was cancelled or whose failure was told.
 */
export async function importFileAsItem(file: File): Promise<ImportedItem | null> {
  if (!isPsdFile(file)) {
    const asset = await importMediaFile(file)
    if (!asset) throw new LeftOutFile(file)
    return asset
  }
  try {
    return await importPsdFile(file)
  } catch (error) {
    const reason = errorMessageOf(error, 'The Photoshop document could not be read.')
    queueErrorDialog('Could not import PSD', `${file.name}: ${reason}`)
    return null
  }
}
