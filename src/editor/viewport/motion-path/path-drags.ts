import { hasSpatialTangent } from '../../../document/evaluation/spatial-curve.ts'
import { autoSpatialTangent, isSpatialCornerKey, mirroredTangent } from '../../../document/geometry/spatial-tangents.ts'
import { addVectors, scaleVector, subtractVectors } from '../../../document/geometry/vectors.ts'
import type { Vec2, Vector } from '../../../document/records/value-types.ts'
import { editorStore } from '../../state/editor-store.ts'
import { runInUndoBatch } from '../../state/undo-history.ts'
import type { BoxDrag } from '../drawing/box-drag.ts'
import { lockDeltaToAxis, lockPointToAxis } from '../../services/viewport-input-state.ts'
import { dragPosition, keyRef, type PathEntry, type PositionKey, toPicture } from './path-entries.ts'
import type { TangentSide } from './path-geometry.ts'

/** In screen pixels. */
const DRAG_THRESHOLD = 3
const TANGENT_LENGTH = 40

/** A keyframe in the picture, as it was when it was pressed. */
export interface PathPoint {
  entry: PathEntry
  key: PositionKey
}

/** Changes keyframes of one layer, each through its working copy. */
function changeKeys(layerId: string, change: (key: PositionKey) => void) {
  editorStore.getState().updateLayer(layerId, ({ transform }) => {
    for (const key of transform.position.keyframes) change(key as PositionKey)
  })
}

/** Moves keyframes through the picture. A click on one of several selected ones leaves it alone. */
export function createKeyDrag(
  points: readonly PathPoint[],
  pressed: PathPoint,
  wasSelected: boolean,
  start: Vec2,
): BoxDrag {
  const entries = new Set(points.map(({ entry }) => entry))
  return {
    threshold: DRAG_THRESHOLD,
    update({ point, shiftKey }) {
      const way = { x: point.x - start.x, y: point.y - start.y }
      const delta = shiftKey ? lockDeltaToAxis(way.x, way.y) : way
      for (const entry of entries) {
        const moved = new Map<string, Vector>()
        for (const { entry: owner, key } of points) {
          const value = owner === entry && dragPosition(entry.space, key.value, delta)
          if (value) moved.set(key.id, value)
        }
        changeKeys(entry.layer.id, (key) => {
          key.value = moved.get(key.id) ?? key.value
        })
      }
      return {}
    },
    end(hasMoved) {
      if (hasMoved || !wasSelected) return
      editorStore.getState().selectKeyframes([keyRef(pressed.entry, pressed.key)], false, true)
    },
  }
}

const TANGENTS = { in: 'spatialIn', out: 'spatialOut' } as const

/** Shapes the way at a keyframe. Its other tangent stays opposite, unless they are broken or Alt is held. */
export function createTangentDrag({ entry, key }: PathPoint, side: TangentSide, start: Vec2, altKey: boolean): BoxDrag {
  const { space, layer } = entry
  const [own, other] = side === 'in' ? [TANGENTS.in, TANGENTS.out] : [TANGENTS.out, TANGENTS.in]
  const isBroken = altKey || isSpatialCornerKey(key)
  const end = addVectors(key.value, key[own]!)
  const endInPicture = toPicture(space, end)
  const keyInPicture = toPicture(space, key.value)

  /** In 3D, Shift holds the end to the lines that are level and upright in the picture. */
  function wayOf(point: Vec2, isLocked: boolean): Vec2 {
    const way = { x: point.x - start.x, y: point.y - start.y }
    if (!isLocked || !endInPicture || !keyInPicture) return way
    const locked = lockPointToAxis(keyInPicture, { x: endInPicture.x + way.x, y: endInPicture.y + way.y })
    return { x: locked.x - endInPicture.x, y: locked.y - endInPicture.y }
  }

  return {
    threshold: DRAG_THRESHOLD,
    update({ point, shiftKey }) {
      const moved = dragPosition(space, end, wayOf(point, shiftKey && space.frame !== undefined))
      if (!moved) return {}
      const way = subtractVectors(moved, key.value)
      const tangent = shiftKey && !space.frame ? lockDeltaToAxis(way.x, way.y) : way
      const opposite = isBroken ? null : mirroredTangent(tangent, key[other])
      changeKeys(layer.id, (changed) => {
        if (changed.id !== key.id) return
        changed[own] = tangent
        if (opposite) changed[other] = opposite
      })
      return {}
    },
    end(hasMoved) {
      if (hasMoved || !altKey) return
      changeKeys(layer.id, (changed) => {
        if (changed.id === key.id) delete changed[own]
      })
    },
  }
}

/** Makes corners smooth when the pressed key is one, and smooth keys corners when it is smooth; one undo step. */
export function toggleCorners(points: readonly PathPoint[], pressed: PositionKey, scale: number): void {
  const isSmooth = hasSpatialTangent(pressed.spatialIn) || hasSpatialTangent(pressed.spatialOut)
  runInUndoBatch(() => {
    for (const { entry, key } of points) {
      const tangent = isSmooth ? null : smoothTangent(entry, key, scale)
      changeKeys(entry.layer.id, (changed) => {
        if (changed.id !== key.id) return
        if (tangent) {
          changed.spatialIn = scaleVector(tangent, -1)
          changed.spatialOut = tangent
        } else {
          delete changed.spatialIn
          delete changed.spatialOut
        }
      })
    }
  })
}

function smoothTangent({ keys, space }: PathEntry, key: PositionKey, scale: number): Vector {
  const tangent = autoSpatialTangent(keys, keys.indexOf(key), TANGENT_LENGTH / scale)
  return space.frame && !space.frame.planar ? tangent : { x: tangent.x, y: tangent.y }
}
