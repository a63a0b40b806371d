/*
 * Tells what lies under a pointer that rests over the curves, as marks on the view: either a
 * readout of the value or a preview of a click with the command key. Pointer moves come in through
 * follow, which keeps the place and starts a delay, while the preview appears at once. The
 * listeners set up by watch take the marks away as soon as something else happens, such as a
 * press, a key, scrolling, or a change of the view or the current time. Whoever sets one of the
 * two marks clears the other, so they don't show together.
 */
import { interpolateKeyframes } from '../../../../document/evaluation/keyframe-interpolation.ts'
import { SpacePanState } from '../../../kit/space-pan-state.ts'
import { editorStore } from '../../../state/editor-store.ts'
import { formatGraphNumber } from '../graph-numbers.ts'
import type { GraphReadout } from '../view/graph-marks.ts'
import type { GraphView } from '../view/graph-view.ts'
import { type GraphHit, hitTestGraph } from '../view/hit-test.ts'
import { originalChannel } from '../view/normalized-series.ts'
import { curveEditAt } from './curve-edits.ts'
import { isCommandPress } from '../../../kit/platform.ts'

const DELAY_MS = 1000
/** How near a curve the pointer has to rest; once shown, the readout goes along farther away. */
const HOVER_RADIUS = 14
const FOLLOW_RADIUS = 48
/**
 * Window events that end a readout or preview. Pointer moves are not among them, as follow deals
 * with those.
 */
const ENDS =
  'pointerdown pointerup pointercancel click dblclick contextmenu wheel scroll keydown keyup focusin focusout'
const MORE_ENDS = 'dragstart touchstart gesturestart'

type Pointer = Pick<PointerEvent, 'buttons' | 'altKey' | 'shiftKey' | 'ctrlKey' | 'metaKey'>

function readoutOf(view: GraphView, { series, channel, key, t, point }: GraphHit): GraphReadout {
  const { fps } = view.store.get().inputs
  // A hit on a keyframe gives its stored value. Between keyframes the series' own evaluation comes
  // first, and interpolation fills in where that gives nothing.
  const value = key?.value ?? series.evaluate?.(t) ?? interpolateKeyframes(series.prop, t)
  const label = series.channels.length > 1 ? `${series.label} ${channel.label}` : series.label
  const line = {
    label,
    color: series.colors[channel.key] ?? channel.color,
    value: formatGraphNumber(originalChannel(channel).get(value)),
  }
  // The frame is the nearest whole one: 0.51 s at 30 fps is 15.3 and reads as frame 15.
  return { x: point.x, y: point.y, time: t, frame: Math.round(t * fps), lines: [line] }
}

/** Names the value under the resting pointer, and shows what a click with Ctrl would do. */
export class GraphHover {
  readonly #view: GraphView
  /** Whether something else than looking goes on. */
  readonly #isBusy: () => boolean
  #timer: ReturnType<typeof setTimeout> | undefined
  /** Over the plot; in its pixels. */
  #place: { x: number; y: number } | null = null

  constructor(view: GraphView, isBusy: () => boolean) {
    this.#view = view
    this.#isBusy = isBusy
  }

  /** Answers how to stop. */
  watch(): () => void {
    const listeners = new AbortController()
    const options = { signal: listeners.signal, capture: true }
    for (const name of `${ENDS} ${MORE_ENDS}`.split(' ')) window.addEventListener(name, this.hide, options)
    // Added after the hiding listeners on purpose: listeners on one target run in the order they
    // were added, so pressing Ctrl first hides the readout and then shows the preview. The other
    // way round, the preview would vanish at once.
    window.addEventListener('keydown', this.#followKey, options)
    window.addEventListener('keyup', this.#followKey, options)
    window.addEventListener('blur', this.leave, { signal: listeners.signal })
    const stopView = this.#view.store.subscribe(this.hide)
    const stopTime = editorStore.subscribe(({ currentTime }, previous) => {
      if (currentTime !== previous.currentTime) this.hide()
    })
    return () => {
      listeners.abort()
      stopView()
      stopTime()
      this.leave()
    }
  }

  follow(event: Pointer, x: number, y: number): void {
    // Kept even when nothing is shown, since a later key press has no place of its own and uses
    // this one.
    this.#place = { x, y }
    if (event.buttons !== 0 || !this.#isFree(event)) return this.hide()
    if (isCommandPress(event)) return this.#preview()
    // A readout already shown is updated without delay and within the wider radius. Once that
    // misses, the readout goes, and the next move has to wait the full delay again.
    if (this.#view.marks.get().readout) return this.#read(FOLLOW_RADIUS)
    this.hide()
    this.#timer = setTimeout(() => this.#read(HOVER_RADIUS), DELAY_MS)
  }

  readonly leave = () => {
    this.#place = null
    this.hide()
  }

  readonly hide = () => {
    clearTimeout(this.#timer)
    const { readout, preview } = this.#view.marks.get()
    if (readout || preview) this.#view.marks.set({ readout: null, preview: null })
  }

  #isFree({ altKey, shiftKey, metaKey, ctrlKey }: Pointer): boolean {
    const isPanReady = SpacePanState.held || editorStore.getState().activeTool === 'hand'
    // The Meta key blocks hovering only where it does not count as the command key.
    const hasModifier = altKey || shiftKey || (metaKey && !isCommandPress({ metaKey, ctrlKey }))
    return !this.#isBusy() && !isPanReady && !hasModifier
  }

  readonly #followKey = (event: KeyboardEvent) => {
    if (!this.#place || (event.key !== 'Control' && event.key !== 'Meta')) return
    const { altKey, shiftKey, ctrlKey, metaKey } = event
    // Keyboard events don't tell of mouse buttons, so none is assumed to be down.
    const keys = { altKey, shiftKey, ctrlKey, metaKey, buttons: 0 }
    if (isCommandPress(keys) && this.#isFree(keys)) this.#preview()
  }

  #preview() {
    // A readout still waiting for its delay would otherwise replace the preview.
    clearTimeout(this.#timer)
    const edit = this.#place && curveEditAt(this.#view, this.#place.x, this.#place.y)
    const preview = edit && { x: edit.x, y: edit.y, removes: edit.removes }
    this.#view.marks.set({ preview, readout: null })
  }

  #read(radius: number) {
    // Looks at the latest place when the delay is over. With no place or no hit, both marks are
    // cleared.
    const hit = this.#place && hitTestGraph(this.#view.content(), this.#place.x, this.#place.y, radius, true)
    this.#view.marks.set({ readout: hit ? readoutOf(this.#view, hit) : null, preview: null })
  }
}
