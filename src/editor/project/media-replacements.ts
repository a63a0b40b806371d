import { showStatusMessage } from '../services/feedback/status-message.ts'
import { editorStore } from '../state/editor-store.ts'
import { runInUndoBatch } from '../state/undo-history.ts'
import { lackingFramesText } from '../../media/asset-store/disk-sequence.ts'
import type { AssetMediaChange } from '../../media/import/import-media.ts'

const MESSAGE_MS = 8000

export interface MediaReplacement {
  assetId: string
  change: AssetMediaChange
}

/** Gives assets other media, as one step, and says which of them end before the layers that show them. */
export function applyReplacements(replacements: readonly MediaReplacement[]): void {
  const { replaceAsset } = editorStore.getState()
  const tooShort = runInUndoBatch(() => replacements.filter(({ assetId, change }) => !replaceAsset(assetId, change)))
  const [first, ...others] = tooShort
  if (!first) return
  const asset = editorStore.getState().project.assets.find(({ id }) => id === first.assetId)!
  const name = `“${asset.name}”`
  const subject = others.length > 0 ? `${name} and ${others.length} more are` : `${name} is`
  const text = `${subject} now shorter than what layers show; these stay as they are. ${lackingFramesText(asset)}`
  showStatusMessage(text.trim(), 'info', MESSAGE_MS)
}
