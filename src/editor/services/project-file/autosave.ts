import { keyValueStore } from '../../../base/key-value-store.ts'
import type { Project } from '../../../document/records/document-types.ts'
import { attachAssetObjectUrls, removeStaleAssetMedia } from '../../../media/asset-store/asset-media.ts'
import { migrateProject } from './migrate-project.ts'

/** The session that is written while the user works, and the one before it, until a new start took its place. */
const SESSION_KEY = 'quorvel-project'
const EARLIER_SESSION_KEY = 'quorvel-project-earlier'
const RUN_LOCK = 'quorvel-editor-run'

/** The sessions that one start of the editor reads and writes. */
export function createSessionStore() {
  let hasKeptEarlier = false
  /** Where the last session lies that this one has not written. */
  const restorableKey = () => (hasKeptEarlier ? EARLIER_SESSION_KEY : SESSION_KEY)
  return {
    /**
     * Writes the open project, so that it survives a crash. The first time it keeps what the last session left, which
     * can still be restored.
     */
    save: async (project: Project): Promise<void> => {
      if (!hasKeptEarlier) {
        const earlier = await keyValueStore.get(SESSION_KEY)
        if (earlier) await keyValueStore.set(EARLIER_SESSION_KEY, earlier)
        hasKeptEarlier = true
      }
      const assets = project.assets.map(({ objectUrl: _url, ...asset }) => asset)
      await keyValueStore.set(SESSION_KEY, { ...project, assets })
    },
    load: async (): Promise<Project | null> => {
      const stored = (await keyValueStore.get(restorableKey())) as Project | undefined
      return stored ? migrateProject({ ...stored, assets: await attachAssetObjectUrls(stored.assets) }) : null
    },
    /** A store that can't be read counts as none. */
    has: (): Promise<boolean> => keyValueStore.has(restorableKey()).catch(() => false),
  }
}

const ownSessions = createSessionStore()
export const saveAutosavedSession = ownSessions.save
export const loadAutosavedSession = ownSessions.load
export const hasAutosavedSession = ownSessions.has

/**
 * Deletes media that no session needs, unless another editor is open, whose media these may be. Every open editor
 * holds the lock until it closes.
 */
export async function cleanStaleSessionMedia(): Promise<void> {
  const { locks } = navigator
  if (!locks) return
  let holdShared: Promise<unknown> = Promise.resolve()
  const hold = () => {
    holdShared = locks.request(RUN_LOCK, { mode: 'shared' }, () => new Promise(() => {}))
    holdShared.catch(() => {})
  }
  await locks.request(RUN_LOCK, { ifAvailable: true }, async (lock) => {
    try {
      if (lock) await removeStaleMedia()
    } finally {
      hold()
    }
  })
}

async function removeStaleMedia() {
  const sessions = (await keyValueStore.getMany([SESSION_KEY, EARLIER_SESSION_KEY])) as (Project | undefined)[]
  const kept = new Set(sessions.flatMap((session) => session?.assets.map(({ id }) => id) ?? []))
  const count = await removeStaleAssetMedia(kept)
  if (count > 0) console.info(`[persistence] removed ${count} stale session media blob(s)`)
}
