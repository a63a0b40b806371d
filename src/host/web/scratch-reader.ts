import { type FileHandle, open, readdir } from 'node:fs/promises'
import path from 'node:path'
import type { ScratchPart } from '../page/scratch.ts'

/** Files created last have the highest names; the page's own are among them. */
const LOOKED_AT = 64

/** Reads the scratch files in which a page hands over large byte arrays, where the browser keeps them on the disk. */
export class ScratchReader {
  private readonly storage: string
  private readonly files = new Map<string, FileHandle>()

  /** `profile` is the browser's folder. */
  constructor(profile: string) {
    this.storage = path.join(profile, 'Default/File System')
  }

  /** Looks for the files that begin with these names; false unless all are there. */
  async find(names: readonly string[]): Promise<boolean> {
    await this.clear()
    const entries = await readdir(this.storage, { recursive: true, withFileTypes: true }).catch(() => [])
    const newest = entries
      .filter((entry) => entry.isFile() && /^\d+$/.test(entry.name))
      .sort((a, b) => Number(b.name) - Number(a.name))
      .slice(0, LOOKED_AT)
    for (const entry of newest) {
      const file = await open(path.join(entry.parentPath, entry.name), 'r').catch(() => null)
      const start = Buffer.alloc(36)
      await file?.read(start, 0, start.length, 0)
      const name = start.toString('latin1')
      if (file && names.includes(name)) this.files.set(name, file)
      else await file?.close()
    }
    return names.every((name) => this.files.has(name))
  }

  async read({ scratch, offset, length }: ScratchPart): Promise<Uint8Array | null> {
    const file = this.files.get(scratch)
    if (!file || !Number.isSafeInteger(length) || length < 0) return null
    const bytes = Buffer.allocUnsafeSlow(length)
    for (let done = 0; done < length;) {
      const { bytesRead } = await file.read(bytes, done, length - done, offset + done)
      if (bytesRead === 0) return null
      done += bytesRead
    }
    return bytes
  }

  async clear() {
    const files = [...this.files.values()]
    this.files.clear()
    await Promise.all(files.map((file) => file.close()))
  }
}
