import { keyValueStore } from '../../base/key-value-store.ts'
import type { Asset } from '../../document/records/document-types.ts'
import { discardStashedExrImage } from '../exr/exr-handoff.ts'
import { baseNameOfPath, openDesktopFile } from './desktop-paths.ts'
import { readSequenceFromDisk, sequenceSourceOf } from './disk-sequence.ts'

/** The bytes of an asset lie under this and its id. The name holds what earlier versions stored. */
export const ASSET_MEDIA_KEY_PREFIX = 'ostrel-asset-'

const keyOf = (assetId: string) => `${ASSET_MEDIA_KEY_PREFIX}${assetId}`
const assetObjectUrls = new Map<string, string>()
const mediaByUrl = new Map<string, Blob>()
/** Media that were stored or read since the editor started; the clean-up of old media spares them. */
const touchedAssetIds = new Set<string>()
/** Media that stay where they are on the user's disk. */
const linkedMedia = new Map<string, Blob>()
/** Copies of stored media. A full disk can take the whole database away, and saving must not depend on it. */
const heldMedia = new Map<string, Blob>()
/** More than a project file can embed, also when it compresses well. */
const LARGEST_HELD_BYTES = 256 * 2 ** 20
const replacedListeners = new Set<(assetId: string) => void>()

function forgetObjectUrl(assetId: string) {
  const url = assetObjectUrls.get(assetId)
  if (url === undefined) return
  discardStashedExrImage(url)
  URL.revokeObjectURL(url)
  mediaByUrl.delete(url)
  assetObjectUrls.delete(assetId)
}

/** A blob may only stand for a file, the database's or the user's; this one has the bytes. Null for very large media. */
async function copyToHold(media: Blob): Promise<Blob | null> {
  if (media.size > LARGEST_HELD_BYTES) return null
  const bytes = await media.arrayBuffer().catch(() => null)
  return bytes && new Blob([bytes], { type: media.type })
}

/** Replaces the asset's media. When the device refuses, the earlier ones stay in use. */
export async function storeAssetMedia(assetId: string, media: Blob): Promise<void> {
  touchedAssetIds.add(assetId)
  const held = await copyToHold(media)
  await keyValueStore.set(keyOf(assetId), held ?? media)
  if (held) heldMedia.set(assetId, held)
  else heldMedia.delete(assetId)
  linkedMedia.delete(assetId)
  forgetObjectUrl(assetId)
}

/** Replaces the asset's media by files on the user's disk, of any size: nothing is copied. Lasts as long as the page. */
export function linkAssetMedia(assetId: string, media: Blob): void {
  touchedAssetIds.add(assetId)
  linkedMedia.set(assetId, media)
  heldMedia.delete(assetId)
  forgetObjectUrl(assetId)
}

/** Media that came with a project: out of its file, or from where they lie on the user's disk. */
export interface FoundMedia {
  blob: Blob
  isOnDisk: boolean
}

/** A full disk doesn't keep a project from being opened: its media are held in memory then. */
export async function keepFoundMedia(assetId: string, { blob, isOnDisk }: FoundMedia): Promise<void> {
  const link = () => linkAssetMedia(assetId, blob)
  await (isOnDisk ? link() : storeAssetMedia(assetId, blob).catch(link))
}

export const isAssetMediaLinked = (assetId: string): boolean => linkedMedia.has(assetId)

export async function deleteAssetMedia(assetId: string): Promise<void> {
  forgetObjectUrl(assetId)
  linkedMedia.delete(assetId)
  heldMedia.delete(assetId)
  await keyValueStore.delete(keyOf(assetId))
}

/** Null when there are none, or the database can't give them. */
export async function readAssetMedia(assetId: string): Promise<Blob | null> {
  touchedAssetIds.add(assetId)
  const atHand = () => linkedMedia.get(assetId) ?? heldMedia.get(assetId)
  const known = atHand()
  if (known) return known
  const stored = await keyValueStore.get(keyOf(assetId)).catch(() => null)
  if (!(stored instanceof Blob)) return atHand() ?? null
  const held = await copyToHold(stored)
  // They may have been replaced meanwhile.
  if (held && !atHand()) heldMedia.set(assetId, held)
  return atHand() ?? stored
}

/** After the browser has emptied its database: stores the media again that aren't among its keys. */
export async function storeLostMedia(storedKeys: ReadonlySet<string>): Promise<void> {
  for (const [assetId, media] of heldMedia) {
    if (!storedKeys.has(keyOf(assetId))) await keyValueStore.set(keyOf(assetId), media)
  }
}

/** Where decoders and elements read the media; null when none are stored. */
export async function getAssetObjectUrl(assetId: string): Promise<string | null> {
  touchedAssetIds.add(assetId)
  const known = assetObjectUrls.get(assetId)
  if (known) return known
  const media = await readAssetMedia(assetId)
  // Somebody else may have asked meanwhile.
  const meanwhile = assetObjectUrls.get(assetId)
  if (meanwhile || !media) return meanwhile ?? null
  const url = URL.createObjectURL(media)
  assetObjectUrls.set(assetId, url)
  mediaByUrl.set(url, media)
  return url
}

/**
 * What lies at an asset's address, for reading parts of it. Each request to the address of a sequence makes the browser
 * look at all of its files, which takes long for thousands and fails when one of them has changed.
 */
export const mediaAtObjectUrl = (url: string): Blob | undefined => mediaByUrl.get(url)

/** Whether the media can no longer be read there, as those of a project that another one has taken the place of. */
export function hasOldObjectUrl({ id, objectUrl }: Asset): boolean {
  return objectUrl !== undefined && assetObjectUrls.get(id) !== objectUrl
}

/**
 * The assets of a project that was read, with the addresses of their media; missing media leave it out. What isn't
 * stored is looked for where it lay on the user's disk.
 */
export function attachAssetObjectUrls(assets: readonly Asset[]): Promise<Asset[]> {
  return Promise.all(
    assets.map(async ({ objectUrl: _old, ...asset }) => {
      const objectUrl = await getAssetObjectUrl(asset.id)
      return objectUrl ? { ...asset, objectUrl } : linkFromDisk(asset)
    }),
  )
}

async function linkFromDisk(asset: Asset): Promise<Asset> {
  const { sequence, filePath } = asset
  const source = sequenceSourceOf(asset)
  const frames = source && (await readSequenceFromDisk(source, sequence!.mime))
  const media = source ? frames?.blob : filePath && (await openDesktopFile(filePath))
  if (!media) return asset
  linkAssetMedia(asset.id, media)
  const objectUrl = (await getAssetObjectUrl(asset.id))!
  // Frames may have been retouched since, and lie elsewhere among the others now.
  return { ...asset, objectUrl, ...(frames && { sequence: { ...sequence!, sizes: frames.sizes } }) }
}

/** Of an asset that nothing shows or can bring back: all but what is stored. */
export function releaseAssetMedia(assetId: string): void {
  forgetObjectUrl(assetId)
  heldMedia.delete(assetId)
  linkedMedia.delete(assetId)
}

/** When another project takes the place of the open one, which may come back: links stay, as they aren't stored. */
export function revokeUnusedAssetUrls(keptIds: ReadonlySet<string>): void {
  for (const assetId of [...assetObjectUrls.keys(), ...heldMedia.keys()]) {
    if (keptIds.has(assetId)) continue
    forgetObjectUrl(assetId)
    heldMedia.delete(assetId)
  }
}

/** Deletes media that belong to no asset any more. Answers how many. */
export async function removeStaleAssetMedia(keptIds: ReadonlySet<string>): Promise<number> {
  const stale = (await keyValueStore.keys()).filter((key) => {
    if (!key.startsWith(ASSET_MEDIA_KEY_PREFIX)) return false
    const assetId = key.slice(ASSET_MEDIA_KEY_PREFIX.length)
    return !keptIds.has(assetId) && !touchedAssetIds.has(assetId)
  })
  if (stale.length > 0) await keyValueStore.deleteMany(stale)
  return stale.length
}

/** Told after an asset's media were replaced, so that decoded pictures of the old ones can go. */
export function onAssetMediaReplaced(listener: (assetId: string) => void): () => void {
  const own = (assetId: string) => listener(assetId)
  replacedListeners.add(own)
  return () => void replacedListeners.delete(own)
}

export function notifyAssetMediaReplaced(assetId: string): void {
  for (const listener of [...replacedListeners]) listener(assetId)
}

export interface RelinkCandidate {
  assetId: string
  assetName: string
  fileName: string
}

/** Other assets without media that a folder with the right file names could bring back. */
export function findRelinkCandidates(assets: readonly Asset[], excludedAssetId: string): RelinkCandidate[] {
  return (
    assets
      .filter((asset) => asset.id !== excludedAssetId && !asset.objectUrl && !asset.sequence)
      // The parts of a layered drawing never were files.
      .filter(({ vector, filePath }) => !vector || filePath)
      .map((asset) => ({
        assetId: asset.id,
        assetName: asset.name,
        fileName: (asset.filePath && baseNameOfPath(asset.filePath)) || asset.name,
      }))
      .filter(({ fileName }) => fileName !== '')
  )
}

/** Leaves only what the database holds, as a new start does. For tests, which share one page. */
export function forgetMediaInMemory(): void {
  for (const known of [assetObjectUrls, touchedAssetIds, linkedMedia, heldMedia]) known.clear()
}
