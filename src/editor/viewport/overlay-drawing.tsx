import type { ReactNode, SVGProps } from 'react'
import styles from './overlay-drawing.module.css'
import type { OverlayProps } from './overlay-types.ts'

interface OverlayDrawingProps extends SVGProps<SVGSVGElement>, Pick<OverlayProps, 'compWidth' | 'compHeight'> {
  children?: ReactNode
}

/**
 * A vector drawing over the composition, in composition pixels, that may reach beyond the frame. Takes no presses
 * itself; elements in it that do set `pointerEvents`.
 */
export function OverlayDrawing({ compWidth, compHeight, children, ...rest }: OverlayDrawingProps) {
  return (
    <svg className={styles.drawing} viewBox={`0 0 ${compWidth} ${compHeight}`} preserveAspectRatio="none" {...rest}>
      {children}
    </svg>
  )
}
