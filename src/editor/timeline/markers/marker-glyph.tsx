import { memo, type KeyboardEvent, type MouseEvent, type PointerEvent, type ReactNode } from 'react'
import type { Marker } from '../../../document/records/layer-types.ts'
import { matchesShortcut } from '../../commands/shortcuts.ts'
import { classNames } from '../../kit/class-names.ts'
import { openContextMenu, type ContextMenuItem } from '../../kit/context-menu/context-menu-store.ts'
import { modifierKeyPrefix, isCommandPress } from '../../kit/platform.ts'
import { timeToPixel } from '../../kit/time-mapping.ts'
import { useStore } from '../../kit/use-store.ts'
import { markerOwnerId } from '../../state/document-lookups.ts'
import type { MarkerTarget } from '../../state/editor-store-types.ts'
import { editorStore } from '../../state/editor-store.ts'
import { DEFAULT_MARKER_COLOR, normalizeLabelColor } from '../../state/label-colors.ts'
import { formatTimecode } from '../../state/time-functions.ts'
import { snapStep } from '../snap-times.ts'
import { useTimeDrag, type TimeDragHandle } from '../time-drag.ts'
import { useTimeKeys } from '../time-keys.ts'
import { type MarkerDragInput, resolveMarkerDrag, splitMarker, type MarkerDragMode } from './marker-drag.ts'
import styles from './marker-glyph.module.css'
import { MARKER_WIDTH, markerGlyphPath } from './marker-shape.ts'
import { MarkerLockStore, openMarkerEditorAt } from './marker-stores.ts'

export interface MarkerGlyphProps {
  marker: Marker
  target: MarkerTarget
  pxPerSec: number
  trackPad: number
  /** So that drags scroll the tracks at the edge of the label column. */
  labelWidth?: number
  fps: number
  /** Bounds of the time at which it shows. */
  minTime?: number
  maxTime?: number
  /** Added to its own time; for markers of a nested composition. */
  timeOffset?: number
  /** In the header, or in the strip of a layer. */
  variant: 'comp' | 'layer'
  /** It belongs to the composition that the layer shows. */
  synced?: boolean
  locked?: boolean
}

function isSameGlyph(before: MarkerGlyphProps, next: MarkerGlyphProps): boolean {
  const keys = Object.keys({ ...before, ...next }) as (keyof MarkerGlyphProps)[]
  return keys.every((key) => (key === 'target' ? isSameTarget(before.target, next.target) : before[key] === next[key]))
}

function isSameTarget(a: MarkerTarget, b: MarkerTarget): boolean {
  return a.kind === b.kind && markerOwnerId(a) === markerOwnerId(b)
}

function kindOf({ synced, target }: Pick<MarkerGlyphProps, 'synced' | 'target'>): string {
  if (synced) return 'Precomp composition'
  return target.kind === 'comp' ? 'Composition' : 'Layer'
}

/** A marker in the timeline: a pin, or a range between the halves of one. */
export const MarkerGlyph = memo(function MarkerGlyph(props: MarkerGlyphProps) {
  const { marker, pxPerSec, trackPad, fps, timeOffset = 0, variant } = props
  const isFrozen = useStore(MarkerLockStore, ({ markersLocked }) => markersLocked) || Boolean(props.locked)
  const drag = useTimeDrag({ pxPerSec, trackPad, labelWidth: props.labelWidth ?? 0 })
  const height = variant === 'comp' ? 11 : 9
  const length = marker.duration ? marker.duration * pxPerSec : null
  const label = `${kindOf(props)} marker at ${formatTimecode(marker.time + timeOffset, fps)}`
  const shared = { glyph: props, drag, isFrozen }
  const place = {
    left: timeToPixel(marker.time + timeOffset, pxPerSec, trackPad) - MARKER_WIDTH / 2,
    width: MARKER_WIDTH + (length ?? 0),
    color: normalizeLabelColor(marker.color) ?? DEFAULT_MARKER_COLOR,
  }
  return (
    <div className={classNames(styles.marker, isFrozen && styles.frozen)} style={place} data-variant={variant}>
      {length !== null && <div className={styles.band} />}
      {variant === 'comp' && <div className={styles.stem} style={{ top: height - 2 }} data-range={length !== null} />}
      <MarkerButton
        {...shared}
        mode="move"
        label={label}
        title={`${label}\nDrag to move (Shift snaps), Alt-click to split into a range, drag either end to resize, double-click to edit, ${modifierKeyPrefix()}click to delete`}
        height={length === null ? height + 3 : '100%'}
      >
        <svg width="100%" height={height} overflow="visible" aria-hidden>
          <path d={markerGlyphPath(height, length)} />
        </svg>
      </MarkerButton>
      {length !== null &&
        (['start', 'end'] as const).map((end) => (
          <MarkerButton
            key={end}
            {...shared}
            mode={end}
            label={`${label}, ${end} handle`}
            title={`Drag ${end} to resize; join the ends to collapse`}
            height={height + 3}
          />
        ))}
    </div>
  )
}, isSameGlyph)

interface MarkerButtonProps {
  glyph: MarkerGlyphProps
  drag: TimeDragHandle
  isFrozen: boolean
  /** What a drag of it does. */
  mode: MarkerDragMode
  label: string
  title: string
  height: number | string
  children?: ReactNode
}

/** The pin, or one of the ends of a range. */
function MarkerButton({ glyph, drag, isFrozen, mode, label, title, height, children }: MarkerButtonProps) {
  const { target, marker, fps } = glyph
  const keys = useTimeKeys((frames) => {
    if (!isFrozen) moveMarker(glyph, spanOf(glyph, mode), frames / fps)
  })

  function openEditor(event: MouseEvent) {
    event.stopPropagation()
    openMarkerEditorAt(target, marker.id, event.currentTarget)
  }

  function pressKey(event: KeyboardEvent) {
    keys.handlers.onKeyDown(event)
    if (isFrozen || !matchesShortcut(event.nativeEvent, 'edit.delete')) return
    // It would remove what is selected.
    event.preventDefault()
    editorStore.getState().removeMarker(target, marker.id)
  }

  return (
    <button
      {...drag.handlers}
      {...keys.handlers}
      type="button"
      tabIndex={isFrozen ? -1 : 0}
      aria-label={label}
      title={title}
      className={mode === 'move' ? styles.pin : classNames(styles.handle, styles[mode])}
      style={{ height }}
      onPointerDown={(event) => pressMarker(event, mode, glyph, drag)}
      onKeyDown={pressKey}
      onClick={(event) => {
        event.stopPropagation()
        // By the Enter key.
        if (event.detail === 0) openEditor(event)
      }}
      onDoubleClick={openEditor}
      onContextMenu={(event) => openContextMenu(event, markerMenu(glyph, event.currentTarget))}
    >
      {children}
    </button>
  )
}

type DraggedSpan = Pick<MarkerDragInput, 'start' | 'end' | 'mode'>

/** At the times that it shows. */
function spanOf({ marker, timeOffset = 0 }: MarkerGlyphProps, mode: MarkerDragMode): DraggedSpan {
  const start = marker.time + timeOffset
  return { start, end: start + (marker.duration ?? 0), mode }
}

/** Moves what the span stands for by seconds. `pxPerSec` is the zoom under a pointer. */
function moveMarker(
  props: MarkerGlyphProps,
  span: DraggedSpan,
  delta: number,
  isSnapping = false,
  pxPerSec = Infinity,
) {
  const { marker, target, timeOffset = 0, fps, minTime, maxTime } = props
  const wanted = (span.mode === 'end' ? span.end : span.start) + delta
  const times = span.mode === 'move' && span.end > span.start ? [wanted, wanted + span.end - span.start] : [wanted]
  const next = resolveMarkerDrag({
    ...span,
    time: isSnapping ? wanted + snapOffset(times, pxPerSec, target, marker.id) : wanted,
    fps,
    minTime,
    maxTime,
    joinDistance: 3 / pxPerSec,
  })
  editorStore.getState().updateMarker(target, marker.id, { ...next, time: next.time - timeOffset })
}

function pressMarker(event: PointerEvent, mode: MarkerDragMode, props: MarkerGlyphProps, drag: TimeDragHandle) {
  const { marker, target, timeOffset = 0, fps, pxPerSec, minTime, maxTime } = props
  const { updateMarker, removeMarker } = editorStore.getState()
  if (event.button !== 0) return
  event.stopPropagation()
  if (isCommandPress(event)) return removeMarker(target, marker.id)
  if (event.ctrlKey) return
  const isSplit = event.altKey && !marker.duration
  const present = spanOf(props, mode)
  const span = isSplit ? splitMarker(present.start, { fps, pxPerSec, minTime, maxTime }) : present
  drag.begin(event, {
    threshold: 3,
    apply(delta, how) {
      if (MarkerLockStore.get().markersLocked) return drag.cancel()
      moveMarker(props, span, delta, how.isSnapping, how.pxPerSec)
    },
  })
  if (!isSplit) return
  drag.openUndoStep()
  updateMarker(target, marker.id, { time: span.start - timeOffset, duration: span.end - span.start })
}

function snapOffset(times: readonly number[], pxPerSec: number, target: MarkerTarget, id: string): number {
  const excludeMarker = { ownerId: markerOwnerId(target), id }
  return snapStep(times.slice(0, 1), times.slice(1), pxPerSec, { excludeMarker, includePlayhead: true })
}

function markerMenu(props: MarkerGlyphProps, element: Element): ContextMenuItem[] {
  const { marker, target, timeOffset = 0, synced } = props
  const { setTime, removeMarker, clearMarkers } = editorStore.getState()
  const disabled = MarkerLockStore.get().markersLocked || Boolean(props.locked)
  const all = synced ? 'all precomp composition markers' : 'all composition markers'
  return [
    { type: 'header', label: `${kindOf(props)} marker` },
    { label: 'Edit marker…', disabled, onSelect: () => openMarkerEditorAt(target, marker.id, element) },
    { label: 'Go to marker', onSelect: () => setTime(marker.time + timeOffset) },
    {
      label: 'Delete marker',
      danger: true,
      disabled,
      shortcut: `${modifierKeyPrefix()}Click`,
      onSelect: () => removeMarker(target, marker.id),
    },
    {
      label: `Delete ${target.kind === 'comp' ? all : 'all markers on layer'}`,
      danger: true,
      disabled,
      onSelect: () => clearMarkers(target),
    },
  ]
}
