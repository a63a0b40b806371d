import { withReason } from '../../base/save-failure.ts'
import type { RenderOutputResult } from '../../bridge/desktop-bridge.ts'
import { joinPath, shortenHomePath } from '../../media/asset-store/desktop-paths.ts'

/** Where renders go: a folder of the host, one that the page was given, or the browser's downloads. */
export interface OutputLocation {
  dirPath: string | null
  pageFolder: FileSystemDirectoryHandle | null
}

/** How a render ended. */
export interface DeliveredOutput {
  message: string
  /** On the host's disk. */
  savedPath: string | null
  /** For opening what has no path. */
  download: Blob | null
}

export interface FileSink {
  write: (position: number, data: Uint8Array<ArrayBuffer>) => Promise<void>
  finish: () => Promise<DeliveredOutput>
  /** Leaves nothing behind. */
  abort: () => Promise<void>
}

interface SequenceSink {
  write: (fileName: string, data: Blob) => Promise<void>
  finish: () => Promise<DeliveredOutput>
  /** Whether a file of this name lies beside the frames. */
  holds: (fileName: string) => Promise<boolean>
  /** Leaves nothing behind but frames that took the place of earlier ones, and answers how many these are. */
  discard: () => Promise<number>
}

const reasonOf = ({ code, error }: RenderOutputResult) => code ?? error
const withCode = (text: string, result: RenderOutputResult) => (result.code ? `${text} (${result.code})` : text)

async function allowWriting(folder: FileSystemDirectoryHandle) {
  const permissions = folder as FileSystemDirectoryHandle & {
    queryPermission?: (options: { mode: 'readwrite' }) => Promise<PermissionState>
    requestPermission?: (options: { mode: 'readwrite' }) => Promise<PermissionState>
  }
  if ((await permissions.queryPermission?.({ mode: 'readwrite' })) === 'prompt') {
    await permissions.requestPermission?.({ mode: 'readwrite' })
  }
}

/** What the render is doing when its file goes there. */
export function savingStatus({ dirPath, pageFolder }: OutputLocation): string {
  const place = dirPath && globalThis.quorvel ? shortenHomePath(dirPath) : pageFolder?.name
  return place === undefined ? 'Saving file' : `Saving to ${place}`
}

/** A file that is written while the render runs. Null when it has to be built in memory. */
export async function openExportStream(
  { dirPath, pageFolder }: OutputLocation,
  name: string,
): Promise<FileSink | null> {
  try {
    if (dirPath && globalThis.quorvel) return await openHostStream(dirPath, name)
    return pageFolder ? await openPageStream(pageFolder, name) : null
  } catch {
    return null
  }
}

/** A file on the host's disk that gets its name once it is complete. */
async function openHostStream(dirPath: string, name: string): Promise<FileSink | null> {
  const bridge = globalThis.quorvel!
  const { ok, id } = await bridge.openFileStream(dirPath, name)
  if (!ok || id === undefined) return null
  return {
    async write(position, data) {
      const result = await bridge.writeFileStream(id, position, data)
      if (!result.ok) throw new Error(withReason(withCode("Couldn't write render to disk", result), result.code))
    },
    async finish() {
      const result = await bridge.closeFileStream(id)
      if (!result.ok || !result.path) {
        const partial = result.path ? `; partial file kept at ${result.path}` : ''
        const isFolderGone = !result.path && result.code === 'ENOENT'
        const reason = isFolderGone ? '. Its folder was deleted or renamed meanwhile.' : ''
        throw new Error(withCode("Couldn't finalize render", result) + partial + reason)
      }
      return { message: `Saved to ${shortenHomePath(result.path)}`, savedPath: result.path, download: null }
    },
    async abort() {
      await bridge.abortFileStream(id)
    },
  }
}

async function openPageStream(folder: FileSystemDirectoryHandle, name: string): Promise<FileSink> {
  await allowWriting(folder)
  const earlier = await folder.getFileHandle(name).catch(() => null)
  const handle = earlier ?? (await folder.getFileHandle(name, { create: true }))
  const writable = await handle.createWritable()
  return {
    write: (position, data) => writable.write({ type: 'write', position, data }),
    async finish() {
      await writable.close()
      return { message: `Saved to ${folder.name}/${name}`, savedPath: null, download: await handle.getFile() }
    },
    async abort() {
      // An earlier file keeps its contents; one that was made for this render would stay behind, empty.
      await writable.abort().finally(() => (earlier ? undefined : folder.removeEntry(name)))
    },
  }
}

/** Takes the frames of a sequence, one file each. Without a folder they become one archive. */
export async function openSequenceWriter(location: OutputLocation, baseName: string): Promise<SequenceSink> {
  const { dirPath, pageFolder } = location
  if (dirPath && globalThis.quorvel) return hostSequence(joinPath(dirPath, baseName))
  if (pageFolder) return pageSequence(pageFolder, baseName)
  return archivedSequence(location, baseName)
}

function hostSequence(folder: string): SequenceSink {
  const written: string[] = []
  return {
    async write(fileName, data) {
      const result = await globalThis.quorvel!.saveBinaryFile(
        folder,
        fileName,
        new Uint8Array(await data.arrayBuffer()),
      )
      if (result.ok && result.path) return void written.push(fileName)
      const reason = reasonOf(result)
      const message = `Couldn't write ${fileName} to ${shortenHomePath(folder)}${reason ? `, ${reason}` : ''}`
      throw new Error(withReason(message, result.code))
    },
    finish: async () => ({ message: `Saved to ${shortenHomePath(folder)}`, savedPath: folder, download: null }),
    holds: (fileName) => globalThis.quorvel!.fileExists(folder, fileName).catch(() => false),
    discard: () => globalThis.quorvel!.discardFiles(folder, written),
  }
}

async function pageSequence(parent: FileSystemDirectoryHandle, baseName: string): Promise<SequenceSink> {
  await allowWriting(parent)
  const earlier = await parent.getDirectoryHandle(baseName).catch(() => null)
  const folder = earlier ?? (await parent.getDirectoryHandle(baseName, { create: true }))
  const made: string[] = []
  let replaced = 0
  const holds = (fileName: string) =>
    folder.getFileHandle(fileName).then(
      () => true,
      () => false,
    )
  return {
    holds,
    async write(fileName, data) {
      if (await holds(fileName)) replaced++
      else made.push(fileName)
      await writePageFile(folder, fileName, data)
    },
    async discard() {
      for (const name of made) await folder.removeEntry(name).catch(() => {})
      if (!earlier) await parent.removeEntry(baseName).catch(() => {})
      return replaced
    },
    finish: async () => ({ message: `Saved to ${parent.name}/${baseName}`, savedPath: null, download: null }),
  }
}

async function writePageFile(folder: FileSystemDirectoryHandle, name: string, data: Blob) {
  const writable = await (await folder.getFileHandle(name, { create: true })).createWritable()
  await writable.write(data)
  await writable.close()
}

async function archivedSequence(location: OutputLocation, baseName: string): Promise<SequenceSink> {
  const { Zip, ZipDeflate } = await import('fflate')
  const parts: Uint8Array<ArrayBuffer>[] = []
  const archive = new Zip((error, part) => {
    if (error) throw error
    parts.push(part as Uint8Array<ArrayBuffer>)
  })
  return {
    async write(fileName, data) {
      const file = new ZipDeflate(fileName, { level: 6 })
      archive.add(file)
      file.push(new Uint8Array(await data.arrayBuffer()), true)
    },
    async finish() {
      archive.end()
      return saveExportFile(location, `${baseName}.zip`, new Blob(parts, { type: 'application/zip' }))
    },
    holds: async () => false,
    discard: async () => 0,
  }
}

/** Saves a render that was built in memory. When its folder fails, it is downloaded, so that nothing is lost. */
export async function saveExportFile(
  { dirPath, pageFolder }: OutputLocation,
  name: string,
  data: Blob,
): Promise<DeliveredOutput> {
  let problem: string | null = null
  if (dirPath && globalThis.quorvel) {
    const bytes = new Uint8Array(await data.arrayBuffer())
    const result = await globalThis.quorvel.saveBinaryFile(dirPath, name, bytes)
    if (result.ok && result.path) {
      return { message: `Saved to ${shortenHomePath(result.path)}`, savedPath: result.path, download: data }
    }
    const reason = reasonOf(result)
    problem = `Couldn't write to ${shortenHomePath(dirPath)}${reason ? `, ${reason}` : ''}; downloaded instead`
  } else if (pageFolder) {
    try {
      await allowWriting(pageFolder)
      await writePageFile(pageFolder, name, data)
      return { message: `Saved to ${pageFolder.name}/${name}`, savedPath: null, download: data }
    } catch {
      problem = 'Direct save failed; downloaded instead'
    }
  }
  downloadFile(data, name)
  return { message: problem ?? `Downloaded ${name}`, savedPath: null, download: data }
}

export function downloadFile(data: Blob, name: string): void {
  const url = URL.createObjectURL(data)
  const link = document.createElement('a')
  link.href = url
  link.download = name
  link.click()
  setTimeout(() => URL.revokeObjectURL(url), 60_000)
}
