import { showStatusMessage } from '../services/feedback/status-message.ts'
import { editorStore } from '../state/editor-store.ts'

/** Says where copied keyframes can go when they find no place, as those of a whole figure in another composition. */
export function pasteKeyframes(): void {
  if (editorStore.getState().pasteKeyframesAtPlayhead()) return
  showStatusMessage(
    'No keyframes were pasted. Those of several layers go back to these, those of one go to layers with the same properties.',
  )
}
