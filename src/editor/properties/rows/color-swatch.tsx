import { toCssRgba } from '../../../document/color/color-conversions.ts'
import type { Color, Gradient, PaintType } from '../../../document/records/value-types.ts'
import { useColorClipboardTarget } from '../../kit/clipboard/color-clipboard.ts'
import { rampBackground } from '../color/gradient-stops.ts'
import styles from './color-swatch.module.css'

const NO_PAINT = 'linear-gradient(to top right, transparent 45%, #e5484d 45% 55%, transparent 55%)'

/** What is painted in place of the plain colour. */
export interface SwatchPaint {
  type: PaintType
  stops?: Gradient
}

function backgroundOf(color: Color, paint: SwatchPaint | null | undefined): string {
  if (paint?.type === 'none') return NO_PAINT
  if (!paint?.stops || paint.type === 'solid') return toCssRgba(color)
  const ramp = rampBackground(paint.stops)
  if (paint.type === 'linear') return ramp
  return ramp.replace(
    'linear-gradient(to right',
    paint.type === 'radial' ? 'radial-gradient(circle' : 'conic-gradient(from 0deg',
  )
}

interface ColorSwatchProps {
  color: Color
  paint?: SwatchPaint | null
  label: string
  title: string
  disabled?: boolean
  /** Whether its editor shows. */
  isOpen: boolean
  onToggle: () => void
  /** Takes a pasted colour, with the alpha of the present one. */
  onPaste: (color: Color) => void
}

/** Shows a paint and opens or closes its editor. Colours can be copied from it and pasted on it. */
export function ColorSwatch({ color, paint, label, title, disabled, isOpen, onToggle, onPaste }: ColorSwatchProps) {
  const ref = useColorClipboardTarget(color, (rgb) => onPaste({ ...rgb, a: color.a }), !disabled)
  return (
    <button
      ref={ref}
      type="button"
      className={styles.swatch}
      aria-label={label}
      title={title}
      disabled={disabled}
      aria-pressed={isOpen}
      onClick={onToggle}
    >
      <span className={styles.fill} style={{ background: backgroundOf(color, paint) }} />
    </button>
  )
}
