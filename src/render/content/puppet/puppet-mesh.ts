import type { Steps } from '../../../base/cooperative-tasks.ts'
import type { Rect, Vec2 } from '../../../document/records/value-types.ts'
import { analyzeAlpha, clearBorder } from './analysis-grid.ts'
import { connectMesh } from './mesh-connectivity.ts'
import { traceMeshOutlines } from './mesh-outlines.ts'
import { triangulateShape } from './mesh-triangulation.ts'
import type { AlphaTest, PuppetMesh } from './puppet-types.ts'
import { planTriangleSizes } from './triangle-sizes.ts'

export interface PuppetMeshWishes {
  /** Everything that the layer shows lies in it. */
  bounds: Rect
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
  const grid = yield* analyzeAlpha(bounds, coreLevel, alphaAt)
  const border = 2 * grid.step
  const [right, bottom] = [(grid.columns - 1) * grid.step - border, (grid.rows - 1) * grid.step - border]
  const pins = wishes.pins.map(({ x, y }): Vec2 | null => {
    const pin = { x: x - grid.x, y: y - grid.y }
    return pin.x >= border && pin.y >= border && pin.x <= right && pin.y <= bottom ? pin : null
  })
  yield
  const held = pins.filter((pin) => pin !== null)
  const sizes = planTriangleSizes(grid, held, { triangles, coreLevel, regionArea: bounds.w * bounds.h })
  if (!sizes) return null
  clearBorder(grid)
  const outlines = yield* traceMeshOutlines(grid, sizes)
  if (!outlines) return null
  const shape = yield* triangulateShape({ grid, sizes, outlines, pins, triangles, coverage })
  const vertexCount = shape ? shape.verts.length / 2 : 0
  if (!shape || vertexCount < 3 || vertexCount > MOST_VERTICES) return null
  return yield* connectMesh(shape, grid, alphaAt, coverage)
}
