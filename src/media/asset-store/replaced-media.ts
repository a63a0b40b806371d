import type { Asset } from '../../document/records/document-types.ts'
import { forgetAudioAnalysis } from '../../sound/audio-analysis.ts'
import {
  type FoundMedia,
  getAssetObjectUrl,
  hasOldObjectUrl,
  isAssetMediaLinked,
  keepFoundMedia,
  linkAssetMedia,
  notifyAssetMediaReplaced,
  readAssetMedia,
  releaseAssetMedia,
  storeAssetMedia,
} from './asset-media.ts'

/** Media that were replaced since the editor started, by asset and import key: undoing the change needs them again. */
const replaced = new Map<string, Map<string, FoundMedia>>()
/** Which media an asset of the above has stored at the moment. */
const storedKeys = new Map<string, string>()
/** What media that were written anew on the user's disk say of themselves: earlier undo steps know the old ones. */
const newFacts = new WeakMap<Blob, Partial<Asset>>()

async function presentMedia(assetId: string): Promise<FoundMedia | null> {
  const blob = await readAssetMedia(assetId)
  return blob && { blob, isOnDisk: isAssetMediaLinked(assetId) }
}

/** Puts other media in place of an asset's, which are kept for undo. */
export async function replaceStoredMedia(
  { id, importKey = '' }: Asset,
  media: Blob,
  newKey: string,
  isOnDisk = false,
): Promise<void> {
  const earlier = await presentMedia(id)
  if (isOnDisk) linkAssetMedia(id, media)
  else await storeAssetMedia(id, media)
  if (earlier) replaced.set(id, (replaced.get(id) ?? new Map<string, FoundMedia>()).set(importKey, earlier))
  storedKeys.set(id, newKey)
  notifyAssetMediaReplaced(id)
}

/** Lets go of all that an asset had, once it can't come back. */
export function releaseRemovedMedia(assetId: string): void {
  replaced.delete(assetId)
  storedKeys.delete(assetId)
  releaseAssetMedia(assetId)
  forgetAudioAnalysis(assetId)
}

/** Takes the place of media on the user's disk that were written anew there, so that the old ones can't be read. */
export function refreshLinkedMedia(assetId: string, media: Blob, facts: Partial<Asset>): void {
  linkAssetMedia(assetId, media)
  newFacts.set(media, facts)
  // Earlier undo steps hold the old address and facts, which are put right after them.
  if (!replaced.has(assetId)) replaced.set(assetId, new Map())
  notifyAssetMediaReplaced(assetId)
}

/**
 * After undo or redo: puts the media back that belong to the assets' records. Answers the assets whose addresses are
 * other ones now, with what else is new about them.
 */
export async function restoreReplacedMedia(
  assets: readonly Asset[],
): Promise<{ asset: Asset; change: Partial<Asset> }[]> {
  const changed: { asset: Asset; change: Partial<Asset> }[] = []
  for (const asset of assets) {
    const media = replaced.get(asset.id)
    if (!media && !hasOldObjectUrl(asset)) continue
    const key = asset.importKey ?? ''
    const stored = storedKeys.get(asset.id)
    const wanted = media?.get(key)
    if (media && wanted && stored !== key) {
      // What lies there now belongs to a step that redo may bring back.
      const current = await presentMedia(asset.id)
      if (current && stored !== undefined) media.set(stored, current)
      await keepFoundMedia(asset.id, wanted)
      storedKeys.set(asset.id, key)
      notifyAssetMediaReplaced(asset.id)
    }
    const objectUrl = await getAssetObjectUrl(asset.id)
    if (!objectUrl || objectUrl === asset.objectUrl) continue
    const present = await readAssetMedia(asset.id)
    changed.push({ asset, change: { ...(present && newFacts.get(present)), objectUrl } })
  }
  return changed
}
