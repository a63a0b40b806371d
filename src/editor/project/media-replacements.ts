import { tellOfKeptTracking } from '../services/feedback/kept-tracking.ts'
import { showStatusMessage } from '../services/feedback/status-message.ts'
import { afterOpenStep } from '../services/user-work.ts'
import { withOtherMedia } from '../state/actions/project-records.ts'
import { editorStore } from '../state/editor-store.ts'
import { changeLate } from '../state/late-edits.ts'
import { layerAssetId } from '../state/layers/source-range.ts'
import { baseNameOfPath } from '../../media/asset-store/desktop-paths.ts'
import { lackingFramesText } from '../../media/asset-store/disk-sequence.ts'
import type { AssetMediaChange } from '../../media/import/import-media.ts'

const MESSAGE_MS = 8000

export interface MediaReplacement {
  assetId: string
  change: AssetMediaChange
}

/** A found file has the name that its asset knows. */
function isOtherFile({ assetId, change }: MediaReplacement): boolean {
  const path = editorStore.getState().project.assets.find(({ id }) => id === assetId)?.filePath
  return Boolean(path && change.filePath) && baseNameOfPath(path!) !== baseNameOfPath(change.filePath!)
}

function tellOfKeptTrackingOf(assetIds: readonly string[]) {
  const layers = editorStore.getState().project.compositions.flatMap((comp) => comp.layers)
  tellOfKeptTracking(layers.filter((layer) => assetIds.includes(layerAssetId(layer) ?? '')))
}

/**
 * Gives assets other media, as one step that waits for the end of a drag, and says which of them end before the layers
 * that show them, or else which layers keep the tracking of another film.
 */
export async function applyReplacements(replacements: readonly MediaReplacement[]): Promise<void> {
  await afterOpenStep()
  const { replaceAsset } = editorStore.getState()
  const otherFiles = replacements.filter(isOtherFile).map(({ assetId }) => assetId)
  const tooShort = changeLate(
    () => replacements.filter(({ assetId, change }) => !replaceAsset(assetId, change)),
    (project) => replacements.reduce((last, { assetId, change }) => withOtherMedia(last, assetId, change), project),
  )
  const [first, ...others] = tooShort
  if (!first) return tellOfKeptTrackingOf(otherFiles)
  const asset = editorStore.getState().project.assets.find(({ id }) => id === first.assetId)!
  const name = `“${asset.name}”`
  const subject = others.length > 0 ? `${name} and ${others.length} more are` : `${name} is`
  const text = `${subject} now shorter than what layers show; these stay as they are. ${lackingFramesText(asset)}`
  showStatusMessage(text.trim(), 'info', MESSAGE_MS)
}
