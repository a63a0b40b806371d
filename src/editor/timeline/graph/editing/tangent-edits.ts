import type { Keyframe } from '../../../../document/records/property-types.ts'
import { batchChanges } from '../../../../base/observable-store.ts'
import { findActiveLayer } from '../../../state/document-lookups.ts'
import type { KeyframeRef, PropertyRowRef } from '../../../state/editor-store-types.ts'
import { editorStore } from '../../../state/editor-store.ts'
import { getPropertyAtPath } from '../../../state/properties/property-access.ts'
import { runInUndoBatch } from '../../../state/undo-history.ts'
import { lockPointToAxis } from '../../../services/viewport-input-state.ts'
import { matchChannel } from '../../../state/graph/graph-channels.ts'
import {
  effectiveHandles,
  type GraphPoint,
  isHandleBroken,
  isHandleCollapsed,
  keyframeHandlePoints,
} from '../graph-handles.ts'
import type { GraphSeries, GraphSeriesChannel } from '../graph-series.ts'
import { type DrawnHandle, type HandleSide, refOf, selectedIdsIn } from '../view/graph-points.ts'
import type { GraphView } from '../view/graph-view.ts'
import type { GraphDrag } from './graph-drag.ts'
import {
  clampHandleDelta,
  keyframeKindHandles,
  type KeyframeKind,
  nextKind,
  type PixelScale,
  retracted,
  setHandlePoint,
  type TangentHandles,
  type TangentPlace,
} from './tangents.ts'
import { isSameKeyframe } from '../../../state/properties/keyframe-set.ts'

/** A keyframe whose handles are edited, as it was when that began. */
interface TangentMember extends TangentPlace {
  target: PropertyRowRef
}

/** A keyframe on one of its curves, which is pressed or has the focus. */
interface CurveKey {
  series: GraphSeries
  channel: GraphSeriesChannel
  key: Keyframe
}

export function keyframesAt({ layerId, path }: PropertyRowRef): readonly Keyframe[] {
  const layer = findActiveLayer(editorStore.getState().project, layerId)
  return (layer && getPropertyAtPath(layer, path)?.keyframes) ?? []
}

/** The given keyframe and the selected ones, each on the channel that answers to the given one. */
function selectedHandlePoints(view: GraphView, { series: pressed, channel: own, key }: CurveKey): TangentMember[] {
  const { selectedKeyframes } = editorStore.getState()
  return view.store.get().series.flatMap((series) => {
    const channel = series.key === pressed.key ? own : matchChannel(series.channels, own.key)
    if (!channel) return []
    const ids = selectedIdsIn(series, selectedKeyframes)
    const kfs = keyframesAt(series.target)
    return kfs.flatMap(({ id }, index) =>
      ids.has(id) || (series.key === pressed.key && id === key.id)
        ? [{ target: series.target, kfs, index, channel }]
        : [],
    )
  })
}

/** Tangents shape all channels of a keyframe alike, whichever of them was taken hold of. */
function applyKeyframeHandles({ target, kfs, index, channel }: TangentMember, handles: TangentHandles) {
  const { id } = kfs[index]!
  const key = keyframesAt(target).find((candidate) => candidate.id === id)
  if (!key) return
  const { inHandle, outHandle, handleMode } = handles
  const present = effectiveHandles(key, channel)
  const isSame =
    present.inHandle.x === inHandle.x &&
    present.inHandle.y === inHandle.y &&
    present.outHandle.x === outHandle.x &&
    present.outHandle.y === outHandle.y
  if (isSame && (handleMode === undefined || handleMode === key.handleMode)) return
  const options = { custom: true, ...(handleMode && { handleMode }) }
  const { setKeyframeEasing } = editorStore.getState()
  setKeyframeEasing(target.layerId, target.path, [id], 'bezier', { inHandle, outHandle }, options)
}

function translated(place: TangentPlace, side: HandleSide, delta: GraphPoint, isBroken: boolean, scale: PixelScale) {
  const { kfs, index, channel } = place
  const key = kfs[index]!
  const span = keyframeHandlePoints(kfs, index, channel)[side]
  if (!span || isHandleCollapsed(span, key, channel)) return null
  if (Math.abs(delta.t) < 1e-12 && Math.abs(delta.v) < 1e-12) {
    const handleMode = isBroken ? 'broken' : key.handleMode
    return { ...effectiveHandles(key, channel), ...(handleMode && { handleMode }) }
  }
  const end = { t: span.point.t + delta.t, v: span.point.v + delta.v }
  return setHandlePoint(place, side, end, !isBroken && !isHandleBroken(kfs, index, channel), scale)
}

/** Moves the handles on one side of all members by the same way. */
function translateHandles(
  members: readonly TangentMember[],
  side: HandleSide,
  delta: GraphPoint,
  isBroken: boolean,
  scale: PixelScale,
) {
  const common = members.length > 1 ? clampHandleDelta(members, side, delta) : delta
  if (!Number.isFinite(common.t) || !Number.isFinite(common.v)) return
  batchChanges(() => {
    for (const member of members) {
      const handles = translated(member, side, common, isBroken, scale)
      if (handles) applyKeyframeHandles(member, handles)
    }
  })
}

const pixelScaleOf = (view: GraphView): PixelScale => {
  const { pxPerSec: x, pxPerValue: y } = view.content().scale
  return { x, y }
}

/** The drag of a handle. With Alt the other one stays where it is; a click with Alt draws the handle back. */
export function createHandleDrag(view: GraphView, handle: DrawnHandle, isAltPressed: boolean): GraphDrag {
  const { side, span, keyX, keyY, x, y } = handle
  const members = selectedHandlePoints(view, handle)
  const scale = pixelScaleOf(view)
  let isBroken = isAltPressed
  return {
    apply({ dx, dy, shiftKey, altKey }) {
      isBroken ||= altKey
      const wanted = { x: x + dx, y: y + dy }
      const end = shiftKey ? lockPointToAxis({ x: keyX, y: keyY }, wanted) : wanted
      translateHandles(members, side, { t: (end.x - x) / scale.x, v: (y - end.y) / scale.y }, isBroken, scale)
    },
    end({ hasMoved, isCancelled }) {
      if (!hasMoved && !isCancelled && isBroken && span) retractHandle(view, handle, side)
    },
  }
}

export function nudgeHandle(
  view: GraphView,
  at: CurveKey,
  side: HandleSide,
  way: { x: number; y: number },
  breaks: boolean,
) {
  const scale = pixelScaleOf(view)
  const delta = { t: way.x / scale.x, v: -way.y / scale.y }
  runInUndoBatch(() => translateHandles(selectedHandlePoints(view, at), side, delta, breaks, scale))
}

export function retractHandle(view: GraphView, at: CurveKey, side: HandleSide): void {
  runInUndoBatch(() => {
    for (const member of selectedHandlePoints(view, at)) {
      const handles = retracted(member, side)
      if (handles) applyKeyframeHandles(member, handles)
    }
  })
}

/** Switches the keyframe, and all selected ones with it, to the next kind: corner, smooth and so on. */
export function convertPoints(view: GraphView, at: CurveKey, wanted?: KeyframeKind): void {
  const { selectedKeyframes, selectKeyframes } = editorStore.getState()
  const ref: KeyframeRef = refOf(at.series, at.key)
  if (!selectedIdsIn(at.series, selectedKeyframes).has(at.key.id)) selectKeyframes([...selectedKeyframes, ref])
  const members = selectedHandlePoints(view, at)
  const pressed = members.find(({ target, kfs, index }) => isSameKeyframe({ ...target, kfId: kfs[index]!.id }, ref))
  if (!pressed) return
  const kind = wanted ?? nextKind(pressed)
  runInUndoBatch(() => {
    for (const member of members) {
      const handles = keyframeKindHandles(member, kind)
      if (handles) applyKeyframeHandles(member, handles)
    }
  })
}
