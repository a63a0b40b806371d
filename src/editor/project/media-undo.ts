import { ExportJobs } from '../services/export-jobs.ts'
import { restoreMediaAfterUndo } from '../services/media-refresh.ts'
import { editorStore } from '../state/editor-store.ts'
import { usedAssets } from '../state/undo-history.ts'
import { revokeUnusedAssetUrls } from '../../media/asset-store/asset-media.ts'
import { releaseRemovedMedia } from '../../media/asset-store/replaced-media.ts'
import { pruneAudioAnalysis } from '../../sound/audio-analysis.ts'

/**
 * Undo and redo bring back the records of assets; this brings back the media that belong to them, and lets go of those
 * that can't come back, or only with another project. Answers what ends it.
 */
export function keepMediaWithUndo(): () => void {
  let last: Promise<void> = Promise.resolve()
  const removedIds = new Set<string>()
  return editorStore.subscribe(({ project }, previous) => {
    if (project.assets === previous.project.assets) return
    const ids = new Set(project.assets.map(({ id }) => id))
    for (const { id } of previous.project.assets) if (!ids.has(id)) removedIds.add(id)
    const isSameProject = project.id === previous.project.id
    last = last.then(() => releaseMedia(removedIds, isSameProject)).then(restoreMediaAfterUndo)
  })
}

function releaseMedia(removedIds: Set<string>, isSameProject: boolean) {
  // A render goes on with the media that it began with.
  if (removedIds.size === 0 || ExportJobs.get().jobs.length > 0) return
  const { project } = editorStore.getState()
  if (!isSameProject) {
    const presentIds = new Set(project.assets.map(({ id }) => id))
    pruneAudioAnalysis(presentIds)
    revokeUnusedAssetUrls(presentIds)
  }
  const kept = usedAssets(project)
  for (const id of removedIds) {
    if (kept.has(id)) continue
    releaseRemovedMedia(id)
    removedIds.delete(id)
  }
}
