import { PreviewAudioEngine } from '../../preview/audio/audio-engine.ts'
import type { PreviewEditor } from '../../preview/client/preview-editor.ts'
import { setEyedropperHook } from '../kit/theme/eyedropper.ts'
import { showStatusMessage } from '../services/feedback/status-message.ts'
import { requestGpuRecovery } from '../services/session/gpu-recovery.ts'
import { isViewportVisible, onViewportVisibilityChange } from '../state/dock/viewport-visibility.ts'
import { editorStore } from '../state/editor-store.ts'
import { isViewNavigationInput } from './view-navigation.ts'

/** Until the preview has tried again. */
const FAILURE_MS = 5000

/** The editor, in the form that the preview's hosts work with. */
export const previewEditor: PreviewEditor = {
  getState: editorStore.getState,
  subscribe: editorStore.subscribe,
  setTime: (time) => editorStore.getState().setTime(time),
  setPreviewResolution: (scale) => editorStore.getState().setPreviewResolution(scale),
  isVisible: isViewportVisible,
  onVisibilityChange: onViewportVisibilityChange,
  setColorSampler: setEyedropperHook,
  isViewNavigation: (event) => isViewNavigationInput(event, editorStore.getState().activeTool),
  reportFailure: (message) => showStatusMessage(`The picture can’t be drawn. ${message}`, 'error', FAILURE_MS),
  recoverGpu: requestGpuRecovery,
  createSound: () => new PreviewAudioEngine(),
}
