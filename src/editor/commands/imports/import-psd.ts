import { runAsTask } from '../../../base/task-list.ts'
import type { Asset } from '../../../document/records/document-types.ts'
import { importKeyOfFile } from '../../../media/asset-store/import-key.ts'
import { importMediaFile, replaceAssetMedia } from '../../../media/import/import-media.ts'
import { flattenPsd, isPsdFile, runPsdWorker } from '../../../media/psd/psd-file.ts'
import { checkPsdFileSize } from '../../../media/psd/psd-limits.ts'
import type { PsdImportMode } from '../../../media/psd/psd-types.ts'
import { queueErrorDialog } from '../../services/feedback/error-dialog-store.ts'
import { editorStore } from '../../state/editor-store.ts'
import type { ImportedItem } from './imported-item.ts'
import { buildPsdCompositions } from './psd-compositions.ts'
import { createQuestionQueue } from './question-queue.ts'

const MOST_NOTES_SHOWN = 30

export const PsdImportQueue = createQuestionQueue<{ fileName: string }, PsdImportMode>()

const askedModes = new WeakMap<File, Promise<PsdImportMode | null>>()
/** Documents that came with others, so that their notes have to name them. */
const pickedTogether = new WeakSet<File>()
/** One document is in memory at a time. */
let lastImport: Promise<unknown> = Promise.resolve()

/** Asks about all Photoshop documents among the files now, so that the user need not wait between the questions. */
export function askAboutPsdFiles(files: readonly File[]): void {
  const documents = files.filter(isPsdFile)
  for (const file of documents) {
    if (documents.length > 1) pickedTogether.add(file)
    if (!askedModes.has(file)) askedModes.set(file, PsdImportQueue.ask({ fileName: file.name }))
  }
}

/** In the mode that the user chooses; null when they cancel. An earlier import in that mode is used again. */
export async function importPsdFile(file: File): Promise<ImportedItem | null> {
  askAboutPsdFiles([file])
  const mode = await askedModes.get(file)
  askedModes.delete(file)
  if (!mode) return null
  checkPsdFileSize(file.size)
  const key = (await importKeyOfFile(file)) + (mode === 'full' ? '' : `#${mode}`)
  const imported = lastImport.then<ImportedItem | null>(() =>
    mode === 'flattened' ? importPsdAsFlattenedImage(file, key) : importPsdAsComposition(file, key, mode),
  )
  lastImport = imported.catch(() => {})
  return imported
}

function importPsdAsFlattenedImage(file: File, importKey: string): Promise<Asset | null> {
  return runAsTask(`Importing ${file.name} as a flattened image`, async (task) => {
    const known = editorStore.getState().project.assets.find((asset) => asset.importKey === importKey)
    if (known?.objectUrl) return known
    const picture = await flattenPsd(file, (progress) => task.update(0.9 * progress))
    if (!known) return importMediaFile(picture, importKey)
    // It had lost its media.
    editorStore.getState().replaceAsset(known.id, { ...(await replaceAssetMedia(known, picture)), importKey })
    return known
  })
}

function importPsdAsComposition(file: File, importKey: string, mode: 'full' | 'basic'): Promise<ImportedItem> {
  return runAsTask(`Importing ${file.name} as ${mode === 'basic' ? 'basic layers' : 'composition'}`, async (task) => {
    const known = editorStore.getState().project.compositions.find((comp) => comp.importKey === importKey)
    if (known) return { type: 'precomp', id: known.id }
    const psd = await runPsdWorker(file, mode, (progress) => task.update(0.8 * progress))
    const { items, notes } = buildPsdCompositions(psd, importKey)
    const item = await items.finish(psd.name, (progress) => task.update(0.8 + 0.2 * progress))
    if (notes.length > 0) showNotes(file, notes, Boolean(psd.composite))
    return item
  })
}

function showNotes(file: File, notes: readonly string[], hasComposite: boolean) {
  const reference = hasComposite
    ? 'A hidden, locked Photoshop Reference layer preserves the saved composite; enable it and Solo it to compare.'
    : 'This file has no readable saved Photoshop composite for comparison.'
  const more = notes.length - MOST_NOTES_SHOWN
  const subject = pickedTogether.has(file) ? `${file.name}: ` : ''
  const text = [`${subject}Imported as a layered composition. ${reference}`, ...notes.slice(0, MOST_NOTES_SHOWN)].join(
    '\n\n',
  )
  queueErrorDialog('PSD imported — compatibility notes', more > 0 ? `${text}\n… and ${more} more import notes.` : text)
}
