import type { HostConnection } from './host-connection.ts'

interface WantedFile {
  path: string
  resolve: (file: File | null) => void
  reject: (error: unknown) => void
}

/** `File` objects backed by the disk, and the paths of those that came from a picker or a drop. */
export class PageFiles {
  /** The host reaches these inputs and files by their number. */
  readonly inputs = new Map<number, HTMLInputElement>()
  readonly unknown = new Map<number, readonly File[]>()
  private readonly paths = new WeakMap<File, string | null>()
  private readonly searches = new WeakMap<File, Promise<void>>()
  private wanted: WantedFile[] = []

  private readonly connection: HostConnection

  constructor(connection: HostConnection) {
    this.connection = connection
  }

  readonly getPathForFile = (file: File) => this.paths.get(file) ?? null

  readonly findPathForFile = async (file: File) => {
    if (!this.paths.has(file)) await (this.searches.get(file) ?? this.learnPaths([file]))
    return this.getPathForFile(file)
  }

  /** Calls made in one go are answered by one exchange, so that a long image sequence opens at once. */
  readonly openMediaFile = (path: string) =>
    new Promise<File | null>((resolve, reject) => {
      if (this.wanted.push({ path, resolve, reject }) === 1) queueMicrotask(() => void this.openWanted())
    })

  readonly readMediaFile = async (path: string) => {
    const file = await this.openMediaFile(path)
    return file
      ? file.arrayBuffer().then(
          (buffer) => new Uint8Array(buffer),
          () => null,
        )
      : null
  }

  learnPaths(files: readonly File[]): Promise<void> {
    const search = this.askForPaths(files)
    for (const file of files) this.searches.set(file, search)
    return search
  }

  private async openWanted() {
    const wanted = this.wanted
    this.wanted = []
    let input = 0
    try {
      const found = (await this.connection.ask((id) => {
        const element = Object.assign(document.createElement('input'), { type: 'file', multiple: true })
        this.inputs.set((input = id), element)
        return { kind: 'open-files', id, paths: wanted.map(({ path }) => path) }
      })) as boolean[]
      const files = [...(this.inputs.get(input)?.files ?? [])]
      wanted.forEach(({ path, resolve }, index) => {
        const file = found[index] ? (files.shift() ?? null) : null
        if (file) this.paths.set(file, path)
        resolve(file)
      })
    } catch (error) {
      for (const { reject } of wanted) reject(error)
    } finally {
      this.inputs.delete(input)
    }
  }

  private async askForPaths(files: readonly File[]) {
    let key = 0
    try {
      const paths = (await this.connection.ask((id) => {
        this.unknown.set((key = id), files)
        return { kind: 'find-paths', id }
      })) as (string | null)[]
      files.forEach((file, index) => this.paths.set(file, paths[index] || null))
    } catch {
      // Without an answer the files count as made in memory.
    } finally {
      this.unknown.delete(key)
    }
  }
}
