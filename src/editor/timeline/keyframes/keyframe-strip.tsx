/*
 * Shows the keyframes of one property along the time axis and turns pointer and keyboard input on
 * them into selection, drags, easing changes and menus. The strip finds the keyframe under the
 * pointer by calculation from the keyframe times, since the glyphs are only pixels of a canvas. It
 * hands the keyframes in view to that canvas and to a single real button, which gives the hovered
 * or focused keyframe an element with a label. Presses, double clicks and context menus share the
 * same hit test, and a locked layer stops them before anything is changed.
 */
import { useLayoutEffect, useRef, useState, type KeyboardEvent, type MouseEvent, type PointerEvent } from 'react'
import type { Keyframe } from '../../../document/records/property-types.ts'
import { classNames } from '../../kit/class-names.ts'
import { openContextMenu } from '../../kit/context-menu/context-menu-store.ts'
import { useOnScreen } from '../../kit/on-screen.ts'
import { pixelToTime, timeToPixel } from '../../kit/time-mapping.ts'
import { useStore } from '../../kit/use-store.ts'
import { editorStore } from '../../state/editor-store.ts'
import { EASING_PRESET_LABELS } from '../../state/properties/easing-presets.ts'
import { setSelectionScope } from '../../state/selection-scope.ts'
import { isTextEntryElement } from '../../state/text-entry.ts'
import { keyframeMarkers, STRIP_AREA, timelineTracks } from '../element-markers.ts'
import { useTimeDrag, type TimeArea } from '../time-drag.ts'
import { firstKeyframeFrom, keyframesInSpan, useTrackSpan, type TrackSpan } from '../track-span.ts'
import { drawInTime } from './first-pictures.ts'
import { GlyphLookStore } from './glyph-look.ts'
import { KeyframeGlyph } from './keyframe-glyph.tsx'
import { KeyframeContextMenu, pasteKeyframesItem } from './keyframe-menu.tsx'
import { drawKeyframes, GLYPH_SIZE, presetOf } from './keyframe-painter.ts'
import { pressKeyframe } from './keyframe-press.ts'
import styles from './keyframes.module.css'
import { PROPERTY_ROW_HEIGHT } from '../layers/layer-row-height.ts'

interface KeyframeStripProps extends TimeArea {
  layerId: string
  path: string
  keyframes: readonly Keyframe[]
  selectedIds: ReadonlySet<string>
  isHoldOnly: boolean
  isLocked: boolean
}

/** The nearest of the keyframes whose glyph covers the point. */
function keyframeAtPoint(
  keyframes: readonly Keyframe[],
  x: number,
  { pxPerSec, trackPad }: TimeArea,
): Keyframe | undefined {
  // Half a glyph is 7.2 px, so at 100 px per second keyframes up to 0.072 s to either side of the
  // point are candidates. The scan relies on keyframes being sorted by time: it starts at the
  // first candidate and stops at the first one beyond reach.
  const reach = GLYPH_SIZE / 2
  const time = pixelToTime(x, pxPerSec, trackPad)
  let nearest: Keyframe | undefined
  for (let index = firstKeyframeFrom(keyframes, time - reach / pxPerSec); keyframes[index]; index++) {
    const key = keyframes[index]!
    if (key.time > time + reach / pxPerSec) break
    // With `<=` the later of two equally near keyframes wins, also when both have the same time.
    if (!nearest || Math.abs(key.time - time) <= Math.abs(nearest.time - time)) nearest = key
  }
  return nearest
}

/** A number or a text that is being typed would go on taking the keys, such as Delete: the press doesn't move the focus. */
function leaveTextEntry() {
  // Does nothing unless a text entry has the focus. Otherwise it blurs the element, ends text
  // editing in the store and then focuses the tracks, without scrolling them, so that the next
  // keys go to the timeline.
  const { activeElement } = document
  if (!(activeElement instanceof HTMLElement && isTextEntryElement(activeElement))) return
  activeElement.blur()
  editorStore.getState().exitTextEdit()
  timelineTracks()?.focus({ preventScroll: true })
}

/** The part of a row that lies in time. All keyframes in view are one picture; the one in use is a button above it. */
export function KeyframeStrip(props: KeyframeStripProps) {
  const { layerId, path, keyframes, isHoldOnly, isLocked } = props
  const [hoveredId, setHoveredId] = useState<string | null>(null)
  const drag = useTimeDrag(props)
  const span = useTrackSpan()
  const refOf = ({ id }: Keyframe) => ({ layerId, path, kfId: id })

  // Measures from the strip, the element that the handler is attached to, and not from the child
  // under the pointer. Vertically a point counts up to 8.2 px from the middle of the row, which is
  // half a glyph and one more pixel.
  function hit({ clientX, clientY, currentTarget }: MouseEvent): Keyframe | undefined {
    const { left, top, height } = currentTarget.getBoundingClientRect()
    const isBeside = Math.abs(clientY - top - height / 2) > GLYPH_SIZE / 2 + 1
    return isBeside ? undefined : keyframeAtPoint(keyframes, clientX - left, props)
  }

  // A press that hits no keyframe is left to bubble to the elements around the strip. One that
  // hits is kept from them even when the layer is locked, but then only ends text entry and
  // selects nothing.
  function press(event: PointerEvent) {
    const key = event.button === 0 ? hit(event) : undefined
    if (!key) return
    event.preventDefault()
    event.stopPropagation()
    leaveTextEntry()
    if (isLocked) return
    setSelectionScope('keyframes')
    pressKeyframe(event, refOf(key), drag)
  }

  function toggleEasing(event: MouseEvent) {
    const key = hit(event)
    if (!key || isLocked || isHoldOnly) return
    const { setKeyframeEasing } = editorStore.getState()
    // Only bezier turns into linear; a keyframe with another easing, such as hold, becomes bezier.
    setKeyframeEasing(layerId, path, [key.id], key.easing === 'bezier' ? 'linear' : 'bezier')
  }

  function openMenu(event: MouseEvent) {
    const key = hit(event)
    // Beside the keyframes the menu offers pasting alone, on a locked layer too.
    if (!key) return openContextMenu(event, [pasteKeyframesItem()])
    event.preventDefault()
    event.stopPropagation()
    if (isLocked) return
    setSelectionScope('keyframes')
    KeyframeContextMenu(event, refOf(key), key)
  }

  // Only drawing and the button are limited to the view; the hit test goes through the full list.
  const inView = keyframesInSpan(keyframes, span, props.pxPerSec, props.trackPad)
  return (
    <div
      {...STRIP_AREA}
      {...drag.handlers}
      role="cell"
      className={classNames(styles.strip, hoveredId !== null && (isLocked ? styles.onLocked : styles.onKey))}
      onPointerDown={press}
      onPointerMove={(event) => {
        // While a button is held the hovered id stays as it was, so the highlight doesn't jump to
        // other keyframes that a drag passes.
        if (event.buttons === 0) setHoveredId(hit(event)?.id ?? null)
        // This handler replaces the one spread from `drag.handlers` above, so it has to pass the
        // event on, or drags would miss their moves.
        drag.handlers.onPointerMove(event)
      }}
      onPointerLeave={() => setHoveredId(null)}
      onDoubleClick={toggleEasing}
      onContextMenu={openMenu}
    >
      <KeyframePictureCanvas {...props} keyframes={inView} span={span} />
      {inView.length > 0 && <ActiveKeyframe {...props} keyframes={inView} hoveredId={hoveredId} />}
    </div>
  )
}

/** Without a timeline that tells what it shows, this much from the start. */
const SPAN_WITHOUT_VIEW: TrackSpan = { start: 0, end: 4096 }

function KeyframePictureCanvas({ span, ...props }: KeyframeStripProps & { span: TrackSpan }) {
  const { keyframes, selectedIds, isHoldOnly, pxPerSec, trackPad } = props
  const canvasRef = useRef<HTMLCanvasElement>(null)
  const look = useStore(GlyphLookStore)
  // Rows out of view keep their elements; their pictures would fill the memory.
  const isShown = useOnScreen() && keyframes.length > 0
  // A span without a finite width can't give the canvas a size.
  const { start, end } = Number.isFinite(span.end - span.start) ? span : SPAN_WITHOUT_VIEW
  // Depends on the two numbers and not on the span object, so a new span with the same ends
  // doesn't draw again. As a layout effect it runs once the canvas is in the document and before
  // the browser paints.
  useLayoutEffect(() => {
    const canvas = canvasRef.current
    if (!isShown || !canvas) return
    const picture = { keyframes, selectedIds, isHoldOnly, span: { start, end }, pxPerSec, trackPad, look }
    drawInTime(canvas, () => drawKeyframes(canvas, picture, PROPERTY_ROW_HEIGHT))
  }, [isShown, keyframes, selectedIds, isHoldOnly, start, end, pxPerSec, trackPad, look])
  if (!isShown) return null
  return <canvas ref={canvasRef} className={styles.picture} style={{ left: start, width: end - start }} aria-hidden />
}

/** Stands for the keyframe under the pointer, or for the one that the keyboard has reached. */
function ActiveKeyframe({ hoveredId, ...props }: KeyframeStripProps & { hoveredId: string | null }) {
  const { layerId, path, keyframes, selectedIds, isHoldOnly, isLocked, pxPerSec, trackPad } = props
  const [focusedId, setFocusedId] = useState<string | null>(null)
  const find = (id: string | null) => (id === null ? undefined : keyframes.find((key) => key.id === id))
  // The hovered keyframe comes first, then the focused one, then the first in view, which also
  // covers a focused one that was removed or scrolled away. The list must not be empty; the strip
  // renders this component only when something is in view.
  const key = find(hoveredId) ?? find(focusedId) ?? keyframes[0]!
  const isSelected = selectedIds.has(key.id)
  const preset = presetOf(key, isHoldOnly)
  const name = `Keyframe at ${key.time.toFixed(2)}s, ${EASING_PRESET_LABELS[preset]}`
  const easingHint = isHoldOnly ? 'Hold interpolation only.' : 'double-click to toggle easing.'
  const hints = `${isSelected ? ', selected' : ''}. Click to select, drag to move${isHoldOnly ? '. ' : ', '}${easingHint}`

  // Other keys give no direction, and at either end the index leads to undefined: ArrowLeft at
  // index 0 looks at -1. In both cases the event keeps its default action. Steps stay within the
  // keyframes in view.
  function step(event: KeyboardEvent) {
    const direction = { ArrowLeft: -1, ArrowRight: 1 }[event.key]
    const next = direction && keyframes[keyframes.indexOf(key) + direction]
    if (!next) return
    event.preventDefault()
    setFocusedId(next.id)
  }

  return (
    <button
      {...keyframeMarkers({ layerId, path, kfId: key.id }, key.time)}
      type="button"
      className={classNames(styles.keyframe, hoveredId === key.id && !isLocked && styles.hovered)}
      style={{ left: timeToPixel(key.time, pxPerSec, trackPad) }}
      data-select-scope="keyframes"
      aria-pressed={isSelected}
      aria-label={isLocked ? `${name}. Layer is locked.` : name + hints}
      disabled={isLocked}
      onKeyDown={step}
      onClick={({ shiftKey }) => editorStore.getState().selectKeyframes([{ layerId, path, kfId: key.id }], shiftKey)}
    >
      <KeyframeGlyph preset={preset} />
    </button>
  )
}
