import { saveFailure } from '../../base/save-failure.ts'
import type { RenderOutputResult } from '../../bridge/desktop-bridge.ts'
import { baseNameOfPath, folderOfPath } from '../../media/asset-store/desktop-paths.ts'
import { downloadFile } from '../../preview/export/output-destinations.ts'
import { pickPageFile } from './desktop/page-folder-picker.ts'

/** A kind of file, for the dialog that asks where it is to go. */
interface SavedKind {
  title: string
  description: string
  mime: string
  /** Without its dot. */
  extension: string
}

interface SaveSink {
  write: (position: number, data: Uint8Array<ArrayBuffer>) => Promise<unknown>
  finish: () => Promise<unknown>
  /** Leaves nothing behind. */
  abort: () => Promise<unknown>
}

interface SaveTarget {
  name: string
  open: () => Promise<SaveSink>
}

/** Asks where a file is to go; it is downloaded where nobody can ask. Null when the user cancelled. */
export async function chooseSaveTarget(fileName: string, kind: SavedKind): Promise<SaveTarget | null> {
  const { title, description, mime, extension } = kind
  const bridge = globalThis.quorvel
  if (bridge) {
    const filter = { name: description, extension }
    const path = await bridge.chooseSavePath({ title, defaultName: fileName, filter })
    return path ? hostFile(path) : null
  }
  const handle = await pickPageFile(fileName, { description, accept: { [mime]: [`.${extension}`] } })
  if (handle === null) return null
  if (handle) return { name: handle.name, open: () => openPickedFile(handle) }
  return { name: fileName, open: async () => openDownload(fileName, mime) }
}

/** A file of which the place is known. Its folder is made when it's missing. */
export const hostFile = (path: string): SaveTarget => ({ name: baseNameOfPath(path), open: () => openOnHost(path) })

/** Answers the name that the user chose, or null when the user cancelled. Fails with a sentence for the user. */
export async function saveFileAs(contents: Blob, fileName: string, kind: SavedKind): Promise<string | null> {
  const target = await chooseSaveTarget(fileName, kind)
  if (target) await writeTo(target, async (write) => write(0, new Uint8Array(await contents.arrayBuffer())))
  return target && target.name
}

/** The file is complete or absent afterwards. */
export async function writeTo({ open }: SaveTarget, fill: (write: SaveSink['write']) => Promise<unknown>) {
  const sink = await open()
  try {
    await fill(sink.write)
    await sink.finish()
  } catch (error) {
    await sink.abort().catch(() => {})
    throw error
  }
}

async function openOnHost(path: string): Promise<SaveSink> {
  const bridge = globalThis.quorvel!
  const name = baseNameOfPath(path)
  const succeed = async (answer: Promise<RenderOutputResult>) => {
    const result = await answer
    if (result.ok) return result
    const kept = result.path ? ` What was written is kept as “${baseNameOfPath(result.path)}”.` : ''
    throw new Error(saveFailure(name, result.code, result.error) + kept)
  }
  const id = (await succeed(bridge.openFileStream(folderOfPath(path), name))).id!
  return {
    write: (position, data) => succeed(bridge.writeFileStream(id, position, data)),
    finish: () => succeed(bridge.closeFileStream(id)),
    abort: () => bridge.abortFileStream(id),
  }
}

async function openPickedFile(handle: FileSystemFileHandle): Promise<SaveSink> {
  const writable = await handle.createWritable()
  return {
    write: (position, data) => writable.write({ type: 'write', position, data }),
    finish: () => writable.close(),
    abort: () => writable.abort(),
  }
}

function openDownload(fileName: string, mime: string): SaveSink {
  // As blobs, which the browser moves to disk when they grow large.
  const parts: Blob[] = []
  return {
    write: async (_position, data) => void parts.push(new Blob([data])),
    finish: async () => downloadFile(new Blob(parts, { type: mime }), fileName),
    abort: async () => void parts.splice(0),
  }
}
