import { mkdir, readFile } from 'node:fs/promises'
import path from 'node:path'
import { PROJECT_EXTENSION } from '../../bridge/app-config.ts'
import type { RecentProject } from '../../bridge/desktop-bridge.ts'
import { writeFileSafely } from './safe-write.ts'

const MAX_ENTRIES = 10

interface RecentProjectsOptions {
  /** The file that keeps the list; asked for at every write. */
  filePath: () => string
  platform?: NodeJS.Platform
  onChange?: (projects: RecentProject[]) => void
}

interface RecentProjects {
  /** Reads the file once. Later calls answer the same first result; ask `list` for the current one. */
  load(): Promise<RecentProject[]>
  list(): RecentProject[]
  /** Puts a project at the head of the list. Settles when the list is stored. */
  record(filePath: unknown): Promise<void>
  clear(): Promise<void>
  /** Hands a listed project to `reopen`, in its stored spelling; false for any other. */
  open(filePath: unknown, reopen: (filePath: string) => boolean | Promise<boolean>): Promise<boolean>
}

/** The projects opened or saved last, newest first. */
export function createRecentProjects({
  filePath,
  platform = process.platform,
  onChange = () => {},
}: RecentProjectsOptions): RecentProjects {
  const paths = platform === 'win32' ? path.win32 : path.posix
  let entries: readonly string[] = []
  let loading: Promise<RecentProject[]> | undefined
  let lastWrite = Promise.resolve()

  const identity = (entry: string) => (platform === 'win32' ? entry.toLowerCase() : entry)
  const list = () => entries.map((entry) => ({ path: entry, name: paths.basename(entry) }))

  function normalize(value: unknown): string | null {
    if (typeof value !== 'string' || value.includes('\0') || !paths.isAbsolute(value)) return null
    return value.toLowerCase().endsWith(`.${PROJECT_EXTENSION}`) ? paths.normalize(value) : null
  }

  function sanitize(values: readonly unknown[]): string[] {
    const known = new Map<string, string>()
    for (const entry of values.map(normalize)) {
      if (entry !== null && !known.has(identity(entry))) known.set(identity(entry), entry)
    }
    return [...known.values()].slice(0, MAX_ENTRIES)
  }

  function load() {
    return (loading ??= (async () => {
      try {
        const stored: unknown = JSON.parse(await readFile(filePath(), 'utf8'))
        entries = Array.isArray(stored) ? sanitize(stored) : []
      } catch {
        entries = []
      }
      return list()
    })())
  }

  function store(): Promise<void> {
    const text = JSON.stringify(entries)
    lastWrite = lastWrite.then(async () => {
      const target = filePath()
      try {
        await mkdir(path.dirname(target), { recursive: true })
        await writeFileSafely(target, Buffer.from(text))
      } catch {
        // The list is a convenience: the earlier file stays.
      }
    })
    onChange(list())
    return lastWrite
  }

  return {
    load,
    list,
    async record(value) {
      await load()
      const entry = normalize(value)
      if (entry === null) return
      entries = sanitize([entry, ...entries])
      await store()
    },
    async clear() {
      await load()
      entries = []
      await store()
    },
    async open(value, reopen) {
      await load()
      const wanted = normalize(value)
      const entry = wanted !== null && entries.find((known) => identity(known) === identity(wanted))
      return entry ? reopen(entry) : false
    },
  }
}
