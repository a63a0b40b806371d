import type { PreviewEditor, PreviewSound } from '../../preview/host/preview-editor.ts'
import { setEyedropperHook } from '../kit/theme/eyedropper.ts'
import { isViewportVisible, onViewportVisibilityChange } from '../state/dock/viewport-visibility.ts'
import { editorStore } from '../state/editor-store.ts'

const silence: PreviewSound = { sync() {}, releaseDocumentMedia() {}, destroy() {} }

/** The editor, in the form that the preview's hosts work with. */
export const previewEditor: PreviewEditor = {
  getState: editorStore.getState,
  subscribe: editorStore.subscribe,
  setTime: (time) => editorStore.getState().setTime(time),
  setPreviewResolution: (scale) => editorStore.getState().setPreviewResolution(scale),
  isVisible: isViewportVisible,
  onVisibilityChange: onViewportVisibilityChange,
  onProjectAssetsSet: () => () => {},
  setColorSampler: setEyedropperHook,
  isViewNavigation: () => false,
  recoverGpu: async () => false,
  createSound: () => silence,
}
