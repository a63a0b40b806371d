import { isCameraLayer } from '../../document/records/three-d-switch.ts'
import { showStatusMessage } from '../services/feedback/status-message.ts'
import { getActiveComp } from '../state/document-lookups.ts'
import { editorStore } from '../state/editor-store.ts'

/** Selects the camera of a composition that has one, and says so. */
export function addCamera(): void {
  const { project, addCameraLayer } = editorStore.getState()
  if (getActiveComp(project)?.layers.some(isCameraLayer)) showStatusMessage('A composition has one camera.')
  addCameraLayer()
}
