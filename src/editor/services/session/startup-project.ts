import { generateId } from '../../../base/ids.ts'
import { keyValueStore } from '../../../base/key-value-store.ts'
import type { Project } from '../../../document/records/document-types.ts'
import { deleteAssetMedia } from '../../../media/asset-store/asset-media.ts'
import { editorStore } from '../../state/editor-store.ts'
import { usedAssets } from '../../state/undo-history.ts'
import { loadAutosavedSession } from '../project-file/autosave.ts'
import { decodeProjectFile, encodeProjectFile } from '../project-file/project-payload.ts'

export interface StartupProjectInfo {
  name: string
  /** In milliseconds since 1970. */
  savedAt: number
  compositionCount: number
  assetCount: number
  byteSize: number
  assetIds: string[]
}

interface StartupProjectRecord {
  info: StartupProjectInfo
  bytes: Uint8Array<ArrayBuffer>
}

const KEY = 'quorvel-startup-project-v1'

async function readRecord(): Promise<StartupProjectRecord | null> {
  const stored = (await keyValueStore.get(KEY)) as Partial<StartupProjectRecord> | undefined
  return stored?.info && stored.bytes ? (stored as StartupProjectRecord) : null
}

/** Keeps the project, with all its media, as the one that every start and every new project begins with. */
export async function saveStartupProject(project: Project): Promise<StartupProjectInfo> {
  const bytes = await encodeProjectFile(project, { embedAllMedia: true })
  const previous = await readRecord().catch(() => null)
  const info: StartupProjectInfo = {
    name: project.name,
    savedAt: Date.now(),
    compositionCount: project.compositions.length,
    assetCount: project.assets.length,
    byteSize: bytes.length,
    assetIds: project.assets.map(({ id }) => id),
  }
  await keyValueStore.set(KEY, { info, bytes } satisfies StartupProjectRecord)
  await deleteUnusedMedia(previous, info.assetIds)
  return info
}

/** Media of the earlier one that nothing else uses. Those that can't be deleted stay. */
async function deleteUnusedMedia(previous: StartupProjectRecord | null, kept: readonly string[]) {
  if (!previous) return
  // Those of a session that can't be read are told from others at the next start.
  const session = await loadAutosavedSession().catch(() => undefined)
  if (session === undefined) return
  const { project } = editorStore.getState()
  const used = new Set([...kept, ...usedAssets(project).keys(), ...(session?.assets ?? []).map(({ id }) => id)])
  const unused = previous.info.assetIds.filter((id) => !used.has(id))
  await Promise.allSettled(unused.map(deleteAssetMedia))
}

export async function readStartupProjectInfo(): Promise<StartupProjectInfo | null> {
  try {
    return (await readRecord())?.info ?? null
  } catch (error) {
    console.error('[startup-project] could not read the startup project:', error)
    return null
  }
}

export async function hasStartupProject(): Promise<boolean> {
  try {
    return await keyValueStore.has(KEY)
  } catch (error) {
    console.error('[startup-project] could not check for the startup project:', error)
    return false
  }
}

export async function clearStartupProject(): Promise<void> {
  const previous = await readRecord().catch(() => null)
  await keyValueStore.delete(KEY)
  await deleteUnusedMedia(previous, [])
}

/** A new project with everything that the startup project holds; null when there is none. */
export async function openStartupProject({ isPartOfStartup = false } = {}): Promise<Project | null> {
  const record = await readRecord()
  if (!record) return null
  const options = { fileName: 'Startup Project', isPartOfStartup, isTemplate: true }
  const project = await decodeProjectFile(record.bytes, options)
  return { ...project, id: generateId('proj') }
}
