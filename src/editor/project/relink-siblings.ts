import { createStore, type ReadableStore } from '../../base/observable-store.ts'
import type { Asset } from '../../document/records/document-types.ts'
import { showErrorDialog } from '../services/feedback/error-dialog-store.ts'
import { editorStore } from '../state/editor-store.ts'
import { isAssetInUse } from '../state/layers/source-range.ts'
import { findRelinkCandidates, type RelinkCandidate } from '../../media/asset-store/asset-media.ts'
import {
  baseNameOfPath,
  folderOfPath,
  getFilePath,
  joinPath,
  openDesktopFile,
} from '../../media/asset-store/desktop-paths.ts'
import { importKeyOfFile } from '../../media/asset-store/import-key.ts'
import { replaceAssetMedia, type AssetMediaChange } from '../../media/import/import-media.ts'
import { setImporting } from './panel-state.ts'
import { applyReplacements, type MediaReplacement } from './media-replacements.ts'

/** Missing files that lie beside one that was found. */
interface RelinkOffer {
  folder: string
  candidates: readonly RelinkCandidate[]
}

const store = createStore<{ offer: RelinkOffer | null }>({ offer: null })

export const RelinkOffers: ReadableStore<{ offer: RelinkOffer | null }> = store
export const dismissRelinkOffer = (): void => store.set({ offer: null })

/** After an asset got its file back: offers the other missing files that its folder has too. */
export async function offerRelinkSiblings(assetId: string, file: File): Promise<void> {
  const path = await getFilePath(file)
  const folder = path ? folderOfPath(path) : ''
  const { quorvel } = globalThis
  if (!folder || !quorvel) return
  const missing = findRelinkCandidates(editorStore.getState().project.assets, assetId)
  const areThere = await Promise.all(
    missing.map(({ fileName }) => quorvel.fileExists(folder, fileName).catch(() => false)),
  )
  const candidates = await withoutNamesakes(
    missing.filter((_candidate, index) => areThere[index]),
    folder,
    baseNameOfPath(path!),
  )
  if (candidates.length > 0) store.set({ offer: { folder, candidates } })
}

/** Photos of several folders may all be called "front". Of those, a file is only offered to the one that it was. */
async function withoutNamesakes(candidates: readonly RelinkCandidate[], folder: string, foundName: string) {
  const { assets } = editorStore.getState().project
  const shownPaths = new Set(assets.map(({ objectUrl, filePath }) => objectUrl && filePath))
  const isShown = (fileName: string) => fileName === foundName || shownPaths.has(joinPath(folder, fileName))
  const counts = new Map<string, number>()
  for (const { fileName } of candidates) counts.set(fileName, (counts.get(fileName) ?? 0) + 1)
  const files = new Map<string, Promise<File | null>>()
  const areMeant = await Promise.all(
    candidates.map(async ({ assetId, fileName }) => {
      if (counts.get(fileName) === 1 && !isShown(fileName)) return true
      const known = files.get(fileName) ?? openDesktopFile(joinPath(folder, fileName))
      files.set(fileName, known)
      const file = await known
      const importKey = assets.find(({ id }) => id === assetId)?.importKey
      // Reading a whole film takes a while, and most namesakes differ in size.
      if (!file || !importKey?.startsWith(`file:${file.size}:`)) return false
      return importKey === (await importKeyOfFile(file).catch(() => null))
    }),
  )
  return candidates.filter((_candidate, index) => areMeant[index])
}

/** Gives the assets of the offer their files back, as one step. */
export async function acceptRelinkOffer(): Promise<void> {
  const { offer } = store.get()
  dismissRelinkOffer()
  if (!offer) return
  setImporting(true)
  const changes: MediaReplacement[] = []
  const failed: string[] = []
  try {
    for (const { assetId, assetName, fileName } of offer.candidates) {
      const asset = editorStore.getState().project.assets.find(({ id }) => id === assetId)
      const change = asset && (await relink(asset, offer.folder, fileName).catch(() => null))
      if (change) changes.push({ assetId, change })
      else if (asset) failed.push(assetName)
    }
  } finally {
    setImporting(false)
  }
  await applyReplacements(changes)
  if (failed.length > 0) {
    const reason =
      failed.length > 1
        ? 'the files were found in the folder but could not be read.'
        : 'the file was found in the folder but could not be read.'
    showErrorDialog('Some files could not be reimported', `${failed.join(', ')}, ${reason}`)
  }
}

async function relink(asset: Asset, folder: string, fileName: string): Promise<AssetMediaChange | null> {
  const filePath = joinPath(folder, fileName)
  const file = await openDesktopFile(filePath)
  const change = file && (await replaceAssetMedia(asset, file, isAssetInUse(editorStore.getState().project, asset.id)))
  return change && { ...change, filePath }
}
