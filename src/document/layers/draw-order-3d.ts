import { boundsAround, cornersOf } from '../geometry/bounds.ts'
import { transformPoint3 } from '../geometry/matrix-math.ts'
import type { CameraView, Mat4 } from '../records/geometry-types.ts'
import type { Vec3 } from '../records/value-types.ts'
import type { CenteredRect } from './layer-planes.ts'
import type { LayerRenderState } from './layer-state.ts'
import { type CutPlane, paintingOrder } from './painting-order.ts'

/** As much of a render state as the order depends on. */
export type PlacedLayer = Pick<LayerRenderState, 'layer' | 'world' | 'isMatteSource'>

/** As much of a layer as is drawn at once. */
export interface DrawnPiece<State> {
  readonly state: State
  /** In the composition's space. Only layers that can't be drawn whole have any. */
  readonly cuts: readonly CutPlane[]
}

/** Where a rectangle of the layer lies in space. */
export function cornersInSpace(world: Mat4, { center, size }: CenteredRect): Vec3[] {
  return cornersOf(boundsAround(center, size.x, size.y)).map(({ x, y }) => transformPoint3(world, { x, y, z: 0 }))
}

/**
 * The order in which layers are drawn, from the bottom up. Those in space that follow each other in the stack cover each
 * other by their depth; adjustment layers and those that aren't in space keep their place.
 */
export function drawOrder3D<State extends PlacedLayer>(
  states: readonly State[],
  cameraOf: () => CameraView,
  contentOf: (state: State) => CenteredRect,
): DrawnPiece<State>[] {
  return runsInSpace(states).flatMap((run) => {
    if (run.length === 1) return [{ state: run[0]!, cuts: [] }]
    const placed = run.map((state) => ({ state, points: cornersInSpace(state.world!, contentOf(state)) }))
    return paintingOrder(placed, cameraOf()).map(({ source, cuts }) => ({ state: source.state, cuts }))
  })
}

/** Layers in space that follow each other, together; all others alone. */
export function runsInSpace<State extends PlacedLayer>(states: readonly State[]): State[][] {
  const runs: State[][] = []
  let open: State[] | null = null
  for (const state of states) {
    // What only lends its picture, or has none, parts nothing.
    if (state.isMatteSource) runs.splice(open ? -1 : runs.length, 0, [state])
    else if (state.layer.isNull && !state.world) runs.push([state])
    else if (!state.world || state.layer.adjustment) {
      runs.push([state])
      open = null
    } else if (open) open.push(state)
    else runs.push((open = [state]))
  }
  return runs
}
