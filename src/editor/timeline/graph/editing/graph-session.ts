/*
 * Ties the parts of one open graph editor together and decides which of them gets an event. A
 * press on the surface is matched with what lies under it and becomes a drag for the shared
 * runner, or an edit made on the spot. Pointer moves go to the running drag, or to the hover when
 * there is none. Drags, panning and hovering share one view and keep out of each other's way by
 * asking whether another is running.
 */
import { createStore } from '../../../../base/observable-store.ts'
import type { Vec2 } from '../../../../document/records/value-types.ts'
import { shortcutLabel } from '../../../commands/shortcuts.ts'
import { openContextMenu } from '../../../kit/context-menu/context-menu-store.ts'
import { isCommandPress } from '../../../kit/platform.ts'
import { KeyframeContextMenu } from '../../keyframes/keyframe-menu.tsx'
import { refOf, selectedIdsIn } from '../view/graph-points.ts'
import { type GraphInputs, GraphView } from '../view/graph-view.ts'
import { handleAt, pointAt } from '../view/hit-test.ts'
import { BOX_CONTROLS, createBoxDrag } from './box-drag.ts'
import { applyCurveEdit, curveEditAt } from './curve-edits.ts'
import { beginGraphDrag, type GraphDrag } from './graph-drag.ts'
import { GraphHover } from './graph-hover.ts'
import { createMarquee } from './graph-marquee.ts'
import { GraphNavigation } from './graph-navigation.ts'
import { pressPoint } from './point-drag.ts'
import { createHandleDrag } from './tangent-edits.ts'
import { DragRunner } from '../../../kit/drag-runner.ts'

type MenuEvent = Parameters<typeof openContextMenu>[0] & Pick<MouseEvent, 'clientX' | 'clientY'>

/**
 * Turns a place in the window into one in the surface's own pixels, measured anew each time
 * because the surface may have moved.
 */
function placeIn(surface: Element, { clientX, clientY }: Pick<MouseEvent, 'clientX' | 'clientY'>) {
  const { left, top } = surface.getBoundingClientRect()
  return [clientX - left, clientY - top] as const
}

/** One open graph editor: what it shows, and what presses, wheel and pointer do to it. */
export class GraphSession {
  readonly view: GraphView
  readonly panning = createStore({ isPanning: false })
  readonly drags = new DragRunner()
  readonly navigation: GraphNavigation
  readonly hover: GraphHover

  constructor(inputs: GraphInputs) {
    // Has to come first, since navigation and hover are both built on this view.
    this.view = new GraphView(inputs)
    this.navigation = new GraphNavigation(this.view, (isPanning) => this.panning.set({ isPanning }))
    // Asked whenever the hover wants to show something, so it sees the state of that moment and
    // not that of construction.
    this.hover = new GraphHover(this.view, () => {
      const { locked, timeZoomDragging } = this.view.store.get().inputs
      return locked || timeZoomDragging || this.drags.isRunning || this.navigation.isPanning
    })
  }

  /** A press on the curves, or on the controls of the box around the selected keyframes. */
  press(event: PointerEvent, surface: HTMLElement): void {
    const { locked } = this.view.store.get().inputs
    // Only the main button edits, and only one thing runs at a time. Locked inputs stop editing
    // here, while panning goes through navigation and has no such check.
    if (event.button !== 0 || locked || this.drags.isRunning || this.navigation.isPanning) return
    const drag = this.#dragFor(event, surface)
    if (drag) beginGraphDrag(this.drags, this.view, drag, event, surface)
  }

  readonly move = (event: PointerEvent, surface: HTMLElement) => {
    if (this.drags.isRunning) this.drags.move(event)
    else this.hover.follow(event, ...placeIn(surface, event))
  }

  openMenu(event: MenuEvent, surface: Element): void {
    const { series, inputs } = this.view.store.get()
    const content = this.view.content()
    const point = pointAt(content, ...placeIn(surface, event))
    const isOnBox = event.target instanceof Element && event.target.closest('[data-graph-selection-control]') !== null
    event.preventDefault()
    event.stopPropagation()
    // On a keyframe or the box, a locked graph or a running drag gives no menu at all; the
    // browser's own has been prevented above. Free space still gets the general menu below, which
    // changes no keyframes.
    if ((point || isOnBox) && (inputs.locked || this.drags.isRunning)) return
    if (point) return KeyframeContextMenu(event, refOf(point.series, point.key), point.key)
    // Goes through the series in order and keeps each selected keyframe with its reference, since
    // the menu for the box needs both for the first one and the references of all.
    const selected = series.flatMap((one) => {
      const ids = selectedIdsIn(one, content.selection)
      return one.kfs.flatMap((key) => (ids.has(key.id) ? [{ ref: refOf(one, key), key }] : []))
    })
    const refs = selected.map(({ ref }) => ref)
    // The first selected keyframe stands for the whole selection. A press on the box with nothing
    // selected falls through to the general menu.
    if (isOnBox && selected[0]) return KeyframeContextMenu(event, selected[0].ref, selected[0].key, refs)
    openContextMenu(event, [
      { label: 'Fit value axis', onSelect: () => this.view.fitValues() },
      { label: 'Back to layer strips', shortcut: shortcutLabel('view.graphEditor'), onSelect: inputs.onExit },
    ])
  }

  /** When what is dragged may be gone, or nothing may be edited any more. */
  readonly cancel = () => {
    this.drags.cancel()
    this.navigation.cancel()
    this.hover.hide()
  }

  /**
   * Tries the targets in a fixed order: handle, keyframe, box control, then free space. The order
   * matters because they overlap, and the first that fits wins. Null means that no drag begins,
   * either because the click was already carried out as a curve edit or because there was nothing
   * to edit.
   */
  #dragFor(event: PointerEvent, surface: HTMLElement): GraphDrag | null {
    const [x, y] = placeIn(surface, event)
    const content = this.view.content()
    const point = pointAt(content, x, y)
    // Handles that are not shown can't be grabbed either.
    const handle = this.view.store.get().showHandles ? handleAt(content, x, y) : null
    const distanceTo = (place: Vec2) => Math.hypot(place.x - x, place.y - y)
    // Short handles lie beside the middle of their own point.
    if (handle && (!point || distanceTo(handle) < distanceTo(point))) {
      return createHandleDrag(this.view, handle, event.altKey)
    }
    if (point) return pressPoint(this.view, point, event)
    // The attribute is compared with the known names, so an element without it, or with another
    // value, counts as no control.
    const control = BOX_CONTROLS.find((name) => name === (event.target as HTMLElement).dataset['graphSelectionControl'])
    // With Shift the press goes on to the marquee, so a selection can be extended from on top of
    // the box.
    if (control && !event.shiftKey) return createBoxDrag(this.view, control, event.altKey)
    if (!isCommandPress(event)) return createMarquee(this.view, event.shiftKey)
    // Reached only with the command key held and no handle, keyframe or usable control hit. The
    // edit happens at the press, without waiting for the release.
    const edit = curveEditAt(this.view, x, y)
    if (edit) applyCurveEdit(edit)
    return null
  }
}
