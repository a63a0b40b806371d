import { SCRATCH_FOLDER, type ScratchJob } from './scratch.ts'

// Only a worker may write files of the private file system directly.
interface SyncFile {
  write(bytes: Uint8Array, options: { at: number }): number
  getSize(): number
  truncate(size: number): void
}

/** A file that grew beyond this gives its room back with the next transfer. */
const KEPT_BYTES = 64 * 2 ** 20
const files = new Map<string, SyncFile>()

globalThis.onmessage = async ({ data }: MessageEvent<ScratchJob>) => {
  try {
    if (data.kind === 'create') {
      await create(data.names)
      postMessage(null)
    } else {
      write(data.name, data.at, data.bytes)
      postMessage(data.bytes.buffer, { transfer: [data.bytes.buffer] })
    }
  } catch (error) {
    postMessage(String(error))
  }
}

async function create(names: readonly string[]) {
  const root = await navigator.storage.getDirectory()
  // Leftovers of earlier pages; files that are still open stay.
  await root.removeEntry(SCRATCH_FOLDER, { recursive: true }).catch(() => {})
  const folder = await root.getDirectoryHandle(SCRATCH_FOLDER, { create: true })
  for (const name of names) {
    const handle = await folder.getFileHandle(name, { create: true })
    const file = await (handle as unknown as { createSyncAccessHandle(): Promise<SyncFile> }).createSyncAccessHandle()
    file.write(new TextEncoder().encode(name), { at: 0 })
    files.set(name, file)
  }
}

function write(name: string, at: number, bytes: Uint8Array) {
  const file = files.get(name)!
  if (at === 0 && file.getSize() > KEPT_BYTES) file.truncate(KEPT_BYTES)
  if (file.write(bytes, { at }) !== bytes.length) throw new Error('The disk took only a part.')
}
