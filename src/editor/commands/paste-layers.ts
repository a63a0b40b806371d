import { showStatusMessage } from '../services/feedback/status-message.ts'
import { editorStore } from '../state/editor-store.ts'

const MESSAGE_MS = 8000

/** Says when layers can't be in this project, as a film that was copied in another one. */
export function pasteLayers(): void {
  const [first, ...others] = editorStore.getState().pasteLayers()
  if (!first) return
  const subject = others.length === 0 ? `“${first.name}” was` : `${others.length + 1} layers were`
  const text = `${subject} not pasted, as this project lacks the media or compositions to show. Import the other project first.`
  showStatusMessage(text, 'error', MESSAGE_MS)
}
