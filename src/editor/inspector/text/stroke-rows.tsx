/*
 * Draws the rows for the paint of a text and for the width, position and stacking of its stroke.
 * Each row reads its own part of the shown style and draws nothing if the search of the panel
 * doesn't match or the layer has no such value. Width and position are written as character
 * styles, whereas the paint order is written as a paragraph style.
 */
import { isSameValue } from '../../../base/same-value.ts'
import { useStoreWhenOnScreen } from '../../kit/on-screen.ts'
import { ScrubField } from '../../kit/scrub-field/scrub-field.tsx'
import { SelectMenu } from '../../kit/select-menu/select-menu.tsx'
import { findActiveLayer } from '../../state/document-lookups.ts'
import { paintColorOf, shownPaint, type TextSlot } from '../../properties/color/layer-paint.ts'
import { PaintSwatchButton } from '../../properties/rows/paint-swatch-button.tsx'
import { panelTime } from '../../properties/rows/panel-time.ts'
import { useSearchMatch } from '../../properties/rows/property-search.ts'
import { RowLine } from '../../properties/rows/row-line.tsx'
import { useShownTextStyle } from './shown-text-style.ts'
import { applyCharStyle, applyParagraphStyle } from './text-style-edits.ts'
import styles from './text-sections.module.css'

interface TextPaintRowProps {
  layerId: string
  slot: TextSlot
  label: string
}

export function TextPaintRow({ layerId, slot, label }: TextPaintRowProps) {
  // The selector builds a new object on each run, so it is compared by value. By identity, the row
  // would count as changed each time.
  const shown = useStoreWhenOnScreen(
    (state) => {
      const layer = findActiveLayer(state.project, layerId)
      const color = layer && paintColorOf(layer, slot, panelTime(state))
      return color && { color, paint: shownPaint(layer, slot) }
    },
    false,
    isSameValue,
  )
  const strokeWidth = useShownTextStyle(layerId, (style) => style.strokeWidth) ?? 0
  // The hook stands first in the condition, as hooks have to run on every render. After "!shown
  // ||" it would be skipped while there is no color. The rows below keep the same order.
  if (!useSearchMatch(`${label} color`) || !shown) return null
  // A stroke without width isn't visible, so the swatch shows no paint, though the color is still
  // handed on. The fill doesn't depend on the width.
  const isNone = slot === 'textStroke' && strokeWidth <= 0
  return (
    <RowLine label={label}>
      <PaintSwatchButton
        layerId={layerId}
        prop={slot}
        label={label}
        color={shown.color}
        paint={isNone ? { type: 'none' } : shown.paint}
      />
    </RowLine>
  )
}

export function StrokeWidthRow({ layerId }: { layerId: string }) {
  const width = useShownTextStyle(layerId, (style) => style.strokeWidth)
  // Compared with null, since a width of 0 is a valid value whose row has to stay. The field hands
  // on null instead of 0, which fits shownStyleOf: it shows a stroke width that isn't set as 0.
  if (!useSearchMatch('Stroke width') || width === null) return null
  return (
    <RowLine label="Stroke Width">
      <ScrubField
        label="Stroke width"
        value={width}
        min={0}
        perPixel={0.1}
        onChange={(next) => applyCharStyle(layerId, { strokeWidth: next > 0 ? next : null })}
      />
    </RowLine>
  )
}

/**
 * "center" is what shownStyleOf shows when no position is set, so choosing it hands on null
 * instead of a value.
 */
const POSITIONS = [
  { value: 'inside', label: 'Inside' },
  { value: 'center', label: 'Center' },
  { value: 'outside', label: 'Outside' },
] as const

export function StrokePositionRow({ layerId }: { layerId: string }) {
  const position = useShownTextStyle(layerId, (style) => style.strokePosition)
  if (!useSearchMatch('Stroke position') || position === null) return null
  return (
    <RowLine label="Position">
      <SelectMenu
        value={position}
        options={POSITIONS}
        ariaLabel="Stroke position"
        title="Stroke position"
        className={styles.menu}
        onChange={(next) => applyCharStyle(layerId, { strokePosition: next === 'center' ? null : next })}
      />
    </RowLine>
  )
}

/**
 * The menu needs strings, but the text keeps a boolean: "stroke-over" stands for true and
 * "fill-over" for false.
 */
const PAINT_ORDERS = [
  { value: 'fill-over', label: 'Fill over Stroke' },
  { value: 'stroke-over', label: 'Stroke over Fill' },
] as const
/**
 * Serves as the tooltip and as the text that the search is matched against, so changing it also
 * changes what finds the row.
 */
const PAINT_ORDER_TITLE = 'Paint order (fill/stroke stacking)'

export function PaintOrderRow({ layerId }: { layerId: string }) {
  const isStrokeOver = useShownTextStyle(layerId, (style) => style.strokeOverFill)
  // False is a real setting here, so only null hides the row.
  if (!useSearchMatch(PAINT_ORDER_TITLE) || isStrokeOver === null) return null
  return (
    <RowLine label="Paint Order">
      <SelectMenu
        value={isStrokeOver ? 'stroke-over' : 'fill-over'}
        options={PAINT_ORDERS}
        ariaLabel="Paint order"
        title={PAINT_ORDER_TITLE}
        className={styles.menu}
        onChange={(next) => applyParagraphStyle(layerId, { strokeOverFill: next === 'stroke-over' })}
      />
    </RowLine>
  )
}
