import { Check, Grid3x3 } from 'lucide-react'
import { useRef, useState, type CSSProperties } from 'react'
import { createPortal } from 'react-dom'
import { moveMenuFocus } from '../../kit/context-menu/context-menu.tsx'
import { useFocusAfterKey, useFocusReturn } from '../../kit/focus-return.ts'
import { usePopupClosing } from '../../kit/popup-closing.ts'
import { keepPointerEvents } from '../../kit/popup-owner.ts'
import { useEditor } from '../../kit/use-editor.ts'
import type { CompOverlay } from '../../state/editor-store-types.ts'
import { editorStore } from '../../state/editor-store.ts'
import footerStyles from '../viewport-footer.module.css'
import { COMP_OVERLAY_OPTIONS } from './overlay-lines.ts'
import styles from './overlays.module.css'

const WIDTH = 190
const HEIGHT = COMP_OVERLAY_OPTIONS.length * 24 + 4
const GAP = 2
/** To the edges of the window. */
const MARGIN = 8

/** Below its button, or above it where there is more room. */
function placeList({ left, top, bottom }: DOMRect): CSSProperties {
  const fitsBelow = bottom + HEIGHT <= innerHeight - MARGIN
  return {
    left: Math.max(MARGIN, Math.min(left, innerWidth - WIDTH - MARGIN)),
    top: fitsBelow ? bottom + GAP : Math.max(MARGIN, top - HEIGHT - GAP),
  }
}

/** The spiral, chosen again, turns to its next orientation. */
function choose(overlay: CompOverlay) {
  const { compOverlay, setCompOverlay, cycleCompOverlayVariant } = editorStore.getState()
  if (overlay === 'golden-spiral' && compOverlay === overlay) cycleCompOverlayVariant()
  else setCompOverlay(overlay)
}

export function CompositionOverlayMenu() {
  const buttonRef = useRef<HTMLButtonElement>(null)
  const [place, setPlace] = useState<CSSProperties | null>(null)
  const isShown = useEditor(({ compOverlay }) => compOverlay !== 'none')
  return (
    <>
      <button
        ref={buttonRef}
        type="button"
        className={footerStyles.button}
        aria-label="Composition overlays"
        title="Composition overlays (grid, safe areas, …)"
        aria-haspopup="listbox"
        aria-expanded={place !== null}
        aria-pressed={isShown}
        onClick={({ currentTarget }) => setPlace(place ? null : placeList(currentTarget.getBoundingClientRect()))}
      >
        <Grid3x3 />
      </button>
      {place && <OverlayList place={place} buttonRef={buttonRef} onClose={() => setPlace(null)} />}
    </>
  )
}

interface OverlayListProps {
  place: CSSProperties
  buttonRef: React.RefObject<HTMLButtonElement | null>
  onClose: () => void
}

/** Stays open, so that several overlays can be tried. */
function OverlayList({ place, buttonRef, onClose }: OverlayListProps) {
  const listRef = useRef<HTMLDivElement>(null)
  const chosen = useEditor(({ compOverlay }) => compOverlay)
  usePopupClosing(listRef, onClose, buttonRef)
  useFocusReturn(listRef)
  useFocusAfterKey(listRef, '[aria-selected="true"]')
  return createPortal(
    <div
      {...keepPointerEvents}
      ref={listRef}
      role="listbox"
      aria-label="Composition overlays"
      className={styles.list}
      style={place}
      data-takes-escape=""
      onMouseDown={(event) => event.preventDefault()}
      onKeyDown={moveMenuFocus}
    >
      {COMP_OVERLAY_OPTIONS.map(({ value, label }) => (
        <button
          key={value}
          type="button"
          role="option"
          aria-selected={value === chosen}
          className={styles.option}
          onClick={() => choose(value)}
        >
          <Check />
          {label}
        </button>
      ))}
    </div>,
    document.body,
  )
}
