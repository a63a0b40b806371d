import { cross, dot, multiplyMat4, transformPoint3 } from '../geometry/matrix-math.ts'
import type { CameraView, Mat4 } from '../records/geometry-types.ts'
import { isLayer3D } from '../records/three-d-switch.ts'
import type { Vec2, Vec3 } from '../records/value-types.ts'
import type { LayerRenderState } from './layer-state.ts'

/** How nearly parallel two layers must be to count as lying in one plane, as the cosine between their normals. */
const COPLANAR_DOT = 1 - 1e-7
const COPLANAR_DISTANCE = 0.001

/** As much of a render state as the order depends on. */
export type PlacedLayer = Pick<LayerRenderState, 'layer' | 'world' | 'isMatteSource'>

/** A layer's plane as the camera sees it. */
export interface LayerPlane {
  /** Grows away from the camera. */
  depth: number
  /** Of unit length; null for a layer that is flattened to a line. */
  normal: Vec3 | null
  /** Along the normal, from the camera. */
  offset: number
}

/** The depth is that of `point`, in the layer's own pixels. */
export function layerPlaneDepth(world: Mat4, camera: Pick<CameraView, 'view'>, point: Vec2): LayerPlane {
  const m = multiplyMat4(camera.view, world)
  const inView = transformPoint3(m, { x: point.x, y: point.y, z: 0 })
  const depth = Number.isFinite(inView.z) ? inView.z : 0
  const across = cross({ x: m[0], y: m[1], z: m[2] }, { x: m[4], y: m[5], z: m[6] })
  const length = Math.hypot(across.x, across.y, across.z)
  if (!(length > 1e-12) || !Number.isFinite(length)) return { depth, normal: null, offset: 0 }
  const normal = { x: across.x / length, y: across.y / length, z: across.z / length }
  return { depth, normal, offset: dot(normal, inView) }
}

function areCoplanar(a: LayerPlane, b: LayerPlane): boolean {
  if (!a.normal || !b.normal) return false
  const cosine = dot(a.normal, b.normal)
  if (!(Math.abs(cosine) >= COPLANAR_DOT)) return false
  return Math.abs(a.offset - (cosine < 0 ? -b.offset : b.offset)) <= COPLANAR_DISTANCE
}

/**
 * Sorts each run of 3D layers by depth, the farthest first. Layers in one plane keep their order among themselves,
 * and 2D layers keep their place. A list that is in order already is returned itself.
 */
export function depthSortedStates<State extends PlacedLayer>(
  states: readonly State[],
  cameraOf: () => CameraView,
  pointOf: (state: State) => Vec2,
): readonly State[] {
  let camera: CameraView | null = null
  return sortLayers3D(states, endsRun3D, (state) =>
    layerPlaneDepth(state.world!, (camera ??= cameraOf()), pointOf(state)),
  )
}

/** Whether the layer keeps its place and parts the 3D layers below it from those above. */
export function endsRun3D(state: PlacedLayer & { spliced?: unknown }): boolean {
  if (!state.world || state.layer.adjustment === true || state.isMatteSource) return true
  return Boolean(state.spliced) && !isLayer3D(state.layer)
}

export function sortLayers3D<Item>(
  items: readonly Item[],
  endsRun: (item: Item) => boolean,
  planeOf: (item: Item) => LayerPlane,
): readonly Item[] {
  let sorted: Item[] | null = null
  let start = 0
  while (start < items.length) {
    if (endsRun(items[start]!)) {
      start++
      continue
    }
    let end = start + 1
    while (end < items.length && !endsRun(items[end]!)) end++
    if (end - start > 1) {
      const run = sortRun(items, start, end, planeOf)
      for (let i = 0; i < run.length; i++) {
        if (run[i] === items[start + i]) continue
        sorted ??= [...items]
        sorted[start + i] = run[i]!
      }
    }
    start = end + 1
  }
  return sorted ?? items
}

interface PlaneGroup<Item> {
  plane: LayerPlane
  members: Item[]
  depthSum: number
}

function sortRun<Item>(
  items: readonly Item[],
  start: number,
  end: number,
  planeOf: (item: Item) => LayerPlane,
): readonly Item[] {
  const groups: PlaneGroup<Item>[] = []
  for (let i = start; i < end; i++) {
    const item = items[i]!
    const plane = planeOf(item)
    const group = groups.find((other) => areCoplanar(other.plane, plane))
    if (group) {
      group.members.push(item)
      group.depthSum += plane.depth
    } else {
      groups.push({ plane, members: [item], depthSum: plane.depth })
    }
  }
  const meanDepth = (group: PlaneGroup<Item>) => group.depthSum / group.members.length
  return groups.toSorted((a, b) => meanDepth(b) - meanDepth(a)).flatMap((group) => group.members)
}
