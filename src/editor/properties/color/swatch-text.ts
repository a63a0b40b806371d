import { clamp01, colorToHex } from '../../../document/color/color-conversions.ts'
import type { Color } from '../../../document/records/value-types.ts'
import { openContextMenu } from '../../kit/context-menu/context-menu-store.ts'
import { editorStore } from '../../state/editor-store.ts'

export const swatchText = (color: Color): string =>
  `#${colorToHex(color)} at ${Math.round(100 * clamp01(color.a))}% opacity`

export function openSwatchMenu(event: Parameters<typeof openContextMenu>[0], swatch: Color, index: number): void {
  openContextMenu(event, [
    { type: 'header', label: swatchText(swatch) },
    { label: 'Delete Swatch', danger: true, onSelect: () => editorStore.getState().removeSwatch(index) },
  ])
}
