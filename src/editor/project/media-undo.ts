import { editorStore } from '../state/editor-store.ts'
import { changeDocumentWithoutUndo } from '../state/document-commit.ts'
import { restoreReplacedMedia } from '../../media/asset-store/replaced-media.ts'

/**
 * Undo and redo bring back the records of assets; this brings back the media that belong to them. Answers what ends it.
 */
export function keepMediaWithUndo(): () => void {
  let last: Promise<void> = Promise.resolve()
  return editorStore.subscribe(({ project }, previous) => {
    if (project.assets === previous.project.assets) return
    last = last.then(restoreMedia)
  })
}

async function restoreMedia(): Promise<void> {
  const changed = await restoreReplacedMedia(editorStore.getState().project.assets)
  if (changed.length === 0) return
  changeDocumentWithoutUndo(({ project }) => {
    for (const { id, objectUrl } of changed) {
      const asset = project.assets.find((each) => each.id === id)
      if (asset) asset.objectUrl = objectUrl
    }
  })
}
