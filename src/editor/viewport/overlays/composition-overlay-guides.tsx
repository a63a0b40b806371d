import { memo, useMemo } from 'react'
import { useEditor } from '../../kit/use-editor.ts'
import { OverlayDrawing } from '../overlay-drawing.tsx'
import type { OverlayProps } from '../overlay-types.ts'
import { overlayLines } from './overlay-lines.ts'
import styles from './overlays.module.css'

/** Lines that help to arrange a picture: a grid, safe areas and the like. */
export const CompositionOverlayGuides = memo(function CompositionOverlayGuides(props: OverlayProps) {
  const { scale, compWidth, compHeight } = props
  const overlay = useEditor(({ compOverlay }) => compOverlay)
  const variant = useEditor(({ compOverlayVariant }) => compOverlayVariant)
  const d = useMemo(
    () => overlayLines(overlay, compWidth, compHeight, variant),
    [overlay, compWidth, compHeight, variant],
  )
  if (!d) return null
  return (
    <OverlayDrawing compWidth={compWidth} compHeight={compHeight} aria-hidden>
      <path className={styles.lines} d={d} strokeWidth={1 / scale} data-comp-overlay={overlay} />
    </OverlayDrawing>
  )
})
