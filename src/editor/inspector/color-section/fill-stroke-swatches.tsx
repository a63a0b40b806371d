import { toCssRgba, type Rgb } from '../../../document/color/color-conversions.ts'
import { classNames } from '../../kit/class-names.ts'
import { useColorClipboardTarget } from '../../kit/clipboard/color-clipboard.ts'
import type { Color } from '../../../document/records/value-types.ts'
import styles from './color-section.module.css'
import type { PaintSide } from './section-target.ts'

interface FillStrokeSwatchesProps {
  fill: Color
  fillNone: boolean
  stroke: Color
  strokeNone: boolean
  target: PaintSide
  onSelect: (side: PaintSide) => void
  onOpen: (side: PaintSide) => void
  onPaste: (side: PaintSide, color: Rgb) => void
}

/** Fill and stroke; the one that is in front takes the colours. */
export function FillStrokeSwatches({ fill, fillNone, stroke, strokeNone, ...shared }: FillStrokeSwatchesProps) {
  return (
    <div className={styles.pair}>
      <Swatch side="stroke" color={stroke} isNone={strokeNone} {...shared} />
      <Swatch side="fill" color={fill} isNone={fillNone} {...shared} />
    </div>
  )
}

interface SwatchProps extends Pick<FillStrokeSwatchesProps, 'target' | 'onSelect' | 'onOpen' | 'onPaste'> {
  side: PaintSide
  color: Color
  isNone: boolean
}

function Swatch({ side, color, isNone, target, onSelect, onOpen, onPaste }: SwatchProps) {
  const clipboardRef = useColorClipboardTarget(color, (pasted) => onPaste(side, pasted))
  const name = side === 'fill' ? 'Fill' : 'Stroke'
  const isTarget = side === target
  return (
    <button
      ref={clipboardRef}
      type="button"
      className={classNames(styles.side, styles[side], isTarget && styles.target)}
      aria-pressed={isTarget}
      aria-label={
        isTarget
          ? `${name} is the active color target. Double-click to open the color picker.`
          : `Select ${side} as the color target. Double-click to open the color picker.`
      }
      title={
        isTarget
          ? `${name} is active, double-click to open the color picker`
          : `${name}, click to target it, double-click to open the color picker`
      }
      data-none={isNone || undefined}
      style={{ '--color': toCssRgba(color) } as React.CSSProperties}
      onClick={() => onSelect(side)}
      onDoubleClick={() => onOpen(side)}
    />
  )
}
