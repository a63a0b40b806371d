import { MathUtils } from 'three'
import { type Drag, DragRunner } from '../../../kit/drag-runner.ts'
import { SpacePanState } from '../../../kit/space-pan-state.ts'
import { hoveredLayerStore } from '../../../services/viewport-input-state.ts'
import { editorStore } from '../../../state/editor-store.ts'
import type { View3D } from '../view-3d.ts'
import { panView, zoomView } from '../view-operations.ts'
import { resizeCursor } from '../../transform-box/box-cursors.ts'
import { hitBoxHandle } from './box-scale.ts'
import { dragForPress } from './canvas-drags.ts'

/** So long after the wheel's last turn, what it did to a locked camera is one undo step. */
const WHEEL_REST_MS = 300
/** Pixels for each unit that a wheel may count in: pixels, lines and pages. */
const WHEEL_UNITS = [1, 33, 400]

/** Presses, drags, the wheel and hovering on the view's canvas. */
export class CanvasPointer {
  readonly #view: View3D
  readonly #stage: HTMLElement
  readonly #runner = new DragRunner()
  #hoveredId: string | null = null
  #wheelRest: ReturnType<typeof setTimeout> | undefined

  /** `stage` holds the canvas and what lies over it. Listens until the signal ends it. */
  constructor(view: View3D, stage: HTMLElement, signal: AbortSignal) {
    this.#view = view
    this.#stage = stage
    const { canvas } = view
    canvas.addEventListener('pointerdown', this.#press, { signal })
    stage.addEventListener('pointermove', this.#followPointer, { signal })
    canvas.addEventListener('pointerup', this.#runner.release, { signal })
    canvas.addEventListener('lostpointercapture', this.#runner.cancel, { signal })
    canvas.addEventListener('pointerleave', this.#leave, { signal })
    stage.addEventListener('pointerdown', this.#pressOverOverlay, { signal, capture: true })
    stage.addEventListener('wheel', this.#turnWheel, { signal, passive: false })
  }

  /** Drops the drag where it is. */
  stop(): void {
    this.#runner.cancel()
    this.#view.gesture.close()
    this.#setHovered(null)
    clearTimeout(this.#wheelRest)
  }

  get #isBusy(): boolean {
    const { isWalking, isDragging, transform } = this.#view.state.get()
    return isWalking || isDragging || transform !== null
  }

  /**
   * Hears each press first. It ends typing elsewhere, which the browser doesn't do for presses that are used here. The
   * view can be turned from anywhere, also with the pointer on the gizmo.
   */
  readonly #pressOverOverlay = (event: PointerEvent) => {
    const { target, button, altKey } = event
    if (button === 0 && editorStore.getState().textEditLayerId === null) this.#stage.focus({ preventScroll: true })
    const isOnGizmo = target instanceof Element && target.closest('[data-gizmo-part]') !== null
    const isNavigation = button === 1 || SpacePanState.held || (isOnGizmo && altKey)
    if (target === this.#view.canvas || !(isNavigation || this.#isMeant(event))) return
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
    view.state.set({ isDragging: true })
    const running: Drag = {
      buttonBit: press.buttons,
      hasBegun: (dx, dy) => Math.hypot(dx, dy) >= drag.threshold,
      apply(pointer) {
        drag.move(view.pointOf(pointer), pointer.shiftKey)
        // This is a frame's callback already; in the next one the scene would lag behind its overlays.
        view.draw(performance.now())
      },
      end(outcome, hasMoved) {
        if (outcome === 'taken back') drag.cancel?.()
        else if (outcome === 'released' && !hasMoved) drag.click?.()
        view.gesture.close()
        view.state.set({ isDragging: false, marquee: null })
      },
    }
    this.#runner.begin(running, press, view.canvas)
  }

  /** The gizmo lets through what is meant for the handles under it. */
  #isMeant({ target }: PointerEvent): boolean {
    return target === this.#view.canvas || (target instanceof Element && target.matches('[data-under-gizmo]'))
  }

  readonly #followPointer = (event: PointerEvent) => {
    if (!this.#runner.move(event) && this.#isMeant(event)) this.#hover(event)
  }

  readonly #leave = () => {
    this.#stage.style.cursor = ''
    this.#setHovered(null)
  }

  #hover(event: PointerEvent) {
    const view = this.#view
    const { viewed } = view
    if (this.#isBusy || !viewed) return
    const point = view.pointOf(event)
    const handle = event.altKey ? null : hitBoxHandle(view, point)
    this.#stage.style.cursor = handle ? resizeCursor(handle.angle) : ''
    this.#setHovered(handle?.box.layer.id ?? view.scene.pick(viewed, point))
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
