import { createHash } from 'node:crypto'
import { readFile } from 'node:fs/promises'
import path from 'node:path'
import type { OpenedProjectFile } from '../../bridge/desktop-bridge.ts'

/** The project that a new editor page will receive, and those that were read for it. */
export class ProjectDelivery {
  pending: OpenedProjectFile | null = null
  private readonly delivered = new Set<string>()
  /** What each file held when it was last read or written here. */
  private readonly digests = new Map<string, string>()

  /** Fails with a sentence for the user. */
  async read(filePath: string): Promise<OpenedProjectFile> {
    const contents = await readFile(filePath).then(
      (bytes) => new Uint8Array(bytes),
      (cause: unknown) => {
        throw new Error(`${filePath} could not be read.`, { cause })
      },
    )
    this.delivered.add(filePath)
    this.remember(filePath, contents)
    return { path: filePath, name: path.basename(filePath), contents }
  }

  remember(filePath: string, contents: Uint8Array) {
    this.digests.set(filePath, digestOf(contents))
  }

  /** Whether somebody else has written a project since it was read or written here. */
  async isOvertaken(filePath: string): Promise<boolean> {
    const known = this.digests.get(filePath)
    const contents = known ? await readFile(filePath).catch(() => null) : null
    return contents !== null && digestOf(contents) !== known
  }

  /** Whether the page that reports a project as loaded got it from here; true once for each reading. */
  confirmLoaded(filePath: string): boolean {
    return this.delivered.delete(filePath)
  }
}

const digestOf = (contents: Uint8Array) => createHash('sha256').update(contents).digest('hex')
