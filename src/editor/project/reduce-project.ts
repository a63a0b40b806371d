import type { Project } from '../../document/records/document-types.ts'
import type { Layer } from '../../document/records/layer-types.ts'
import { editorStore } from '../state/editor-store.ts'
import { addFolderAncestors } from '../state/layers/folders.ts'
import { runInUndoBatch } from '../state/undo-history.ts'
import { endHover } from './hover-state.ts'
import { selectItems } from './panel-state.ts'

interface ReducePlan {
  compIds: string[]
  assetIds: string[]
  folderIds: string[]
}

function sourceOf({ props }: Layer): string | undefined {
  if (props.type === 'image') return props.image.assetId
  if (props.type === 'video') return props.video.assetId
  if (props.type === 'audio') return props.audio.assetId
  return props.type === 'precomp' ? props.precomp.compId : undefined
}

/** Everything that the given compositions can do without. */
export function planReduceProject(project: Project, keptCompIds: readonly string[]): ReducePlan {
  const { compositions, assets, folders = [] } = project
  const comps = new Map(compositions.map((comp) => [comp.id, comp]))
  const kept = new Set<string>()
  const waiting = keptCompIds.filter((id) => comps.has(id))
  for (let id = waiting.pop(); id !== undefined; id = waiting.pop()) {
    if (kept.has(id)) continue
    kept.add(id)
    for (const source of comps.get(id)?.layers.map(sourceOf) ?? []) {
      if (source === undefined) continue
      if (comps.has(source)) waiting.push(source)
      else kept.add(source)
    }
  }
  const inFolders = [...compositions, ...assets].flatMap(({ id, folderId }) =>
    kept.has(id) && folderId ? folderId : [],
  )
  const keptFolders = addFolderAncestors(folders, new Set(inFolders))
  const without = (items: readonly { id: string }[], ids: ReadonlySet<string>) =>
    items.flatMap(({ id }) => (ids.has(id) ? [] : id))
  return {
    compIds: without(compositions, kept),
    assetIds: without(assets, kept),
    folderIds: without(folders, keptFolders),
  }
}

export const isEmptyPlan = ({ compIds, assetIds, folderIds }: ReducePlan): boolean =>
  compIds.length + assetIds.length + folderIds.length === 0

export function reduceProjectTo(keptCompIds: readonly string[]): void {
  const { project, openComp, deleteComp, removeAsset, deleteFolder } = editorStore.getState()
  const plan = planReduceProject(project, keptCompIds)
  if (isEmptyPlan(plan)) return
  endHover()
  const staying = project.compositions.find(({ id }) => !plan.compIds.includes(id))
  if (staying && plan.compIds.includes(project.activeCompId)) openComp(staying.id)
  runInUndoBatch(() => {
    for (const id of plan.compIds) if (editorStore.getState().project.compositions.length > 1) deleteComp(id)
    for (const id of plan.assetIds) removeAsset(id)
    for (const id of plan.folderIds) deleteFolder(id)
  })
  selectItems([])
}
