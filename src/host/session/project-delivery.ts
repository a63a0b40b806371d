import { readFile } from 'node:fs/promises'
import path from 'node:path'
import type { OpenedProjectFile } from '../../bridge/desktop-bridge.ts'

/** The project that a new editor page will receive, and those that were read for it. */
export class ProjectDelivery {
  pending: OpenedProjectFile | null = null
  private readonly delivered = new Set<string>()

  /** Fails with a sentence for the user. */
  async read(filePath: string): Promise<OpenedProjectFile> {
    const contents = await readFile(filePath).then(
      (bytes) => new Uint8Array(bytes),
      (cause: unknown) => {
        throw new Error(`${filePath} could not be read.`, { cause })
      },
    )
    this.delivered.add(filePath)
    return { path: filePath, name: path.basename(filePath), contents }
  }

  take(): OpenedProjectFile | null {
    const project = this.pending
    this.pending = null
    return project
  }

  /** Whether the page that reports a project as loaded got it from here; true once for each reading. */
  confirmLoaded(filePath: string): boolean {
    return this.delivered.delete(filePath)
  }
}
