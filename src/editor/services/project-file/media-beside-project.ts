import type { Asset } from '../../../document/records/document-types.ts'
import {
  baseNameOfPath,
  folderOfPath,
  joinPath,
  openDesktopFile,
  pathBelow,
} from '../../../media/asset-store/desktop-paths.ts'
import {
  sequenceFrameExtension,
  sequenceFrameNames,
  splitSequenceBlob,
} from '../../../media/asset-store/disk-sequence.ts'
import { importKeyOfFile } from '../../../media/asset-store/import-key.ts'
import { packageAssetFileName, packageAssetStem } from '../packing/package-names.ts'
import { hostFile, writeTo } from '../save-file-as.ts'

/** Of one asset: a file, or the folder of a sequence with the names of its frames. */
interface MediaPlace {
  readonly path: string
  readonly files?: readonly string[]
}

/** Large pictures go to the host in parts. */
const PART_BYTES = 32 * 2 ** 20

/** Where media were written since the editor started. An asset gets other media by Reimport, and the first by undo. */
const written = new Map<string, MediaPlace>()
const keyOf = ({ id, importKey }: Asset) => `${id}|${importKey}`

/**
 * Where the media of an asset lie that are too large for the project's file: in a folder beside it, which is written to
 * when they aren't there yet. Fails with a sentence when they don't get there.
 */
export async function placeMediaBeside(asset: Asset, media: Blob, projectPath: string): Promise<MediaPlace> {
  const known = written.get(keyOf(asset))
  if (known && pathBelow(known.path, folderOfPath(projectPath)) !== null && (await isThere(known))) return known
  const stem = baseNameOfPath(projectPath).replace(/\.qvel$/i, '')
  const place = await writeMedia(asset, media, joinPath(folderOfPath(projectPath), `${stem} media`))
  written.set(keyOf(asset), place)
  return place
}

const exists = (path: string) => globalThis.quorvel!.fileExists(folderOfPath(path), baseNameOfPath(path))

function isThere({ path, files }: MediaPlace): Promise<boolean> {
  return exists(files ? joinPath(path, files.at(-1)!) : path)
}

async function writeMedia(asset: Asset, media: Blob, folder: string): Promise<MediaPlace> {
  const { sequence } = asset
  if (!sequence) {
    const path = await freePath(folder, packageAssetFileName(asset, media.type, new Set()), media)
    // An editor that wrote them before may have crashed, and its session knows nothing of it.
    if (!(await holds(path, media))) await writeFile(path, media)
    return { path }
  }
  const path = await freePath(folder, packageAssetStem(asset))
  const frames = splitSequenceBlob(media, sequence.sizes)
  const files = sequenceFrameNames(baseNameOfPath(path), frames.length, sequenceFrameExtension(sequence.mime))
  for (const [index, frame] of frames.entries()) await writeFile(joinPath(path, files[index]!), frame)
  return { path, files }
}

/** Other versions of the project may need what lies there already, unless it's these very media. */
async function freePath(folder: string, name: string, media?: Blob): Promise<string> {
  const [, stem, ending] = /^(.*?)(\.[^.]*)?$/s.exec(name)!
  let path = joinPath(folder, name)
  for (let number = 2; (await exists(path)) && !(media && (await holds(path, media))); number++) {
    path = joinPath(folder, `${stem}-${number}${ending ?? ''}`)
  }
  return path
}

async function holds(path: string, media: Blob): Promise<boolean> {
  const file = await openDesktopFile(path)
  if (file?.size !== media.size) return false
  return (await importKeyOfFile(file).catch(() => null)) === (await importKeyOfFile(media))
}

function writeFile(path: string, media: Blob): Promise<void> {
  return writeTo(hostFile(path), async (write) => {
    for (let at = 0; at < media.size; at += PART_BYTES) {
      await write(at, new Uint8Array(await media.slice(at, at + PART_BYTES).arrayBuffer()))
    }
  })
}
