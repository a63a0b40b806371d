import { PROJECT_EXTENSION } from '../../../bridge/app-config.ts'
import type { Asset, Project } from '../../../document/records/document-types.ts'
import { isAssetMediaLinked, readAssetMedia } from '../../../media/asset-store/asset-media.ts'
import { openDesktopFile } from '../../../media/asset-store/desktop-paths.ts'
import {
  readSequenceFromDisk,
  sequenceFrameExtension,
  sequenceFrameNames,
  sequenceSourceOf,
  splitSequenceBlob,
} from '../../../media/asset-store/disk-sequence.ts'
import { encodeProjectFile, type PackageRefs } from '../project-file/project-payload.ts'
import { packageColorFiles } from './package-color-files.ts'
import { packageAssetFileName, packageAssetStem, packageBaseName, takeUniqueName } from './package-names.ts'

export interface PackageEntry {
  path: string
  /** Media are still where they lie, and are read while the archive is written. */
  data: Blob
  /** Not deflated, as media are compressed already. */
  isStored: boolean
}

/** Everything that goes into the project's package. Fails with a sentence that names what is missing. */
export async function collectPackageEntries(project: Project, name: string): Promise<PackageEntry[]> {
  const top = packageBaseName(name)
  const entries: PackageEntry[] = []
  const add = (path: string, data: Blob, isStored: boolean) => entries.push({ path: `${top}/${path}`, data, isStored })
  const packageRefs: PackageRefs = { mediaPaths: {}, sequences: {} }
  const used = new Set<string>()
  const twins = twinsOf(project.assets)
  const assets = project.assets.filter(({ id }) => !twins.has(id))
  for (const asset of assets.filter(({ sequence }) => sequence)) {
    const frames = await readPackageSequenceFrames(asset)
    const folder = takeUniqueName(packageAssetStem(asset), '', used)
    const files = sequenceFrameNames(folder, frames.length, sequenceFrameExtension(asset.sequence!.mime))
    for (const [index, frame] of frames.entries()) add(`assets/${folder}/${files[index]}`, frame, true)
    packageRefs.sequences[asset.id] = { dir: `assets/${folder}`, files }
  }
  for (const asset of assets.filter(({ sequence }) => !sequence)) {
    const media = await readPackageMedia(asset)
    const path = `assets/${packageAssetFileName(asset, media.type, used)}`
    add(path, media, true)
    packageRefs.mediaPaths[asset.id] = { path, mime: media.type }
  }
  for (const [id, twin] of twins) {
    const { mediaPaths, sequences } = packageRefs
    if (mediaPaths[twin]) mediaPaths[id] = mediaPaths[twin]
    else sequences[id] = sequences[twin]!
  }
  for (const [path, file] of packageColorFiles(project)) add(`color-management/${path}`, file, false)
  add(`${top}.${PROJECT_EXTENSION}`, new Blob([await encodeProjectFile(project, { packageRefs })]), false)
  return entries
}

/** Assets that show the same files on the user's disk as an earlier one, which they lead to, by their ids. */
function twinsOf(assets: readonly Asset[]): Map<string, string> {
  const first = new Map<string, string>()
  const twins = new Map<string, string>()
  for (const asset of assets) {
    const place = isAssetMediaLinked(asset.id) && (sequenceSourceOf(asset) ?? asset.filePath)
    if (!place || !asset.importKey) continue
    const key = JSON.stringify([place, asset.importKey])
    const twin = first.get(key)
    if (twin) twins.set(asset.id, twin)
    else first.set(key, asset.id)
  }
  return twins
}

/** A linked file that was moved or changed since it was opened still has its size, but gives no bytes. */
async function readable(media: Blob | null): Promise<Blob | null> {
  if (!media?.size) return null
  return media
    .slice(-1)
    .arrayBuffer()
    .then(
      () => media,
      () => null,
    )
}

async function readPackageMedia({ id, name, filePath }: Asset): Promise<Blob> {
  const media =
    (await readable(await readAssetMedia(id))) ?? (await readable(filePath ? await openDesktopFile(filePath) : null))
  if (!media) throw new Error(`Cannot pack project: media for "${name}" is missing or empty. Relink it and try again.`)
  return media
}

async function readPackageSequenceFrames(asset: Asset): Promise<Blob[]> {
  const { sizes, mime } = asset.sequence!
  const stored = await readable(await readAssetMedia(asset.id))
  const isWhole =
    sizes.every((size) => Number.isInteger(size) && size > 0) &&
    sizes.reduce((sum, size) => sum + size, 0) === stored?.size
  if (stored && isWhole) return splitSequenceBlob(stored, sizes)
  const source = sequenceSourceOf(asset)
  const onDisk = source && (await readSequenceFromDisk(source, mime))
  if (onDisk?.sizes.every((size) => size > 0)) return splitSequenceBlob(onDisk.blob, onDisk.sizes)
  throw new Error(
    `Cannot pack project: image sequence "${asset.name}" is missing or incomplete. Relink it and try again.`,
  )
}
