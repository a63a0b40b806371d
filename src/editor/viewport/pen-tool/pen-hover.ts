import { createStore, type ReadableStore } from '../../../base/observable-store.ts'
import { vertexAtIndex } from '../../../document/paths/path-model.ts'
import type { Vec2 } from '../../../document/records/value-types.ts'
import { isFineModifier } from '../../kit/key-events.ts'
import { editorStore } from '../../state/editor-store.ts'
import { FrameBatcher } from '../../kit/frame-batcher.ts'
import { type ResolvedPenTarget, resolvePenTarget } from '../drawing/pen-target.ts'
import { compPointOf } from '../overlay-geometry.ts'
import { handleUnder, segmentUnder, verticesWithHandles, vertexUnder } from './pen-hits.ts'
import { type PenView, placePoint } from './pen-view.ts'

/** What a press with Ctrl would do, and where in the path's own space. */
export interface CountChange {
  kind: 'delete' | 'insert'
  point: Vec2
}

interface PenHoverState {
  /** Ctrl is held: presses change how many vertices there are. */
  isChangingCount: boolean
  change: CountChange | null
}

interface HoverSample extends Pick<PointerEvent, 'clientX' | 'clientY' | 'shiftKey' | 'ctrlKey' | 'metaKey'> {
  surface: Element
  view: PenView
}

/** Once a frame: where a press would put a vertex, or which one it would take away. */
export class PenHover {
  readonly #store = createStore<PenHoverState>({ isChangingCount: false, change: null })
  readonly store: ReadableStore<PenHoverState> = this.#store
  readonly #batcher = new FrameBatcher<HoverSample>({
    merge: (_, sample) => sample,
    apply: (sample) => this.#show(sample),
  })
  #last: HoverSample | null = null

  readonly follow = (sample: HoverSample) => this.#batcher.push(sample)

  /** When the pointer leaves, or a drag begins. */
  readonly stop = () => {
    this.#batcher.cancel()
    this.#last = null
    this.#store.set({ change: null })
  }

  /** Ctrl counts at once, not only when the pointer moves again. Answers what ends the watch. */
  readonly watchKeys = (): (() => void) => {
    const follow = ({ shiftKey, ctrlKey, metaKey }: KeyboardEvent) => {
      const isHeld = isFineModifier({ ctrlKey, metaKey })
      if (isHeld === this.#store.get().isChangingCount) return
      if (this.#last) this.#show({ ...this.#last, shiftKey, ctrlKey, metaKey })
      else this.#store.set({ isChangingCount: isHeld })
    }
    const forget = () => this.#store.set({ isChangingCount: false, change: null })
    const watchers = new AbortController()
    const options = { capture: true, signal: watchers.signal }
    window.addEventListener('keydown', follow, options)
    window.addEventListener('keyup', follow, options)
    window.addEventListener('blur', forget, options)
    return () => {
      watchers.abort()
      this.stop()
    }
  }

  #show(sample: HoverSample) {
    this.#last = sample
    const { view, surface, shiftKey } = sample
    const point = compPointOf(surface, view.scale, sample)
    const target = resolvePenTarget()
    const isChangingCount = isFineModifier(sample)
    const change = target && isChangingCount ? countChangeAt(target, point, view.scale) : null
    this.#store.set({ isChangingCount, change })
    const { penDrawing } = editorStore.getState()
    if (isChangingCount || (target && (!penDrawing || isOverPoint(view, target, point)))) view.snapper.clear()
    else placePoint(view, point, shiftKey, target)
  }
}

function isOverPoint({ selection, scale }: PenView, target: ResolvedPenTarget, point: Vec2): boolean {
  const withHandles = verticesWithHandles(target, selection.of(target), true)
  return vertexUnder(target, point, scale) !== null || handleUnder(target, withHandles, point, scale) !== null
}

function countChangeAt(target: ResolvedPenTarget, point: Vec2, scale: number): CountChange | null {
  const index = vertexUnder(target, point, scale)
  if (index !== null) return { kind: 'delete', point: vertexAtIndex(target.value, index)!.p }
  const hit = segmentUnder(target, point, scale)
  return hit && { kind: 'insert', point: hit.point }
}
