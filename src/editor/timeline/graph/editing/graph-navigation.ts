/*
 * Moves and zooms the visible part of the graph. Wheel events are turned into scroll distances and
 * zoom factors and gathered in a batcher before they are applied. A pan remembers the view at its
 * press, and the latest pointer place is measured against that. Time scrolls through the
 * timeline's own tracks, and values move through the view's range, which is left alone while it
 * fits itself. Neither starts while something in the graph is being edited.
 */
import { SpacePanState } from '../../../kit/space-pan-state.ts'
import { swallowNextClick } from '../../../kit/drag-session.ts'
import { editorStore } from '../../../state/editor-store.ts'
import { timelineTracks } from '../../element-markers.ts'
import { FrameBatcher } from '../../../kit/frame-batcher.ts'
import { capturePointer } from '../../../kit/capture-pointer.ts'
import { type GraphRange, PLOT_MARGIN } from '../view/graph-scale.ts'
import type { GraphView } from '../view/graph-view.ts'

const PAN_THRESHOLD = 3
const ZOOM_PER_PIXEL = 0.0014
const LINE_HEIGHT = 16
const DRAG_PX_PER_DOUBLING = 150

interface WheelSteps {
  scroll: number
  timeZoom: number
  valueZoom: number
  clientX: number
  clientY: number
}

/**
 * What the view was at the press. Moves are measured from here and not from the move before, so
 * skipped moves lose nothing.
 */
interface Pan {
  pointerId: number
  x: number
  y: number
  scrollLeft: number
  range: GraphRange
  pxPerValue: number
  hasMoved: boolean
}

type Pointer = Pick<PointerEvent, 'clientX' | 'clientY'>

/** Moves the view: by wheel, with the middle button, and with the play key or the hand tool. */
export class GraphNavigation {
  readonly #view: GraphView
  readonly #show: (isPanning: boolean) => void
  #pan: Pan | null = null
  readonly #wheel = new FrameBatcher<WheelSteps>({
    // Distances add up and factors multiply, hence the neutral 0 and 1: two steps of 1.1 make
    // 1.21. The pointer's place is that of the latest event.
    merge: (pending, steps) => ({
      ...steps,
      scroll: steps.scroll + (pending?.scroll ?? 0),
      timeZoom: steps.timeZoom * (pending?.timeZoom ?? 1),
      valueZoom: steps.valueZoom * (pending?.valueZoom ?? 1),
    }),
    apply: (steps) => this.#applyWheel(steps),
  })
  readonly #moves = new FrameBatcher<Pointer>({ merge: (_, move) => move, apply: (move) => this.#applyPan(move) })

  constructor(view: GraphView, show: (isPanning: boolean) => void) {
    this.#view = view
    this.#show = show
  }

  get isPanning(): boolean {
    return this.#pan !== null
  }

  readonly wheel = (event: WheelEvent) => {
    event.preventDefault()
    const { height, autoFit, isEditing } = this.#view.store.get()
    // The default is prevented before this, so the page doesn't scroll either while the wheel is
    // ignored.
    if (isEditing || this.#pan) return
    // Wheel deltas come in pixels, lines or pages by deltaMode; a page counts as the height of the
    // graph.
    const unit = [1, LINE_HEIGHT, height][event.deltaMode] ?? 1
    const [deltaX, deltaY] = [event.deltaX * unit, event.deltaY * unit]
    const { clientX, clientY, shiftKey, altKey, ctrlKey, metaKey } = event
    // Shift or a purely sideways wheel scrolls through time, and everything else zooms. Ctrl and
    // Meta always zoom.
    const scrolls = !ctrlKey && !metaKey && (shiftKey || (deltaX !== 0 && deltaY === 0))
    // Wheeling down gives a factor below 1: 100 pixels make exp(-0.14), about 0.87. The limit of
    // 1000 pixels keeps one event between about 0.25 and 4.
    const zoom = scrolls ? 1 : Math.exp(-ZOOM_PER_PIXEL * Math.min(1000, Math.max(-1000, deltaY)))
    this.#wheel.push({
      scroll: scrolls ? deltaX || deltaY : 0,
      timeZoom: altKey ? 1 : zoom,
      valueZoom: autoFit ? 1 : zoom,
      clientX,
      clientY,
    })
  }

  /** Answers whether the press only moves the view. */
  press(event: PointerEvent, root: HTMLElement): boolean {
    const isMiddle = event.button === 1
    const isPan =
      isMiddle || (event.button === 0 && (SpacePanState.held || editorStore.getState().activeTool === 'hand'))
    // A press meant for panning is still claimed when no pan can start, so the caller doesn't take
    // it for something else.
    if (!isPan || this.#view.store.get().isEditing || this.#pan) return isPan
    if (isMiddle && (event.ctrlKey || event.metaKey)) {
      if (this.#view.store.get().inputs.onTimeZoomDragStart(event, root, this.#valueZoomer())) swallowClickOf(event)
      return true
    }
    capturePointer(root, event.pointerId)
    this.#pan = {
      pointerId: event.pointerId,
      x: event.clientX,
      y: event.clientY,
      scrollLeft: timelineTracks()?.scrollLeft ?? 0,
      range: this.#view.store.get().range,
      pxPerValue: this.#view.content().scale.pxPerValue,
      hasMoved: false,
    }
    this.#show(true)
    return true
  }

  readonly move = (event: PointerEvent) => {
    const pan = this.#pan
    if (pan?.pointerId !== event.pointerId) return
    if (!pan.hasMoved && Math.hypot(event.clientX - pan.x, event.clientY - pan.y) > PAN_THRESHOLD) {
      // Stays true for the rest of the pan, so markPanned is called once even if the pointer comes
      // back to its start.
      pan.hasMoved = true
      SpacePanState.markPanned()
    }
    this.#moves.push({ clientX: event.clientX, clientY: event.clientY })
  }

  readonly release = (event: PointerEvent) => {
    if (this.#pan?.pointerId !== event.pointerId) return
    // The last move has to be applied before cancel, which drops what is pending and forgets the
    // pan.
    if (this.#moves.pending) this.#moves.flush()
    if (event.button === 0) swallowNextClick()
    this.cancel()
  }

  readonly cancel = () => {
    this.#moves.cancel()
    if (this.#pan) this.#show(false)
    this.#pan = null
  }

  dispose(): void {
    this.#wheel.cancel()
    this.cancel()
  }

  #applyWheel({ scroll, timeZoom, valueZoom, clientX, clientY }: WheelSteps) {
    const tracks = timelineTracks()
    if (scroll !== 0 && tracks) tracks.scrollLeft += scroll
    if (valueZoom !== 1) this.#zoomValues(valueZoom, clientY)
    if (timeZoom !== 1) this.#view.store.get().inputs.onTimeZoom(timeZoom, clientX)
  }

  /** Keeps the value under the pointer where it is. */
  #zoomValues(factor: number, clientY: number) {
    const { range, height } = this.#view.store.get()
    const top = this.#view.plotTop()
    // Share of the plot above the pointer, 0 at the top margin and 1 at the bottom one. The
    // divisor is at least 1, so a very low graph doesn't divide by zero.
    const place = (clientY - top - PLOT_MARGIN) / Math.max(1, height - 2 * PLOT_MARGIN)
    const span = range.max - range.min
    const next = Math.min(1e12, Math.max(1e-6, span / factor))
    // With a range of 0 to 10, place 0.25 and factor 2, the span becomes 5 and max 10 - 2.5 + 1.25
    // = 8.75. The value under the pointer is 7.5 before and after.
    const max = range.max - place * span + place * next
    this.#view.setRange({ min: max - next, max })
  }

  /** For the drag that zooms: up and down it changes the values about the middle of the view. */
  #valueZoomer(): ((dy: number) => void) | undefined {
    const { range, autoFit } = this.#view.store.get()
    // A range that fits itself would not keep a zoom, so the drag then changes time alone.
    if (autoFit) return undefined
    const middle = (range.min + range.max) / 2
    return (dy) => {
      // Counted from the range at the press: with 0 to 10, a dy of 150 doubles the span and gives
      // -5 to 15.
      const span = Math.min(1e12, Math.max(1e-6, (range.max - range.min) * 2 ** (dy / DRAG_PX_PER_DOUBLING)))
      this.#view.setRange({ min: middle - span / 2, max: middle + span / 2 })
    }
  }

  #applyPan({ clientX, clientY }: Pointer) {
    const [pan, tracks] = [this.#pan, timelineTracks()]
    if (!pan) return
    if (tracks) tracks.scrollLeft = Math.max(0, pan.scrollLeft - (clientX - pan.x))
    if (this.#view.store.get().autoFit) return
    // Dragging down shows higher values, as the curves go along with the pointer: 50 pixels at 100
    // pixels per unit raise both ends by 0.5. The span stays, so the scale from the press holds
    // for the whole pan.
    const shift = (clientY - pan.y) / pan.pxPerValue
    this.#view.setRange({ min: pan.range.min + shift, max: pan.range.max + shift })
  }
}

/** The middle button's own click would open links or paste. */
function swallowClickOf({ pointerId }: PointerEvent) {
  // Waits for the release of the same pointer, as the click to swallow comes only after it, and
  // then removes itself.
  const end = (event: PointerEvent) => {
    if (event.pointerId !== pointerId) return
    window.removeEventListener('pointerup', end, true)
    swallowNextClick()
  }
  window.addEventListener('pointerup', end, true)
}
