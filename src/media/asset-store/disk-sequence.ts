import type { Asset } from '../../document/records/document-types.ts'
import { isExrFile } from '../exr/exr-header.ts'
import { endingOfMime } from '../import/media-kind.ts'
import { baseNameOfPath, folderOfPath, getFilePath, joinPath, openDesktopFile } from './desktop-paths.ts'

/** The frames of a sequence that came from one folder. */
interface DiskSequenceSource {
  dir: string
  /** Names without folders, in the order of the frames. */
  files: readonly string[]
}

/** Frames are only found here, not read; what is asked for at once, the host answers in one go. */
const READERS = 256

/** Null when a file has no path, or they lie in different folders. */
export async function commonFolderOfFiles(files: readonly File[]): Promise<DiskSequenceSource | null> {
  const paths = await Promise.all(files.map(getFilePath))
  const dir = paths[0] ? folderOfPath(paths[0]) : ''
  if (!dir || !paths.every((path) => path !== null && folderOfPath(path) === dir)) return null
  return { dir, files: paths.map((path) => baseNameOfPath(path!)) }
}

/** Null when the asset names no files, or names some outside its folder. */
export function sequenceSourceOf({ sequence }: Pick<Asset, 'sequence'>): DiskSequenceSource | null {
  if (!sequence?.dir || !sequence.files?.length) return null
  const arePlain = sequence.files.every((name) => name !== '' && name !== '..' && baseNameOfPath(name) === name)
  return arePlain ? { dir: sequence.dir, files: sequence.files } : null
}

/** All frames back to back with their sizes: 0 for those that aren't there. Null when there is none. */
export async function readSequenceFromDisk(
  { dir, files }: DiskSequenceSource,
  mime: string,
): Promise<{ blob: Blob; sizes: number[] } | null> {
  const frames = files.map(() => new Blob())
  let next = 0
  let found = 0
  let missing = 0
  async function readFrames() {
    // A folder that is gone isn't asked for thousands.
    while (next < files.length && (found > 0 || missing < READERS)) {
      const index = next++
      const frame = await openDesktopFile(joinPath(dir, files[index]!))
      if (frame) found++
      else missing++
      frames[index] = frame ?? frames[index]!
    }
  }
  await Promise.all(Array.from({ length: Math.min(READERS, files.length) }, readFrames))
  if (found === 0) return null
  return { blob: new Blob(frames, { type: mime }), sizes: frames.map(({ size }) => size) }
}

/** For the user, of an asset whose frames aren't all there; otherwise empty. */
export function lackingFramesText({ name, sequence }: Pick<Asset, 'name' | 'sequence'>): string {
  const lacking = sequence?.sizes.filter((size) => size === 0).length ?? 0
  return lacking > 0 ? `“${name}” lacks ${lacking} frame(s).` : ''
}

/** Whether a frame that a sequence lacked lies in its folder again. */
export async function hasFoundFrames(asset: Pick<Asset, 'sequence'>): Promise<boolean> {
  const source = sequenceSourceOf(asset)
  const lacking = source?.files.filter((_name, index) => asset.sequence!.sizes[index] === 0) ?? []
  const found = await Promise.all(lacking.map((name) => openDesktopFile(joinPath(source!.dir, name))))
  return found.some((file) => file && file.size > 0)
}

export function splitSequenceBlob(blob: Blob, sizes: readonly number[]): Blob[] {
  let start = 0
  return sizes.map((size) => blob.slice(start, (start += size), blob.type))
}

/** "smoke_0001.png" and so on, with more digits when there are more frames. */
export function sequenceFrameNames(stem: string, count: number, extension: string): string[] {
  const digits = Math.max(4, String(count).length)
  return Array.from({ length: count }, (_, index) => `${stem}_${String(index + 1).padStart(digits, '0')}.${extension}`)
}

export function sequenceFrameExtension(mime: string): string {
  return isExrFile({ name: '', type: mime }) ? 'exr' : (endingOfMime(mime) ?? 'png')
}
