import { compareNames } from '../../base/compare-names.ts'

/**
 * The files of a drop, and those inside dropped folders. Must be called while the drop is handled, as its data are gone
 * afterwards.
 */
export async function readDroppedFiles({ items, files }: DataTransfer): Promise<File[]> {
  const plain = [...files]
  const entries = [...items].flatMap((item) => item.webkitGetAsEntry() ?? [])
  if (!entries.some(({ isDirectory }) => isDirectory)) return plain
  return (await Promise.all(entries.map(filesOfEntry))).flat()
}

async function filesOfEntry(entry: FileSystemEntry): Promise<File[]> {
  if (!entry.isDirectory) {
    return new Promise((resolve, reject) =>
      (entry as FileSystemFileEntry).file((file) => resolve([withFolder(file, entry)]), reject),
    )
  }
  const reader = (entry as FileSystemDirectoryEntry).createReader()
  const inside: FileSystemEntry[] = []
  // The reader gives a hundred at a time.
  for (;;) {
    const more = await new Promise<FileSystemEntry[]>((resolve, reject) => reader.readEntries(resolve, reject))
    if (more.length === 0) break
    inside.push(...more.filter(({ name }) => !name.startsWith('.')))
  }
  inside.sort((a, b) => compareNames(a.name, b.name))
  return (await Promise.all(inside.map(filesOfEntry))).flat()
}

/** Tells files of one name in two folders apart, as files from a folder picker are. */
function withFolder(file: File, { fullPath }: FileSystemEntry): File {
  return Object.defineProperty(file, 'webkitRelativePath', { value: fullPath.slice(1) })
}
