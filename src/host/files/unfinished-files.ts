import { readFile, rm } from 'node:fs/promises'
import { writeFileSafely } from './safe-write.ts'

/** Keeps a list of the files that are being written, so that the next start removes what a crash left of them. */
export class UnfinishedFiles {
  private readonly listPath: string
  private readonly paths = new Set<string>()
  private readonly cleaned: Promise<void>

  constructor(listPath: string) {
    this.listPath = listPath
    this.cleaned = this.removeLeftovers()
  }

  /** To be called before the file is made. */
  async add(filePath: string) {
    await this.cleaned
    this.paths.add(filePath)
    await this.store()
  }

  /** The file is complete, gone, or left to the user. */
  async remove(filePath: string) {
    if (this.paths.delete(filePath)) await this.store()
  }

  private async removeLeftovers() {
    try {
      const paths = JSON.parse(await readFile(this.listPath, 'utf8')) as string[]
      await Promise.all(paths.map((filePath) => rm(filePath, { force: true }).catch(() => {})))
      await this.store()
    } catch {
      // No list, or none that can be read.
    }
  }

  /** Without the list the file is only not removed after a crash. */
  private store(): Promise<void> {
    return writeFileSafely(this.listPath, Buffer.from(JSON.stringify([...this.paths]))).catch(() => {})
  }
}
