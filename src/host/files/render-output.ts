import { existsSync } from 'node:fs'
import { type FileHandle, mkdir, open, rename, rm, rmdir } from 'node:fs/promises'
import path from 'node:path'
import { errorMessage } from '../../base/error-message.ts'
import type { RenderOutputResult } from '../../bridge/desktop-bridge.ts'
import type { EditorPage } from '../bridge/channel-registry.ts'
import type { DiagnosticsLog } from '../diagnostics-log.ts'
import { errorCode, retryWhileBusy } from './busy-retry.ts'
import { existingDirectory } from './folder-tests.ts'
import { longPath, safeBasename } from './output-names.ts'
import { writeAll, writeFileSafely } from './safe-write.ts'
import type { UnfinishedFiles } from './unfinished-files.ts'

interface RenderStream {
  readonly handle: FileHandle
  readonly filePath: string
  readonly partialPath: string
  readonly pageId: string
}

const WRITE_ATTEMPTS = 4
const RENAME_ATTEMPTS = 6
/** Some file systems can't flush a single file; there is nothing more to do for it then. */
const CANNOT_FLUSH = new Set(['EINVAL', 'ENOTSUP', 'EOPNOTSUPP', 'ENOSYS'])

/**
 * Writes what the editor renders. A streamed file has its final name only once it's complete. Every failure is an answer
 * with the system's code.
 */
export class RenderOutput {
  private readonly log: DiagnosticsLog
  private readonly unfinished: UnfinishedFiles
  private readonly pause: ((delayMs: number) => Promise<unknown>) | undefined
  private readonly streams = new Map<number, RenderStream>()
  /** Files that a stream is about to write, writes, or is giving their names. */
  private readonly taken = new Set<string>()
  /** What `saveFile` has made where there was nothing: files, and folders for them. */
  private readonly made = new Set<string>()
  private lastId = 0

  constructor(log: DiagnosticsLog, unfinished: UnfinishedFiles, pause?: (delayMs: number) => Promise<unknown>) {
    this.log = log
    this.unfinished = unfinished
    this.pause = pause
  }

  async saveFile(dirPath: string, fileName: string, data: Uint8Array): Promise<RenderOutputResult> {
    const filePath = path.join(dirPath, safeBasename(fileName))
    const isReplaced = existsSync(longPath(filePath))
    try {
      await retryWhileBusy(
        WRITE_ATTEMPTS,
        async () => {
          if (await ensureFolder(dirPath)) this.made.add(dirPath)
          await writeFileSafely(longPath(filePath), data, { isRender: true })
        },
        this.pause,
      )
      if (isReplaced) this.made.delete(filePath)
      else this.made.add(filePath)
      return { ok: true, path: filePath }
    } catch (error) {
      const { code, message } = describe(error)
      await this.log.append(`render save failed (${code}) len=${filePath.length} path=${filePath} :: ${message}`)
      return { ok: false, path: filePath, code, error: message }
    }
  }

  /** Removes files that `saveFile` has made, with their folder when it's new too. Answers how many it had replaced. */
  async discardFiles(dirPath: string, fileNames: readonly string[]): Promise<number> {
    const paths = fileNames.map((name) => path.join(dirPath, safeBasename(name)))
    const own = paths.filter((filePath) => this.made.delete(filePath))
    for (const filePath of own) await removeQuietly(filePath)
    // Fails when something else lies in it.
    if (this.made.delete(dirPath)) await rmdir(longPath(dirPath)).catch(() => {})
    return paths.length - own.length
  }

  async openStream(page: EditorPage, dirPath: string, fileName: string): Promise<RenderOutputResult> {
    const filePath = path.join(dirPath, safeBasename(fileName))
    const partialPath = partialOf(filePath)
    // Two renders into one file would mix their bytes.
    if (this.taken.has(filePath)) return { ok: false, code: 'EBUSY' }
    this.taken.add(filePath)
    try {
      await ensureFolder(dirPath)
      await this.unfinished.add(longPath(partialPath))
      const handle = await open(longPath(partialPath), 'w')
      const id = ++this.lastId
      this.streams.set(id, { handle, filePath, partialPath, pageId: page.id })
      page.whenGone(() => void this.abort(id))
      return { ok: true, id, path: filePath }
    } catch (error) {
      await this.release(filePath)
      const { code, message } = describe(error)
      await this.log.append(`render stream open failed (${code}) path=${partialPath} :: ${message}`)
      return { ok: false, code }
    }
  }

  async writeStream(page: EditorPage, id: number, position: number, data: Uint8Array): Promise<RenderOutputResult> {
    const stream = this.streamOf(page, id)
    if (!stream) return { ok: false, code: 'ENOSTREAM' }
    if (!Number.isSafeInteger(position) || position < 0 || !(data instanceof Uint8Array)) {
      return { ok: false, code: 'EINVAL' }
    }
    try {
      await writeAll(stream.handle, data, position)
      return { ok: true }
    } catch (error) {
      const { code, message } = describe(error)
      return { ok: false, code, error: message }
    }
  }

  async closeStream(page: EditorPage, id: number): Promise<RenderOutputResult> {
    const stream = this.streamOf(page, id)
    if (!stream) return { ok: false, code: 'ENOSTREAM' }
    // First of all, so that no late write or abort reaches it.
    this.streams.delete(id)
    return this.complete(stream).finally(() => this.release(stream.filePath))
  }

  private async complete({ handle, filePath, partialPath }: RenderStream): Promise<RenderOutputResult> {
    try {
      await flushAndClose(handle)
    } catch (error) {
      await removeQuietly(partialPath)
      return { ok: false, code: errorCode(error) }
    }
    try {
      await retryWhileBusy(RENAME_ATTEMPTS, () => rename(longPath(partialPath), longPath(filePath)), this.pause)
      return { ok: true, path: filePath }
    } catch (error) {
      const { code, message } = describe(error)
      await this.log.append(`render stream finalize failed (${code}) path=${filePath} :: ${message}`)
      // It may have gone with its folder.
      return { ok: false, code, ...(existsSync(longPath(partialPath)) && { path: partialPath }) }
    }
  }

  async abortStream(page: EditorPage, id: number): Promise<RenderOutputResult> {
    if (!this.streamOf(page, id)) return { ok: false }
    await this.abort(id)
    return { ok: true }
  }

  /** Ends what is still open, for the application's own end. */
  async abortAll() {
    await Promise.all([...this.streams.keys()].map((id) => this.abort(id)))
  }

  private async abort(id: number) {
    const stream = this.streams.get(id)
    if (!stream) return
    this.streams.delete(id)
    await stream.handle.close().catch(() => {})
    await removeQuietly(stream.partialPath)
    await this.release(stream.filePath)
  }

  private async release(filePath: string) {
    await this.unfinished.remove(longPath(partialOf(filePath)))
    this.taken.delete(filePath)
  }

  private streamOf(page: EditorPage, id: number): RenderStream | undefined {
    const stream = this.streams.get(id)
    return stream?.pageId === page.id ? stream : undefined
  }
}

const partialOf = (filePath: string) => `${filePath}.partial`

/** Answers whether it was missing. Windows refuses to make the root of a drive, although it is there. */
async function ensureFolder(dirPath: string): Promise<boolean> {
  // It would be made where the program was started.
  if (!path.isAbsolute(dirPath)) throw Object.assign(new Error(`${dirPath} is not a whole path.`), { code: 'ENOENT' })
  if (await existingDirectory(dirPath)) return false
  await mkdir(longPath(dirPath), { recursive: true })
  return true
}

async function flushAndClose(handle: FileHandle) {
  try {
    await handle.sync().catch((error: unknown) => {
      if (!CANNOT_FLUSH.has(errorCode(error))) throw error
    })
  } finally {
    await handle.close()
  }
}

async function removeQuietly(filePath: string) {
  await rm(longPath(filePath), { force: true }).catch(() => {})
}

function describe(error: unknown) {
  return { code: errorCode(error), message: errorMessage(error) }
}
