import { Check } from 'lucide-react'
import { useLayoutEffect, useRef, type KeyboardEvent as ReactKeyboardEvent } from 'react'
import { createPortal } from 'react-dom'
import { editorStore } from '../../state/editor-store.ts'
import { LABEL_COLORS, normalizeLabelColor } from '../../state/label-colors.ts'
import { runInUndoBatch } from '../../state/undo-history.ts'
import { classNames } from '../class-names.ts'
import { useFocusReturn } from '../focus-return.ts'
import { usePlaceBeside } from '../place-beside.ts'
import { usePopupClosing } from '../popup-closing.ts'
import { keepPointerEvents } from '../popup-owner.ts'
import styles from './label-color-popup.module.css'

const COLUMNS = Math.ceil(LABEL_COLORS.length / 2)
/** Round the swatches. */
const PADDING = 8

export interface LabelColorPopupProps {
  /** The layer whose swatch opened the popup; has no meaning with `onPick`. */
  layerId: string
  current?: string
  /** The swatch, in pixels of the window. */
  anchor: Pick<DOMRect, 'left' | 'top' | 'bottom'>
  onClose: () => void
  /** Takes the colour instead of the layers. */
  onPick?: (color: string) => void
  className?: string
  ariaLabel?: string
}

/** A selected layer is labelled together with all others of the selection. */
function labelLayers(layerId: string, color: string) {
  const { selectedLayerIds, setLayerLabelColor } = editorStore.getState()
  const targets = selectedLayerIds.includes(layerId) ? selectedLayerIds : [layerId]
  runInUndoBatch(() => {
    for (const id of targets) setLayerLabelColor(id, color)
  })
}

export function LabelColorPopup(props: LabelColorPopupProps) {
  const { layerId, current, anchor, onClose, onPick, ariaLabel = 'Layer label color' } = props
  const popupRef = useRef<HTMLDivElement>(null)
  useFocusReturn(popupRef)
  usePlaceBeside(popupRef, () => anchor, ['below', 'above'], { shift: -PADDING })
  useLayoutEffect(() => {
    // Opened by key, the popup takes the focus; otherwise it stays with the panel.
    if (!document.activeElement?.matches('button:focus-visible')) return
    const popup = popupRef.current!
    const first = popup.querySelector<HTMLElement>('[aria-checked="true"]') ?? popup.querySelector('button')
    first?.focus()
  }, [])
  usePopupClosing(popupRef, onClose)

  function pick(color: string) {
    if (onPick) onPick(color)
    else labelLayers(layerId, color)
    onClose()
  }

  return createPortal(
    <div
      {...keepPointerEvents}
      ref={popupRef}
      role="menu"
      aria-label={ariaLabel}
      className={classNames(styles.popup, props.className)}
      data-label-color-popup=""
      onKeyDown={moveFocus}
    >
      {LABEL_COLORS.map(({ name, color }) => {
        const isCurrent = normalizeLabelColor(current) === color
        return (
          <button
            key={name}
            type="button"
            role="menuitemradio"
            aria-checked={isCurrent}
            aria-label={`Label color ${name}`}
            title={name}
            className={styles.swatch}
            style={{ background: color, color }}
            onClick={() => pick(color)}
          >
            {isCurrent && <Check aria-hidden />}
          </button>
        )
      })}
    </div>,
    document.body,
  )
}

const FOCUS_STEPS = new Map([
  ['ArrowRight', 1],
  ['ArrowLeft', -1],
  ['ArrowDown', COLUMNS],
  ['ArrowUp', -COLUMNS],
])

function moveFocus(event: ReactKeyboardEvent<HTMLElement>) {
  const step = FOCUS_STEPS.get(event.key)
  const swatches = [...event.currentTarget.querySelectorAll('button')]
  const index = swatches.findIndex((swatch) => swatch === document.activeElement)
  if (!step || index === -1) return
  event.preventDefault()
  event.stopPropagation()
  swatches[(index + step + swatches.length) % swatches.length]?.focus()
}
