import { compareNames } from '../../base/compare-names.ts'
import type { Asset, Composition, Folder, Project } from '../../document/records/document-types.ts'
import { baseNameOfPath } from '../../media/asset-store/desktop-paths.ts'
import { folderAncestors } from '../state/layers/folders.ts'
import {
  LABEL_COLOR_BY_NAME,
  type LabelColorChoices,
  normalizeLabelColor,
  typeLabelColor,
} from '../state/label-colors.ts'

interface Placed {
  id: string
  name: string
  /** How many folders it is shown in. */
  depth: number
  /** These folders, the outermost first. */
  ancestors: readonly Folder[]
}

/** One line of the project panel. */
export type ProjectItem = Placed &
  (
    | { kind: 'folder'; record: Folder; count: number }
    | { kind: 'comp'; record: Composition }
    | { kind: 'asset'; record: Asset }
  )

type ProjectRecords = Pick<Project, 'compositions' | 'assets' | 'folders'>

const sortByName = (items: readonly ProjectItem[]) => items.toSorted((a, b) => compareNames(a.name, b.name))

/** The folder that an item lies in; null at the top, also when its folder is gone. */
export function containingFolder({ record, kind }: ProjectItem, folders: readonly Folder[]): string | null {
  const id = kind === 'folder' ? record.parentId : record.folderId
  return folders.some((folder) => folder.id === id) ? id! : null
}

function listRecords({ compositions, assets, folders = [] }: ProjectRecords): ProjectItem[] {
  const place = { depth: 0, ancestors: [] }
  return [
    ...folders.map((record) => ({
      kind: 'folder' as const,
      id: record.id,
      name: record.name,
      record,
      count: 0,
      ...place,
    })),
    ...compositions.map((record) => ({ kind: 'comp' as const, id: record.id, name: record.name, record, ...place })),
    ...assets.map((record) => ({ kind: 'asset' as const, id: record.id, name: record.name, record, ...place })),
  ]
}

/** The lines as the folders are open; with search text, all that match, whatever they lie in. */
export function buildProjectItemList(
  project: ProjectRecords,
  isExpanded: (folderId: string) => boolean,
  search = '',
): ProjectItem[] {
  const { folders = [] } = project
  const items = listRecords(project)
  const query = searchable(search.trim())
  const inside = new Map<string | null, ProjectItem[]>()
  for (const item of items) {
    const folderId = containingFolder(item, folders)
    inside.set(folderId, [...(inside.get(folderId) ?? []), item])
  }
  const countIn = (folderId: string, isContent: (item: ProjectItem) => boolean) =>
    inside.get(folderId)?.filter(isContent).length ?? 0
  if (query) {
    const matches = items.filter((item) => searchable(`${item.name}\n${searchTextOf(item)}`).includes(query))
    return sortByName(matches).map((item) =>
      item.kind === 'folder' ? { ...item, count: countIn(item.id, ({ kind }) => kind !== 'folder') } : item,
    )
  }
  const lines: ProjectItem[] = []
  const seen = new Set<string>()
  function walk(folderId: string | null, ancestors: readonly Folder[]) {
    for (const item of sortByName(inside.get(folderId) ?? [])) {
      if (seen.has(item.id)) continue
      seen.add(item.id)
      const placed = { depth: ancestors.length, ancestors }
      if (item.kind !== 'folder') {
        lines.push({ ...item, ...placed })
        continue
      }
      lines.push({ ...item, ...placed, count: countIn(item.id, () => true) })
      if (isExpanded(item.id)) walk(item.id, [...ancestors, item.record])
    }
  }
  walk(null, [])
  return lines
}

/** Files from a Mac have the dots of an umlaut as a letter of their own. */
const searchable = (text: string) => text.normalize().toLowerCase()

function searchTextOf(item: ProjectItem): string {
  if (item.kind === 'folder') return 'folder'
  const { width, height, duration } = item.record
  const size = `${width}×${height} ${width}x${height} ${width} ${height}`
  if (item.kind === 'comp') {
    const { fps } = item.record
    return `comp composition ${size} ${fps}fps ${fps} ${duration!.toFixed(1)}s`
  }
  const { type, sequence, hasAudio, filePath } = item.record
  const parts = [type, size]
  // Its end, which tells versions apart, may be missing in the name.
  if (filePath) parts.push(baseNameOfPath(filePath))
  if (duration !== undefined) parts.push(`${duration.toFixed(1)}s`)
  if (sequence) parts.push(`sequence ${sequence.fps}fps ${sequence.fps}`)
  if (hasAudio) parts.push('audio')
  return parts.join(' ')
}

export const folderColor = ({ labelColor }: Folder): string =>
  normalizeLabelColor(labelColor ?? LABEL_COLOR_BY_NAME.Blue)

export function itemColor(item: ProjectItem, colors?: LabelColorChoices): string {
  if (item.kind === 'folder') return folderColor(item.record)
  if (item.record.labelColor) return normalizeLabelColor(item.record.labelColor)
  return typeLabelColor(item.kind === 'comp' ? 'precomp' : item.record.type, colors)
}

export function itemTypeName(item: ProjectItem): string {
  if (item.kind === 'folder') return 'Folder'
  if (item.kind === 'comp') return 'Comp'
  return { audio: 'Audio', image: 'Image', video: 'Video' }[item.record.type]
}

/** Minutes, seconds and frames, which are rounded and never make another second. */
export function formatShortDuration(duration: number, fps: number): string {
  // A length of 3 s may be a little less in binary.
  const length = Math.max(0, Number(duration.toFixed(6)))
  const seconds = Math.floor(length)
  const pad = (value: number) => String(value).padStart(2, '0')
  return `${Math.floor(seconds / 60)}:${pad(seconds % 60)}:${pad(Math.round((length - seconds) * fps))}`
}

/** What the footer tells of the selected items; null without any. */
export function selectionSummary(selected: readonly ProjectItem[]): string | null {
  const [item] = selected
  if (!item) return null
  if (selected.length > 1) return `${selected.length} items selected`
  if (item.kind === 'folder') return `Folder · ${item.count} ${item.count === 1 ? 'item' : 'items'}`
  const { width, height, duration } = item.record
  if (item.kind === 'comp') {
    const { fps } = item.record
    return `${width}×${height} · ${fps} fps · ${formatShortDuration(duration!, fps)}`
  }
  if (item.record.type === 'audio') return `Audio · ${(duration ?? 0).toFixed(2)}s`
  return `${width}×${height}${duration === undefined ? '' : ` · ${duration.toFixed(2)}s`}`
}

/** Where a new folder goes: into the one selected folder, or beside what is selected. */
export function newFolderParent(selected: readonly ProjectItem[], folders: readonly Folder[]): string | null {
  const [item] = selected
  if (!item) return null
  if (selected.length === 1 && item.kind === 'folder') return item.id
  const parents = new Set(selected.map((each) => (each.kind === 'folder' ? null : containingFolder(each, folders))))
  return parents.size === 1 ? [...parents][0]! : null
}

/** The folders that have to be open for the items to show. */
export function foldersToReveal(project: ProjectRecords, itemIds: readonly string[]): string[] {
  const { folders = [] } = project
  const items = listRecords(project).filter(({ id, kind }) => kind !== 'folder' && itemIds.includes(id))
  return [
    ...new Set(items.flatMap((item) => folderAncestors(folders, containingFolder(item, folders)).map(({ id }) => id))),
  ]
}
