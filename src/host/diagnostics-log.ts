import { appendFile, mkdir } from 'node:fs/promises'
import path from 'node:path'

/** "diagnostics.txt" in the logs folder. Writing a line never fails its caller. */
export class DiagnosticsLog {
  readonly filePath: string
  private last: Promise<void> = Promise.resolve()

  private readonly folder: string
  private readonly now: () => Date

  constructor(folder: string, now: () => Date = () => new Date()) {
    this.folder = folder
    this.now = now

    this.filePath = path.join(folder, 'diagnostics.txt')
  }

  /** Appends a line with the time before it. Wait for it only where something must come after. */
  append(line: string): Promise<void> {
    return this.write(`[${this.now().toISOString()}] ${line}\n`).catch(() => {})
  }

  /** Appends a whole report between separator lines; fails when it can't be written. */
  appendReport(report: string): Promise<void> {
    return this.write(`\n${'='.repeat(72)}\n${report}\n`)
  }

  private write(text: string): Promise<void> {
    const written = this.last.then(async () => {
      await mkdir(this.folder, { recursive: true })
      await appendFile(this.filePath, text)
    })
    this.last = written.catch(() => {})
    return written
  }
}
