import { withFrameMemory } from '../../../document/evaluation/frame-memory.ts'
import { applyAffine2D, applyAffineLinear2D } from '../../../document/geometry/affine-2d.ts'
import { isLayerActiveAt, isLayerDrawn } from '../../../document/geometry/draw-rules.ts'
import { layerContentBox } from '../../../document/layers/content-box.ts'
import { type LayerBox, layerBox } from '../../../document/layers/layer-bounds.ts'
import type { Composition, Project } from '../../../document/records/document-types.ts'
import type { Layer } from '../../../document/records/layer-types.ts'
import { isPictureLayer } from '../../../document/records/three-d-switch.ts'
import type { Vec2 } from '../../../document/records/value-types.ts'

/** Whether the layer has something to grab at the time. */
export function hasBox(layer: Layer, comp: Composition, t: number): boolean {
  return isPictureLayer(layer) && isLayerDrawn(layer, comp) && isLayerActiveAt(layer, t)
}

export function findBoxes(
  comp: Composition,
  project: Project,
  layers: readonly Layer[],
  t: number,
  boxOf = layerContentBox,
): LayerBox[] {
  return withFrameMemory(() =>
    layers.filter((layer) => hasBox(layer, comp, t)).map((layer) => layerBox(comp, project, layer, t, boxOf)),
  )
}

/** Whether all of the box lies behind the camera. */
export const isOutOfSight = ({ outline }: LayerBox): boolean => outline?.length === 0

/** Corners from the upper left clockwise, then the middles of the sides from the top: steps from the box's middle. */
export const BOX_HANDLES = [
  { x: -1, y: -1 },
  { x: 1, y: -1 },
  { x: 1, y: 1 },
  { x: -1, y: 1 },
  { x: 0, y: -1 },
  { x: 1, y: 0 },
  { x: 0, y: 1 },
  { x: -1, y: 0 },
] as const satisfies readonly Vec2[]

export type BoxHandle = (typeof BOX_HANDLES)[number]

function toComp({ plane, matrix }: LayerBox, point: Vec2): Vec2 | null {
  return plane ? plane.toComp(point) : applyAffine2D(matrix, point)
}

/** Of the box on the screen, in screen pixels. */
export function sideLengths({ corners: [a, b, , d] }: LayerBox, scale: number): Vec2 {
  return { x: Math.hypot(b.x - a.x, b.y - a.y) * scale, y: Math.hypot(d.x - a.x, d.y - a.y) * scale }
}

/** Sides shorter than this, in screen pixels, have no handle between their corners. */
export const SHORTEST_SIDE = 32

/** Corners closer than this, in screen pixels, would lie over each other. */
const THINNEST_SIDE = 9

/**
 * The handles that a box has room for. A thin line has one at each end, which only lengthens it: with those of its
 * thickness, a hand that isn't quite steady would make it many times thicker.
 */
export function shownHandles(box: LayerBox, scale: number): readonly BoxHandle[] {
  const sides = sideLengths(box, scale)
  // What was only squeezed can be pulled open again.
  const isThin = (axis: 'x' | 'y') => Math.max(sides[axis], box.size[axis] * scale) < THINNEST_SIDE
  if (isThin('x') && sides.y >= SHORTEST_SIDE) return BOX_HANDLES.filter(({ x }) => x === 0)
  if (isThin('y') && sides.x >= SHORTEST_SIDE) return BOX_HANDLES.filter(({ y }) => y === 0)
  return BOX_HANDLES.filter(
    ({ x, y }) => (x !== 0 || sides.x >= SHORTEST_SIDE) && (y !== 0 || sides.y >= SHORTEST_SIDE),
  )
}

/** In the composition; null behind the camera. */
export function handlePoint(box: LayerBox, { x, y }: BoxHandle): Vec2 | null {
  const { centerLocal, size } = box
  return toComp(box, { x: centerLocal.x + (x * size.x) / 2, y: centerLocal.y + (y * size.y) / 2 })
}

/** The directions in which a box's own axes run in the composition, of unit length. */
export interface BoxAxes {
  x: Vec2
  y: Vec2
}

function unit({ x, y }: Vec2, fallback: Vec2): Vec2 {
  const length = Math.hypot(x, y)
  return length > 1e-9 ? { x: x / length, y: y / length } : fallback
}

export function boxAxes(box: LayerBox): BoxAxes {
  const { plane, matrix, centerLocal } = box
  const along = (step: Vec2): Vec2 => {
    const from = plane?.toComp(centerLocal)
    const to = plane?.toComp({ x: centerLocal.x + step.x, y: centerLocal.y + step.y })
    return from && to ? { x: to.x - from.x, y: to.y - from.y } : applyAffineLinear2D(matrix, step)
  }
  const x = { x: 1, y: 0 }
  const y = { x: 0, y: 1 }
  return { x: unit(along(x), x), y: unit(along(y), y) }
}

/** Where the handle pulls, as an angle in degrees. */
export function handleAngle(axes: BoxAxes, { x, y }: BoxHandle): number {
  const pull = { x: x * axes.x.x + y * axes.y.x, y: x * axes.x.y + y * axes.y.y }
  return (Math.atan2(pull.y, pull.x) * 180) / Math.PI
}
