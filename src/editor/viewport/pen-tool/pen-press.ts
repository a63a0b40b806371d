import {
  contourVertexOffset,
  listContours,
  pathsShareTopology,
  segmentAtIndex,
  vertexAtIndex,
} from '../../../document/paths/path-model.ts'
import {
  applyVertexMode,
  deletePathVertex,
  hasHandle,
  insertVertexOnSegment,
  lastContourEnds,
  nextVertexMode,
} from '../../../document/paths/vertex-edits.ts'
import { isPathValue } from '../../../document/records/value-predicates.ts'
import type { Vec2 } from '../../../document/records/value-types.ts'
import { editorStore } from '../../state/editor-store.ts'
import { getPropertyAtPath } from '../../state/properties/property-access.ts'
import { setSelectionScope } from '../../state/selection-scope.ts'
import { compPointToPath, type ResolvedPenTarget } from '../drawing/pen-target.ts'
import type { BoxDrag, PointerSample } from '../drawing/box-drag.ts'
import { addVertex, startPath } from './drawn-path.ts'
import { changePoints, presentTarget, writePath } from './path-writing.ts'
import {
  clickVertex,
  createClosingDrag,
  createHandleDrag,
  createMarqueeDrag,
  createNewVertexDrag,
  createVertexDrag,
  editedPath,
} from './pen-drags.ts'
import { handleUnder, segmentUnder, verticesWithHandles, vertexUnder } from './pen-hits.ts'
import { type PenView, placePoint } from './pen-view.ts'

interface PenPress extends PointerSample {
  isDoubleClick: boolean
}

/** Handles of a smooth vertex that has no neighbours, in screen pixels. */
const LONE_HANDLE = 40

/** Does what a press does at once; answers the drag that it begins, if any. */
export function pressWithPen(view: PenView, press: PenPress): BoxDrag | null {
  setSelectionScope('points')
  view.snapper.clear()
  const target = editedPath()
  if (!target) return beginPath(view, press.point)
  if (press.snapKey && changeVertexCount(view, target, press.point)) return null
  const isDrawing = editorStore.getState().penDrawing
  const withHandles = verticesWithHandles(target, view.selection.of(target), isDrawing)
  const handle = handleUnder(target, withHandles, press.point, view.scale)
  if (handle) return createHandleDrag(view, target, handle, press.altKey)
  const index = vertexUnder(target, press.point, view.scale)
  if (index !== null) return pressVertex(view, target, index, press)
  if (isDrawing) return drawOn(view, target, press)
  if (press.isDoubleClick) return beginPath(view, press.point)
  return createMarqueeDrag(view, target, press.point, press.shiftKey)
}

function beginPath(view: PenView, point: Vec2): BoxDrag | null {
  const begun = startPath(view.selection, placePoint(view, point, false, null))
  const start = begun && compPointToPath(begun, point)
  return start ? createNewVertexDrag(view, begun, start) : null
}

function drawOn(view: PenView, target: ResolvedPenTarget, { point, shiftKey }: PenPress): BoxDrag | null {
  const start = compPointToPath(target, point)
  if (!start) return null
  const place = compPointToPath(target, placePoint(view, point, shiftKey, target)) ?? start
  const extended = addVertex(view.selection, target, place)
  return extended && createNewVertexDrag(view, extended, start)
}

function pressVertex(view: PenView, target: ResolvedPenTarget, index: number, press: PenPress): BoxDrag | null {
  const { selection } = view
  if (press.altKey) {
    convertVertex(view, target, index)
    return null
  }
  const isDrawing = editorStore.getState().penDrawing
  const ends = isDrawing ? lastContourEnds(target.value) : null
  if (ends?.first === index && !ends.closed && ends.count >= 2) return createClosingDrag(view, target, index)
  const start = compPointToPath(target, press.point) ?? vertexAtIndex(target.value, index)!.p
  const selected = selection.of(target)
  const wasSelected = selected.includes(index)
  if (press.shiftKey && !isDrawing) {
    selection.select(target, wasSelected ? selected.filter((other) => other !== index) : [...selected, index])
    return wasSelected ? null : createVertexDrag(view, target, { index, start })
  }
  selection.select(target, wasSelected ? selected : [index])
  return createVertexDrag(view, target, { index, start, onClick: clickVertex(view, index, wasSelected) })
}

/**
 * Whether a segment has no handles, in any keyframe: a vertex on it becomes a corner, whose sides stay straight when it
 * is moved.
 */
function isAlwaysStraight({ layer, path, value }: ResolvedPenTarget, segment: number): boolean {
  const keyframes = getPropertyAtPath(layer, path)?.keyframes ?? []
  const paths = [value, ...keyframes.map((key) => key.value).filter(isPathValue)]
  return paths.every((each) => {
    const place = pathsShareTopology(each, value) && segmentAtIndex(each, segment)
    if (!place) return true
    const { vertices } = listContours(each)[place.contour]!
    const next = vertices[(place.local + 1) % vertices.length]!
    return !hasHandle(vertices[place.local]!.out) && !hasHandle(next.in)
  })
}

/** With Ctrl a press takes a vertex away, or adds one to a segment. Answers whether it met either. */
function changeVertexCount({ selection, scale }: PenView, target: ResolvedPenTarget, point: Vec2): boolean {
  const index = vertexUnder(target, point, scale)
  if (index !== null) {
    const rest = selection.of(target).flatMap((other) => (other === index ? [] : other > index ? other - 1 : other))
    if (changePoints(target, (path) => deletePathVertex(path, index))) selection.select(target, rest)
    return true
  }
  const hit = segmentUnder(target, point, scale)
  const place = hit && segmentAtIndex(target.value, hit.segment)
  if (!place) return false
  const inserted = contourVertexOffset(target.value, place.contour) + place.local + 1
  const isOnLine = isAlwaysStraight(target, hit.segment)
  changePoints(target, (path) => {
    const longer = insertVertexOnSegment(path, hit.segment, hit.t)
    return longer && isOnLine ? applyVertexMode(longer, inserted, 'corner', 0) : longer
  })
  const present = presentTarget(target)
  if (present) selection.select(present, [inserted])
  return true
}

/** Between a corner and a smooth vertex; a selected one takes the others along. */
function convertVertex({ selection, scale }: PenView, target: ResolvedPenTarget, index: number) {
  const mode = nextVertexMode(vertexAtIndex(target.value, index)!)
  const selected = selection.of(target)
  const indexes = selected.includes(index) ? selected : [index]
  const convert = (path: typeof target.value, each: number) => applyVertexMode(path, each, mode, LONE_HANDLE / scale)
  writePath(target, indexes.reduce(convert, target.value))
  selection.select(target, indexes)
}
