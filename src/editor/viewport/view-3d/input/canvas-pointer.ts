import { MathUtils } from 'three'
import { capturePointer } from '../../../kit/capture-pointer.ts'
import { startDragSession } from '../../../kit/drag-session.ts'
import { hoveredLayerStore } from '../../../services/viewport-input-state.ts'
import { editorStore } from '../../../state/editor-store.ts'
import type { View3D } from '../view-3d.ts'
import { panView, zoomView } from '../view-operations.ts'
import { hitBoxHandle } from './box-scale.ts'
import { dragForPress } from './canvas-drags.ts'

/** So long after the wheel's last turn, what it did to a locked camera is one undo step. */
const WHEEL_REST_MS = 300
/** Pixels for each unit that a wheel may count in: pixels, lines and pages. */
const WHEEL_UNITS = [1, 33, 400]

/** Presses, drags, the wheel and hovering on the view's canvas. */
export class CanvasPointer {
  readonly #view: View3D
  #stopDrag: (() => void) | null = null
  #hoveredId: string | null = null
  #wheelRest: ReturnType<typeof setTimeout> | undefined

  /** `stage` holds the canvas and what lies over it. Listens until the signal ends it. */
  constructor(view: View3D, stage: HTMLElement, signal: AbortSignal) {
    this.#view = view
    const { canvas } = view
    canvas.addEventListener('pointerdown', this.#press, { signal })
    canvas.addEventListener('pointermove', this.#hover, { signal })
    canvas.addEventListener('pointerleave', () => this.#setHovered(null), { signal })
    // The middle button would start to scroll.
    canvas.addEventListener('mousedown', (event) => event.button === 1 && event.preventDefault(), { signal })
    stage.addEventListener('pointerdown', this.#pressOverOverlay, { signal, capture: true })
    stage.addEventListener('wheel', this.#turnWheel, { signal, passive: false })
  }

  /** Drops the drag where it is. */
  stop(): void {
    this.#endDrag()
    this.#setHovered(null)
    clearTimeout(this.#wheelRest)
  }

  get #isBusy(): boolean {
    const { isWalking, isDragging, transform } = this.#view.state.get()
    return isWalking || isDragging || transform !== null
  }

  /** The view can be turned from anywhere, also with the pointer on the gizmo. */
  readonly #pressOverOverlay = (event: PointerEvent) => {
    const isOnGizmo = event.target instanceof Element && event.target.closest('[data-gizmo-part]') !== null
    if (event.target === this.#view.canvas || !(event.button === 1 || (isOnGizmo && event.altKey))) return
    event.stopPropagation()
    this.#press(event)
  }

  readonly #press = (press: PointerEvent) => {
    const view = this.#view
    if (this.#isBusy) return
    view.gesture.close()
    const drag = dragForPress(view, press)
    if (!drag) return
    press.preventDefault()
    capturePointer(view.canvas, press.pointerId)
    view.state.set({ isDragging: true })
    let hasMoved = false
    const listeners = new AbortController()
    const follow = (event: PointerEvent) => {
      if (event.pointerId !== press.pointerId) return
      const distance = Math.hypot(event.clientX - press.clientX, event.clientY - press.clientY)
      hasMoved ||= distance > 0 && distance >= drag.threshold
      if (hasMoved) drag.move(view.pointOf(event), event.shiftKey)
    }
    window.addEventListener('pointermove', follow, { signal: listeners.signal })
    const stopSession = startDragSession({
      move: () => {},
      drop: () => {
        if (!hasMoved) drag.click?.()
        this.#endDrag()
      },
      cancel: () => {
        if (view.gesture.isOpen()) editorStore.getState().revertBatch()
        drag.cancel?.()
        this.#endDrag()
      },
    })
    this.#stopDrag = () => {
      listeners.abort()
      stopSession()
    }
  }

  #endDrag() {
    this.#stopDrag?.()
    this.#stopDrag = null
    this.#view.gesture.close()
    this.#view.state.set({ isDragging: false, marquee: null })
  }

  readonly #hover = (event: PointerEvent) => {
    const view = this.#view
    const { viewed } = view
    if (this.#isBusy || !viewed) return
    const point = view.pointOf(event)
    const handle = event.altKey ? null : hitBoxHandle(view, point)
    view.canvas.style.cursor = handle?.cursor ?? ''
    this.#setHovered(handle?.layer.id ?? view.scene.pick(viewed.comp, viewed.cam, point))
  }

  #setHovered(id: string | null) {
    if (id !== null) hoveredLayerStore.set(id)
    else if (this.#hoveredId !== null) hoveredLayerStore.clear(this.#hoveredId)
    this.#hoveredId = id
  }

  readonly #turnWheel = (event: WheelEvent) => {
    event.preventDefault()
    const view = this.#view
    // A transform is measured in the view that it began in.
    if (view.state.get().transform) return
    const unit = WHEEL_UNITS[event.deltaMode] ?? 1
    const [dx, dy] = [event.deltaX * unit, event.deltaY * unit]
    if (event.ctrlKey) zoomView(view, Math.exp(0.01 * dy))
    else if (event.shiftKey) panView(view, 0, -0.6 * (dy || dx))
    else zoomView(view, 1.2 ** (MathUtils.clamp(dy, -300, 300) / 100))
    clearTimeout(this.#wheelRest)
    this.#wheelRest = setTimeout(() => this.#isBusy || view.gesture.close(), WHEEL_REST_MS)
  }
}
