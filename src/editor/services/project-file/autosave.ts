import { nextTask } from '../../../base/cooperative-tasks.ts'
import { generateId } from '../../../base/ids.ts'
import { keyValueStore } from '../../../base/key-value-store.ts'
import type { Asset, Project } from '../../../document/records/document-types.ts'
import { attachAssetObjectUrls, removeStaleAssetMedia, storeLostMedia } from '../../../media/asset-store/asset-media.ts'
import { completeProject } from './complete-project.ts'
import { migrateProject } from './migrate-project.ts'
import { assetsOf, joinSession, outlineOf, partKeysOf, type StoredSession } from './session-parts.ts'

/** The session that is written while the user works, and the one before it, until a new start took its place. */
const SESSION_KEY = 'quorvel-project'
const EARLIER_SESSION_KEY = 'quorvel-project-earlier'
const PART_PREFIX = 'quorvel-project-part-'
const RUN_LOCK = 'quorvel-editor-run'

const readSession = (key: string) => keyValueStore.get(key) as Promise<StoredSession | undefined>

/** The sessions that one start of the editor reads and writes. */
export class SessionStore {
  private hasKeptEarlier = false
  private newest: Project | null = null
  private lastWrite: Promise<void> = Promise.resolve()
  private readonly ownPrefix = `${PART_PREFIX}${generateId('run')}-`
  /** Records never change, so each is written once. */
  private readonly partKeys = new WeakMap<object, string>()
  private lastPart = 0
  private writeCount = 0

  /**
   * Writes the open project, so that it survives a crash. The first time it keeps what the last session left, which can
   * still be restored. Of the projects that come while one is written, only the newest follows.
   */
  save(project: Project): Promise<void> {
    const isFollowed = this.newest !== null
    this.newest = project
    const writeNewest = async () => {
      const { newest } = this
      this.newest = null
      if (newest) await this.write(newest)
    }
    if (!isFollowed) this.lastWrite = this.lastWrite.then(writeNewest, writeNewest)
    return this.lastWrite
  }

  /** Takes the place of a write that may never settle, as one whose script was broken off. */
  saveAtOnce(project: Project): Promise<void> {
    this.newest = null
    return (this.lastWrite = this.write(project))
  }

  /** Null when there is none. Fails for one that is damaged. */
  async load(): Promise<Project | null> {
    const stored = await readSession(this.restorableKey)
    if (!stored) return null
    const project = joinSession(stored, await keyValueStore.getMany(partKeysOf(stored)))
    completeProject(project)
    return migrateProject({ ...project, assets: await attachAssetObjectUrls(project.assets) })
  }

  /** Of the session that can be restored. */
  async assets(): Promise<readonly Asset[]> {
    const stored = await readSession(this.restorableKey).catch(() => undefined)
    return (stored && assetsOf(stored)) ?? []
  }

  /** A store that can't be read counts as none. */
  has(): Promise<boolean> {
    return keyValueStore.has(this.restorableKey).catch(() => false)
  }

  /** Deletes what other starts left and no session needs. Only while no other editor is open. */
  async removeStale(): Promise<void> {
    const sessions = (await keyValueStore.getMany([SESSION_KEY, EARLIER_SESSION_KEY])) as (StoredSession | undefined)[]
    const needed = new Set(sessions.flatMap(partKeysOf))
    const others = (await keyValueStore.keys()).filter((key) => key.startsWith(PART_PREFIX) && !this.isOwn(key))
    await keyValueStore.deleteMany(others.filter((key) => !needed.has(key)))
    const assets = sessions.flatMap((session) => (session ? assetsOf(session) : []))
    const count = await removeStaleAssetMedia(new Set(assets.map(({ id }) => id)))
    if (count > 0) console.info(`[persistence] removed ${count} stale session media blob(s)`)
  }

  /** Where the last session lies that this one has not written. */
  private get restorableKey() {
    return this.hasKeptEarlier ? EARLIER_SESSION_KEY : SESSION_KEY
  }

  private isOwn(key: string) {
    return key.startsWith(this.ownPrefix)
  }

  /** The outline goes last, and old parts after it: whenever this is cut off, a whole session is stored. */
  private async write(project: Project): Promise<void> {
    const count = ++this.writeCount
    const isOvertaken = () => count !== this.writeCount
    if (!this.hasKeptEarlier) {
      const earlier = await readSession(SESSION_KEY)
      if (earlier) await keyValueStore.set(EARLIER_SESSION_KEY, earlier)
      this.hasKeptEarlier = true
    }
    const parts = new Map<string, object>()
    const outline = outlineOf(project, (part) => {
      const key = this.partKeys.get(part) ?? `${this.ownPrefix}${++this.lastPart}`
      this.partKeys.set(part, key)
      parts.set(key, part)
      return key
    })
    // Asked each time: the browser empties a database that it finds damaged.
    const stored = new Set(await keyValueStore.keys())
    await writeParts([...parts].filter(([key]) => !stored.has(key)))
    if (isOvertaken()) return this.lastWrite
    await keyValueStore.set(SESSION_KEY, outline)
    // An editor in another tab may have taken an outline of this one for its last session.
    const lent = new Set(await this.readLentKeys())
    if (isOvertaken()) return this.lastWrite
    await keyValueStore.deleteMany([...stored].filter((key) => this.isOwn(key) && !parts.has(key) && !lent.has(key)))
    await storeLostMedia(stored)
  }

  private async readLentKeys(): Promise<string[]> {
    return globalThis.quorvel ? [] : partKeysOf(await readSession(EARLIER_SESSION_KEY))
  }
}

/** Copying parts into the database holds the thread, and each transaction costs as much as many layers. */
const LAYERS_AT_ONCE = 50

type StoredPart = readonly [key: string, part: object]

/** Each group goes in a task of its own. Color files, which can be large, go alone. */
function groupsOf(parts: readonly StoredPart[]): StoredPart[][] {
  const groups: StoredPart[][] = []
  let layers: StoredPart[] = []
  for (const entry of parts) {
    if ('data' in entry[1]) groups.push([entry])
    else if (layers.push(entry) === 1) groups.push(layers)
    if (layers.length === LAYERS_AT_ONCE) layers = []
  }
  return groups
}

async function writeParts(parts: readonly StoredPart[]) {
  const writes: Promise<void>[] = []
  for (const group of groupsOf(parts)) {
    const write = keyValueStore.setMany(group)
    // Its failure is passed on below.
    write.catch(() => {})
    writes.push(write)
    await nextTask()
  }
  await Promise.all(writes)
}

const ownSessions = new SessionStore()
export const saveAutosavedSession = (project: Project) => ownSessions.save(project)
export const saveAutosavedSessionAtOnce = (project: Project) => ownSessions.saveAtOnce(project)
export const loadAutosavedSession = () => ownSessions.load()
export const autosavedAssets = () => ownSessions.assets()
export const hasAutosavedSession = () => ownSessions.has()

/**
 * Deletes media and parts that no session needs, unless another editor is open, whose media these may be. Every open editor
 * holds the lock until it closes. Answers whether another one is open.
 */
export async function cleanStaleSessionMedia(): Promise<boolean> {
  const { locks } = navigator
  if (!locks) return false
  let holdShared: Promise<unknown> = Promise.resolve()
  const hold = () => {
    holdShared = locks.request(RUN_LOCK, { mode: 'shared' }, () => new Promise(() => {}))
    holdShared.catch(() => {})
  }
  return locks.request(RUN_LOCK, { ifAvailable: true }, async (lock) => {
    try {
      if (lock) await ownSessions.removeStale()
      return !lock
    } finally {
      hold()
    }
  })
}
