import { useCallback } from 'react'
import { colorToHex, parseHexColor, toCssRgba, type Rgb } from '../../../document/colour/colour-conversions.ts'
import type { Color, Gradient, Paint } from '../../../document/records/value-types.ts'
import { useColorClipboardTarget } from '../../kit/clipboard/color-clipboard.ts'
import { useHistoryGesture } from '../../kit/history-gesture.ts'
import styles from './color-well.module.css'

interface ColorWellProps {
  color: Color
  label: string
  title?: string
  /** Shown in place of the colour. */
  background?: string
  disabled?: boolean
  /** Called with every colour that is tried; all of them are one undo step. */
  onPick: (color: Color) => void
}

/** A colour that the system's own picker changes, and that can be copied and pasted. Its alpha stays. */
export function ColorWell({ color, label, title, background, disabled, onPick }: ColorWellProps) {
  const gesture = useHistoryGesture()
  const pick = (rgb: Rgb) => onPick({ ...rgb, a: color.a })
  const clipboardRef = useColorClipboardTarget(color, pick, !disabled)
  // React's `onChange` tells each colour; the picker's end is only told by the event of that name.
  const endRef = useCallback(
    (input: HTMLInputElement | null) => {
      input?.addEventListener('change', gesture.close)
      return () => input?.removeEventListener('change', gesture.close)
    },
    [gesture],
  )
  return (
    <span ref={clipboardRef} className={styles.well} title={title}>
      <span className={styles.fill} style={{ background: background ?? toCssRgba(color) }} />
      <input
        ref={endRef}
        type="color"
        value={colorToHex(color)}
        disabled={disabled}
        aria-label={label}
        onInput={(event) => {
          const rgb = parseHexColor(event.currentTarget.value)
          if (!rgb) return
          gesture.open()
          pick(rgb)
        }}
        onChange={() => {}}
      />
    </span>
  )
}

const NO_PAINT = 'linear-gradient(to top right, transparent 45%, #e5484d 45% 55%, transparent 55%)'

/** Stops as a CSS background; undefined when there are too few. */
export function gradientBackground(stops: Gradient | undefined, isRadial = false): string | undefined {
  if (!Array.isArray(stops) || stops.length < 2) return undefined
  const list = stops
    .toSorted((a, b) => a.pos - b.pos)
    .map(({ pos, color }) => `${toCssRgba(color)} ${Math.round(pos * 100)}%`)
    .join(', ')
  return isRadial ? `radial-gradient(circle, ${list})` : `linear-gradient(90deg, ${list})`
}

/** How a paint looks in a swatch; undefined for a plain colour. */
export function paintBackground(paint: Paint | null | undefined): string | undefined {
  if (paint?.type === 'none') return NO_PAINT
  return paint && paint.type !== 'solid' ? gradientBackground(paint.stops, paint.type === 'radial') : undefined
}
