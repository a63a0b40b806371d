import { compareNames } from '../../base/compare-names.ts'
import type { SequenceInfo } from '../../document/records/document-types.ts'
import { baseNameOfPath, getFilePath } from '../asset-store/desktop-paths.ts'
import { reportImportNotice } from './import-notices.ts'
import { formatOfName, mediaKindOfFile } from './media-kind.ts'

/** Numbered frames that belong together. */
export interface ImageSequenceGroup {
  name: string
  files: File[]
}

interface GroupedFiles {
  sequences: ImageSequenceGroup[]
  /** The files of no sequence. */
  rest: File[]
}

/** A beginning, a number, and the ending. */
const NUMBERED_NAME = /^(.*?)(\d+)\.(\w+)$/

interface Group {
  folder: string
  prefix: string
  frames: { digits: string; file: File }[]
}

async function folderOfFile(file: File): Promise<string> {
  const path = (await getFilePath(file)) ?? file.webkitRelativePath
  return path.slice(0, Math.max(0, path.length - baseNameOfPath(path).length - 1))
}

/** Finds the sets of numbered frames among dropped or picked files. */
export async function groupImageSequences(files: readonly File[]): Promise<GroupedFiles> {
  const groups = new Map<string, Group>()
  const rest: File[] = []
  for (const file of files) {
    const [, prefix, digits, extension] = NUMBERED_NAME.exec(file.name) ?? []
    if (prefix === undefined || !formatOfName(file.name)?.isFrame) {
      rest.push(file)
      continue
    }
    const folder = await folderOfFile(file)
    const key = `${folder}|${prefix}|${extension!.toLowerCase()}`
    const group = groups.get(key) ?? { folder, prefix, frames: [] }
    group.frames.push({ digits: digits!, file })
    groups.set(key, group)
  }
  const whole: Group[] = []
  for (const group of groups.values()) {
    const { frames, others } = splitFrames(group)
    if (frames.length > 1) whole.push({ ...group, frames })
    else others.push(...frames)
    rest.push(...others.map(({ file }) => file))
  }
  return { sequences: nameGroups(whole), rest }
}

/** A single digit alone makes no frame, but the ninth comes before the tenth when numbers aren't filled with zeros. */
function splitFrames({ frames }: Group): { frames: Group['frames']; others: Group['frames'] } {
  const long = frames.filter(({ digits }) => digits.length > 1)
  const goesOn = long.length > 0 && !long.some(({ digits }) => digits.startsWith('0'))
  return goesOn ? { frames, others: [] } : { frames: long, others: frames.filter((frame) => !long.includes(frame)) }
}

function nameGroups(groups: readonly Group[]): ImageSequenceGroup[] {
  const named = groups.map(({ folder, prefix, frames }) => {
    const files = frames.toSorted((a, b) => Number(a.digits) - Number(b.digits)).map(({ file }) => file)
    const name = prefix.replace(/[-_.\s]+$/, '') || files[0]!.name.replace(/\.[^.]*$/, '')
    return { folder: baseNameOfPath(folder), name, files }
  })
  const names = named.map(({ name }) => name)
  const isShared = (name: string) => names.indexOf(name) !== names.lastIndexOf(name)
  return named.map(({ folder, name, files }) => ({
    name: folder && isShared(name) ? `${name} (${folder})` : name,
    files,
  }))
}

/** Of several picked files, those that take the place of a sequence's frames. */
export async function pickReimportFrames(files: readonly File[]): Promise<File[]> {
  const { sequences } = await groupImageSequences(files)
  if (sequences.length > 0) {
    return sequences.reduce((most, group) => (group.files.length > most.files.length ? group : most)).files
  }
  return files.filter((file) => mediaKindOfFile(file) === 'image').toSorted((a, b) => compareNames(a.name, b.name))
}

const numberOfName = (name: string) => Number(NUMBERED_NAME.exec(name)?.[2])

/**
 * The new frames of a sequence, and empty files for those that it had before and that are missing up to the last new
 * one: so all others are still shown when they were. When only some of its own frames were chosen, these follow each other,
 * and so do as many as before without a gap, which may be counted from 1 in place of 0.
 */
export function keepFramePlaces(
  frames: readonly File[],
  dir: string | undefined,
  before: Pick<SequenceInfo, 'dir' | 'files' | 'sizes'>,
): readonly File[] {
  const { files = [], sizes } = before
  const shown = new Set(files.filter((_name, index) => sizes[index]! > 0))
  if (dir === before.dir && frames.length < shown.size && frames.every(({ name }) => shown.has(name))) return frames
  const byNumber = new Map(frames.map((frame) => [numberOfName(frame.name), frame]))
  const prefixes = new Set(frames.map(({ name }) => name.replace(NUMBERED_NAME, '$1')))
  // Photos whose names only end in a number, as cat1 and dog3, aren't counted through.
  if (prefixes.size > 1 || byNumber.size < frames.length) return frames
  const last = Math.max(...byNumber.keys())
  const isWhole = last - Math.min(...byNumber.keys()) === frames.length - 1
  if (isWhole && frames.length === files.length) return frames
  const numbers = files.map(numberOfName)
  const missing = numbers.filter((number) => number < last && !byNumber.has(number))
  if (missing.length === 0 || !numbers.some((number) => byNumber.has(number))) return frames
  const [, prefix, digits, extension] = NUMBERED_NAME.exec(frames[0]!.name)!
  for (const number of missing) {
    byNumber.set(number, new File([], `${prefix}${String(number).padStart(digits!.length, '0')}.${extension}`))
  }
  return [...byNumber].toSorted(([a], [b]) => a - b).map(([, frame]) => frame)
}

/**
 * Says so when numbers are missing among frames, which then follow each other without a pause. Those that were taken or
 * rendered on every second number lack none.
 */
export function reportMissingFrames(frames: readonly File[]): void {
  const numbers = frames.map(({ name }) => numberOfName(name))
  const distances = numbers.slice(1).map((number, index) => number - numbers[index]!)
  const step = Math.min(...distances.filter((distance) => distance > 0))
  const before = distances.findIndex((distance) => distance > step)
  const missing = distances.reduce((sum, distance) => sum + Math.max(0, Math.round(distance / step) - 1), 0)
  if (before < 0 || !(missing > 0)) return
  reportImportNotice(`The sequence lacks ${missing} frame(s), the first after “${frames[before]!.name}”.`)
}
