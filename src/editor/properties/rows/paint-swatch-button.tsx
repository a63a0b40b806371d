/*
 * Shows a layer's paint as a swatch that toggles the colour editor and accepts a pasted colour.
 * Whether it is open is derived from the store's `colorEditor` target, so opening another slot or
 * layer closes this one in view without any local state.
 */
import type { Color } from '../../../document/records/value-types.ts'
import { useStoreWhenOnScreen } from '../../kit/on-screen.ts'
import type { PaintSlot } from '../../state/editor-store-types.ts'
import { editorStore } from '../../state/editor-store.ts'
import { setLayerPaintColor } from '../color/layer-paint.ts'
import { ColorSwatch, type SwatchPaint } from './color-swatch.tsx'
import { panelTime } from './panel-time.ts'

interface PaintSwatchProps {
  layerId: string
  prop: PaintSlot
  label: string
  color: Color
  paint: SwatchPaint | null | undefined
  disabled?: boolean
}

/** The swatch of a layer's own fill, stroke or colour. */
export function PaintSwatchButton({ layerId, prop, label, ...swatch }: PaintSwatchProps) {
  // The target has more than one shape, so `prop` is tested for before it is compared.
  const isOpen = useStoreWhenOnScreen(
    ({ colorEditor: target }) => !!target && 'prop' in target && target.layerId === layerId && target.prop === prop,
  )
  const { openColorEditor, closeColorEditor } = editorStore.getState()
  function paste(color: Color) {
    // Playback is checked at the moment of pasting; the component doesn't subscribe to it.
    if (editorStore.getState().isPlaying) return
    setLayerPaintColor({ layerId, prop, color, time: panelTime(), forceSolid: true })
  }
  return (
    <ColorSwatch
      {...swatch}
      label={`Edit ${label} color`}
      title={`Edit ${label}`}
      isOpen={isOpen}
      onToggle={() => (isOpen ? closeColorEditor() : openColorEditor(layerId, prop))}
      onPaste={paste}
    />
  )
}
