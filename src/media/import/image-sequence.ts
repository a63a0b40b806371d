import { compareNames } from '../../base/compare-names.ts'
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

/** A beginning, at least two digits, and the ending. */
const NUMBERED_NAME = /^(.*?)(\d{2,})\.(\w+)$/

interface Group {
  folder: string
  prefix: string
  frames: { number: number; file: File }[]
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
    group.frames.push({ number: Number(digits), file })
    groups.set(key, group)
  }
  const whole = [...groups.values()].filter(({ frames }) => frames.length > 1)
  for (const { frames } of groups.values()) if (frames.length === 1) rest.push(frames[0]!.file)
  return { sequences: nameGroups(whole), rest }
}

function nameGroups(groups: readonly Group[]): ImageSequenceGroup[] {
  const named = groups.map(({ folder, prefix, frames }) => {
    const files = frames.toSorted((a, b) => a.number - b.number).map(({ file }) => file)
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

/** Says so when numbers are missing among frames, which then follow each other without a pause. */
export function reportMissingFrames(frames: readonly File[]): void {
  const numbers = frames.map(({ name }) => Number(NUMBERED_NAME.exec(name)?.[2]))
  const before = numbers.findIndex((number, index) => numbers[index + 1]! > number + 1)
  const missing = numbers.at(-1)! - numbers[0]! + 1 - new Set(numbers).size
  if (before < 0 || !(missing > 0)) return
  reportImportNotice(`The sequence lacks ${missing} frame(s), the first after “${frames[before]!.name}”.`)
}
