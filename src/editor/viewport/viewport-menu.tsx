import { Camera, Check, Maximize } from 'lucide-react'
import type { ContextMenuItem } from '../kit/context-menu/context-menu-store.ts'
import { editorStore } from '../state/editor-store.ts'
import { PREVIEW_QUALITIES } from './preview-qualities.ts'
import { startSaveFrame } from './save-frame/save-frame.ts'
import { formatScale, type ViewZoom } from '../kit/zoom/zoom-options.ts'

export function viewportMenu(fit: number, chooseZoom: (zoom: ViewZoom) => void): ContextMenuItem[] {
  const { previewResolution, setPreviewResolution } = editorStore.getState()
  return [
    { label: `Fit (${formatScale(fit)})`, icon: <Maximize />, onSelect: () => chooseZoom('fit') },
    { label: 'Save Frame', icon: <Camera />, onSelect: startSaveFrame },
    { type: 'separator' },
    {
      type: 'submenu',
      label: 'Preview Quality',
      items: PREVIEW_QUALITIES.map(({ label, scale }) => ({
        label,
        icon: scale === previewResolution && <Check />,
        onSelect: () => setPreviewResolution(scale),
      })),
    },
  ]
}
