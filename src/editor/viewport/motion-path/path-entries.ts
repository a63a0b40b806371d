import { interpolateKeyframes } from '../../../document/evaluation/keyframe-interpolation.ts'
import { applyAffine2D, applyAffineLinear2D, invertAffine2D } from '../../../document/geometry/affine-2d.ts'
import { isLayerActiveAt } from '../../../document/geometry/draw-rules.ts'
import { addVectors } from '../../../document/geometry/vectors.ts'
import { parentLayerMatrix2D } from '../../../document/layers/layer-placement.ts'
import {
  layerViewFrame,
  offsetProjectedPoint,
  planarPoint,
  projectValuePoint,
  type ViewFrame,
} from '../../../document/layers/view-frames.ts'
import type { Composition } from '../../../document/records/document-types.ts'
import type { Affine2D } from '../../../document/records/geometry-types.ts'
import type { Layer } from '../../../document/records/layer-types.ts'
import type { Keyframe } from '../../../document/records/property-types.ts'
import { isSoloMuted } from '../../../document/records/solo-and-lock.ts'
import { isLayer3D } from '../../../document/records/three-d-switch.ts'
import type { Vec2, Vector } from '../../../document/records/value-types.ts'
import { findLayer } from '../../state/document-lookups.ts'
import type { KeyframeRef } from '../../state/editor-store-types.ts'
import { selectedIdsOf } from '../../state/properties/keyframe-set.ts'

const POSITION_PATH = 'transform.position'

/** How far before and after the playhead a path is shown, in seconds. */
const REACH = 10

export type PositionKey = Keyframe<Vector>

/** Where the positions of a layer are in the picture. */
type PathSpace = { parent: Affine2D; frame?: never } | { frame: ViewFrame; parent?: never }

/** A layer whose way is shown. */
export interface PathEntry {
  layer: Layer
  keys: readonly PositionKey[]
  space: PathSpace
}

/** For views with a camera of their own; null hides a layer's path there. */
export type SpaceFor = (comp: Composition, layer: Layer, time: number) => ViewFrame | null

export const isNearPlayhead = ({ time }: PositionKey, playhead: number) => Math.abs(time - playhead) <= REACH

export const pathWindow = (playhead: number) => ({ winStart: playhead - REACH, winEnd: playhead + REACH })

/** A keyframe in the picture. */
export interface PathPoint {
  entry: PathEntry
  key: PositionKey
}

export const keyRef = ({ layer }: PathEntry, { id }: PositionKey): KeyframeRef => ({
  layerId: layer.id,
  path: POSITION_PATH,
  kfId: id,
})

export const selectedKeyIds = (selection: readonly KeyframeRef[], { layer }: PathEntry) =>
  selectedIdsOf(selection, layer.id, POSITION_PATH)

/** The selected layers that are seen at the time and have keyed positions. */
export function pathEntries(
  comp: Composition,
  layerIds: readonly string[],
  time: number,
  spaceFor?: SpaceFor,
): PathEntry[] {
  return layerIds.flatMap((id) => {
    const layer = findLayer(comp, id)
    const keys = layer?.transform.position.keyframes as readonly PositionKey[] | undefined
    if (!layer?.visible || !keys?.length || !isLayerActiveAt(layer, time) || isSoloMuted(layer, comp.layers)) return []
    const space = spaceOf(comp, layer, time, spaceFor)
    return space ? [{ layer, keys, space }] : []
  })
}

function spaceOf(comp: Composition, layer: Layer, time: number, spaceFor?: SpaceFor): PathSpace | null {
  if (!spaceFor && !isLayer3D(layer)) return { parent: parentLayerMatrix2D(comp, layer, time) }
  const frame = (spaceFor ?? layerViewFrame)(comp, layer, time)
  return frame && { frame }
}

/** Null behind the camera. */
export function toPicture({ parent, frame }: PathSpace, value: Vector): Vec2 | null {
  return frame ? projectValuePoint(frame, value) : applyAffine2D(parent, value)
}

/** Where the keyframes of a layer have it at the time. */
export function placeOfLayer({ layer, space }: PathEntry, time: number): Vec2 | null {
  return toPicture(space, interpolateKeyframes(layer.transform.position, time) as Vector)
}

/** The position after it was dragged over the picture, at the depth that it had; null where it can't go. */
export function dragPosition({ parent, frame }: PathSpace, value: Vector, delta: Vec2): Vector | null {
  if (frame) {
    const moved = offsetProjectedPoint(frame, value, delta)
    return moved && planarPoint(frame, moved)
  }
  const inverse = invertAffine2D(parent)
  return addVectors(value, inverse ? applyAffineLinear2D(inverse, delta) : delta)
}
