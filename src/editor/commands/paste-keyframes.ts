import { showStatusMessage } from '../services/feedback/status-message.ts'
import { editorStore } from '../state/editor-store.ts'

/** Says what to select when the copied keyframes find no place, as those of a whole figure in another composition. */
export function pasteKeyframes(): void {
  if (editorStore.getState().pasteKeyframesAtPlayhead()) return
  showStatusMessage(
    'No keyframes were pasted: select as many layers as they were copied from, with the same properties.',
  )
}
