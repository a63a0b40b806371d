import { memo, type ComponentType } from 'react'
import { useInteractionLocked } from '../services/interaction-lock.ts'
import { classNames } from '../kit/class-names.ts'
import { useEditor } from '../kit/use-editor.ts'
import { useStore } from '../kit/use-store.ts'
import { DockStore } from '../state/dock/dock-store.ts'
import { isPanelActive } from '../state/dock/viewport-visibility.ts'
import { editedGradient } from './gradient/edited-gradient-ends.ts'
import type { OverlayProps } from './overlay-types.ts'
import { CROP_OVERLAYS, GRADIENT_OVERLAYS, GUIDE_OVERLAYS, TOOL_OVERLAYS } from './viewport-overlays.tsx'
import styles from './viewport-panel.module.css'

/** What lies over the picture. Behind another tab it stays as it is, unseen. */
export const OverlayStack = memo(function OverlayStack(props: OverlayProps) {
  const isLocked = useInteractionLocked()
  // The handles of a gradient have the composition for themselves.
  const isEditingGradient = useEditor(() => editedGradient() !== null)
  const isVisible = useStore(DockStore, ({ layout }) => isPanelActive(layout, 'viewport'))
  const show = (overlays: readonly ComponentType<OverlayProps>[]) =>
    overlays.map((Overlay, index) => <Overlay key={index} {...props} />)
  return (
    <div className={classNames(styles.overlays, !isVisible && styles.hidden)} inert={!isVisible}>
      {!isLocked && !isEditingGradient && show(TOOL_OVERLAYS)}
      {!isLocked && show(GRADIENT_OVERLAYS)}
      {show(GUIDE_OVERLAYS)}
      {!isLocked && show(CROP_OVERLAYS)}
    </div>
  )
})
