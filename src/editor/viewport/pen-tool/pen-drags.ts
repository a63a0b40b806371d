import { countPathVertices, mapPathVertices, pathVertices, vertexAtIndex } from '../../../document/paths/path-model.ts'
import { areHandlesBroken, closeLastContour, hasHandle, lastContourEnds } from '../../../document/paths/vertex-edits.ts'
import type { PathValue, PathVertex, Vec2 } from '../../../document/records/value-types.ts'
import { editorStore } from '../../state/editor-store.ts'
import { compPointToPath, pathPointToComp, type ResolvedPenTarget, resolvePenTarget } from '../drawing/pen-target.ts'
import type { BoxDrag, DragLook, PointerSample } from '../drawing/box-drag.ts'
import { lockDeltaToAxis } from '../../services/viewport-input-state.ts'
import { finishDrawing, startPath } from './drawn-path.ts'
import { changePoints, presentTarget, writePath } from './path-writing.ts'
import type { HandleRef } from './pen-hits.ts'
import type { PenView } from './pen-view.ts'
import { isInMarquee, marqueeRect } from '../drawing/marquee-rect.ts'

const NO_HANDLE: Readonly<Vec2> = { x: 0, y: 0 }

const opposite = ({ x, y }: Vec2): Vec2 => ({ x: 0 - x, y: 0 - y })

function wayBetween(from: Vec2, to: Vec2, isLocked: boolean): Vec2 {
  const [x, y] = [to.x - from.x, to.y - from.y]
  return isLocked ? lockDeltaToAxis(x, y) : { x, y }
}

function withVertex(path: PathValue, index: number, change: (vertex: PathVertex) => PathVertex): PathValue {
  return mapPathVertices(path, (vertex, at) => (at === index ? change(vertex) : vertex))
}

/** A drag that changes the path; beside the plane of its layer nothing happens. */
function pathDrag(
  { snapper, selection }: PenView,
  target: ResolvedPenTarget,
  update: (present: ResolvedPenTarget, local: Vec2, pointer: PointerSample) => void,
  end?: (present: ResolvedPenTarget, hasMoved: boolean) => void,
): BoxDrag {
  return {
    threshold: 3,
    update(pointer) {
      const present = presentTarget(target)
      const local = present && compPointToPath(present, pointer.point)
      if (local) update(present, local, pointer)
      return {}
    },
    end(hasMoved) {
      const present = presentTarget(target)
      if (present) end?.(present, hasMoved)
    },
    cancel() {
      if (!editorStore.getState().penDrawing) return
      selection.clear()
      finishDrawing(true)
    },
    release: () => snapper.clear(),
  }
}

/** Pulls both handles out of a vertex; with Alt just the leaving one. */
function pullHandles(index: number, start: Vec2) {
  return (present: ResolvedPenTarget, local: Vec2, { shiftKey, altKey }: PointerSample) => {
    const out = wayBetween(start, local, shiftKey)
    const handles = { in: altKey ? { ...NO_HANDLE } : opposite(out), out }
    writePath(
      present,
      withVertex(present.value, index, ({ p }) => ({ p, ...handles })),
    )
  }
}

/** For the vertex that was just placed. `start` is where the path was pressed. */
export function createNewVertexDrag(view: PenView, target: ResolvedPenTarget, start: Vec2): BoxDrag {
  return pathDrag(view, target, pullHandles(countPathVertices(target.value) - 1, start))
}

/** Closes the contour that is drawn, by its first vertex. */
export function createClosingDrag(view: PenView, target: ResolvedPenTarget, first: number): BoxDrag {
  changePoints(target, closeLastContour)
  const start = vertexAtIndex(target.value, first)!.p
  return pathDrag(view, target, pullHandles(first, start), (present) => {
    editorStore.getState().setPenDrawing(false)
    view.selection.select(present, [first])
  })
}

/** Moves one handle. That of a smooth vertex turns the other one along. */
export function createHandleDrag(
  view: PenView,
  target: ResolvedPenTarget,
  { index, side }: HandleRef,
  isAltClick: boolean,
): BoxDrag {
  const before = vertexAtIndex(target.value, index)!
  const otherSide = side === 'in' ? 'out' : 'in'
  const otherLength = Math.hypot(before[otherSide].x, before[otherSide].y)
  const isBroken = isAltClick || areHandlesBroken(before)
  const write = (present: ResolvedPenTarget, handles: Partial<PathVertex>) =>
    writePath(
      present,
      withVertex(present.value, index, (vertex) => ({ ...vertex, ...handles })),
    )
  return pathDrag(
    view,
    target,
    (present, local, { shiftKey }) => {
      const handle = wayBetween(before.p, local, shiftKey)
      const factor = isBroken || !hasHandle(handle) ? 0 : -otherLength / Math.hypot(handle.x, handle.y)
      const other = factor === 0 ? before[otherSide] : { x: handle.x * factor, y: handle.y * factor }
      write(present, { [side]: handle, [otherSide]: other })
    },
    (present, hasMoved) => {
      if (isAltClick && !hasMoved) write(present, { [side]: { ...NO_HANDLE } })
    },
  )
}

interface PressedVertex {
  index: number
  /** Where the path was pressed. */
  start: Vec2
  /** What a click does that moves nothing. */
  onClick?: (present: ResolvedPenTarget) => void
}

/** Moves the selected vertices; the pressed one snaps. */
export function createVertexDrag(view: PenView, target: ResolvedPenTarget, pressed: PressedVertex): BoxDrag {
  const { index, start, onClick } = pressed
  const indexes = view.selection.of(target)
  const moved = new Set(indexes)
  const before = pathVertices(target.value).map(({ p }) => p)
  return pathDrag(
    view,
    target,
    (present, local, { shiftKey }) => {
      const way = snapWay(view, present, before[index]!, wayBetween(start, local, shiftKey), shiftKey, indexes)
      const path = mapPathVertices(present.value, (vertex, at) => {
        const from = moved.has(at) ? before[at] : undefined
        return from ? { ...vertex, p: { x: from.x + way.x, y: from.y + way.y } } : vertex
      })
      writePath(present, path)
    },
    (present, hasMoved) => {
      if (!hasMoved) onClick?.(present)
    },
  )
}

function snapWay(
  { snapper, scale }: PenView,
  target: ResolvedPenTarget,
  origin: Vec2,
  way: Vec2,
  isLocked: boolean,
  excludedVertices: readonly number[],
): Vec2 {
  const from = pathPointToComp(target, origin)
  const to = pathPointToComp(target, { x: origin.x + way.x, y: origin.y + way.y })
  if (!from || !to) return way
  const snapped = snapper.snap(to, scale, {
    excludedLayerIds: [target.layer.id],
    direction: isLocked ? { x: to.x - from.x, y: to.y - from.y } : null,
    context: { layerId: target.layer.id, path: target.path, excludedVertices },
  })
  // Where nothing has snapped, the way there and back would only add rounding errors.
  const placed = snapped === to || (snapped.x === to.x && snapped.y === to.y) ? null : compPointToPath(target, snapped)
  return placed ? { x: placed.x - origin.x, y: placed.y - origin.y } : way
}

/** Selects the vertices in a rectangle; with Shift it changes which are selected. A click begins a new path. */
export function createMarqueeDrag(view: PenView, target: ResolvedPenTarget, start: Vec2, isToggling: boolean): BoxDrag {
  const { selection } = view
  const before = selection.of(target)
  let marquee: DragLook['marquee']
  if (!isToggling) selection.clear()
  return {
    threshold: 3,
    update({ point }) {
      marquee = marqueeRect(start, point)
      return { marquee }
    },
    end() {
      const present = presentTarget(target)
      if (!marquee) {
        if (!isToggling && before.length === 0) startPath(selection, start)
      } else if (present) {
        selection.select(present, marqueeSelection(present, marquee, isToggling ? before : []))
      }
    },
    cancel: () => selection.select(target, before),
  }
}

function marqueeSelection(
  target: ResolvedPenTarget,
  marquee: NonNullable<DragLook['marquee']>,
  before: readonly number[],
): number[] {
  const enclosed = pathVertices(target.value).flatMap(({ p }, index) => {
    return isInMarquee(pathPointToComp(target, p), marquee) ? index : []
  })
  const toggled = new Set(before)
  for (const index of enclosed) if (!toggled.delete(index)) toggled.add(index)
  return [...toggled].toSorted((a, b) => a - b)
}

/** A click on the open end of a path goes on with it; on another selected vertex it selects that alone. */
export function clickVertex({ selection }: PenView, index: number, wasSelected: boolean) {
  return (target: ResolvedPenTarget) => {
    const { penDrawing, setPenTarget, setPenDrawing } = editorStore.getState()
    const ends = lastContourEnds(target.value)
    if (!penDrawing && ends?.last === index && !ends.closed) {
      setPenTarget({ layerId: target.layer.id, path: target.path })
      setPenDrawing(true)
      selection.select(target, [index])
    } else if (wasSelected) {
      selection.select(target, [index])
    }
  }
}

/** The path under work, or null; drawing on one that can't be seen any more ends. */
export function editedPath(): ResolvedPenTarget | null {
  const target = resolvePenTarget()
  const { penDrawing, setPenDrawing, setPenTarget } = editorStore.getState()
  if (!target && penDrawing) {
    setPenDrawing(false)
    setPenTarget(null)
  }
  return target
}
