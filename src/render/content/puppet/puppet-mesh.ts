import type { Steps } from '../../../base/cooperative-tasks.ts'
import type { Rect, Vec2 } from '../../../document/records/value-types.ts'
import { analyzeAlpha, clearBorder, type GridNodes, nodesWithin, planNodes } from './analysis-grid.ts'
import { connectMesh } from './mesh-connectivity.ts'
import { traceMeshOutlines } from './mesh-outlines.ts'
import { triangulateShape } from './mesh-triangulation.ts'
import type { AlphaTest, PuppetMesh } from './puppet-types.ts'
import { planTriangleSizes } from './triangle-sizes.ts'

export interface PuppetMeshWishes {
  /** Everything that the layer shows lies in it. It decides how finely the layer is looked at. */
  bounds: Rect
  /** The part of it where anything shows; null when nothing does. Saves looking at the rest. */
  visible?: Rect | null
  /** About how many there should be, from 4 to 2000. */
  triangles: number
  /** Where the pins hold the undeformed layer. */
  pins: readonly Vec2[]
  alphaAt: AlphaTest
  /** How far the mesh reaches beyond the shape. */
  expansion?: number
  /** A region round the mesh that moves along with it. */
  coverage?: Rect | null
}

/** So far the mesh always reaches, for smooth edges. */
const LEAST_MARGIN = 0.25
const MOST_VERTICES = 65535

/** A mesh that follows the outline of what the layer shows. Null when there is nothing to bend. */
export function* buildPuppetMesh(wishes: PuppetMeshWishes): Steps<PuppetMesh | null> {
  const { bounds, alphaAt, expansion = 0, coverage = null } = wishes
  if (!(bounds.w > 0.5 && bounds.h > 0.5)) return null
  const coreLevel = Number.isFinite(expansion) ? Math.max(LEAST_MARGIN, expansion) : LEAST_MARGIN
  const triangles = Math.min(2000, Math.max(4, wishes.triangles))
  const nodes = planNodes(bounds, coreLevel)
  const held = wishes.pins.filter((pin) => isWithin(nodes, pin))
  const visible = wishes.visible === undefined ? bounds : wishes.visible
  const discs = largestDisc(bounds, triangles, nodes.step)
  const window = nodesWithin(nodes, regionAround(visible, held, discs) ?? bounds, coreLevel)
  const grid = yield* analyzeAlpha(window, bounds, alphaAt)
  const placed = new Map(held.map((pin) => [pin, { x: pin.x - grid.x, y: pin.y - grid.y }]))
  const pins = wishes.pins.map((pin) => placed.get(pin) ?? null)
  yield
  const sizes = planTriangleSizes(grid, [...placed.values()], { triangles, coreLevel, regionArea: bounds.w * bounds.h })
  if (!sizes) return null
  clearBorder(grid)
  const outlines = yield* traceMeshOutlines(grid, sizes)
  if (!outlines) return null
  const shape = yield* triangulateShape({ grid, sizes, outlines, pins, triangles, coverage })
  const vertexCount = shape ? shape.verts.length / 2 : 0
  if (!shape || vertexCount < 3 || vertexCount > MOST_VERTICES) return null
  return yield* connectMesh(shape, grid, alphaAt, coverage)
}

/** Pins at the very border, and those without a place, hold nothing. */
function isWithin({ x, y, step, columns, rows }: GridNodes, pin: Vec2): boolean {
  const border = 2 * step
  const [right, bottom] = [x + (columns - 1) * step - border, y + (rows - 1) * step - border]
  return pin.x >= x + border && pin.y >= y + border && pin.x <= right && pin.y <= bottom
}

/** The greatest radius that a pin beside the shape can have. */
function largestDisc({ w, h }: Rect, triangles: number, step: number): number {
  return Math.max(2 * step, 0.5 * Math.sqrt((4 * w * h) / (Math.sqrt(3) * triangles)))
}

function regionAround(visible: Rect | null, pins: readonly Vec2[], radius: number): Rect | null {
  const boxes = pins.map(({ x, y }): Rect => ({ x: x - radius, y: y - radius, w: 2 * radius, h: 2 * radius }))
  if (visible) boxes.push(visible)
  if (boxes.length === 0) return null
  const [x, y] = [Math.min(...boxes.map((box) => box.x)), Math.min(...boxes.map((box) => box.y))]
  const right = Math.max(...boxes.map((box) => box.x + box.w))
  return { x, y, w: right - x, h: Math.max(...boxes.map((box) => box.y + box.h)) - y }
}
