import { isSameValue } from '../../base/same-value.ts'
import type { EvaluatedParams } from '../records/evaluated-types.ts'
import { numberParam } from '../records/number-param.ts'
import { isVec2, isVec3 } from '../records/value-predicates.ts'
import type { Contour, PathValue, PathVertex, PropertyValue, Vec2 } from '../records/value-types.ts'
import { contourCubics, cubicsToVertices, subCurve } from './bezier.ts'
import { withWholeEdges } from './contour-start.ts'
import { holeContours } from './hole-contours.ts'
import { offsetPath } from './offset-path.ts'
import { listContours, rebuildPath } from './path-model.ts'
import { roundPathCorners } from './round-corners.ts'
import { swigglePath } from './swiggle.ts'
import { wavePath } from './wave-path.ts'

// Every effect answers the very same path when it has nothing to do.

type ParamReader = (id: string, fallback: number) => number
type PathEffect = (path: PathValue, read: ParamReader, params: EvaluatedParams) => PathValue

const PATH_EFFECTS: ReadonlyMap<string, PathEffect> = new Map<string, PathEffect>([
  ['inflate', (path, read) => withWholeEdges(path, (whole) => inflatePath(whole, read('amount', 0)))],
  [
    'offset-path',
    (path, read) =>
      offsetPath(
        path,
        read('amount', 0),
        read('miterLimit', 4),
        read('copies', 1),
        read('copyOffset', 0),
        read('union', 1) > 0.5,
      ),
  ],
  [
    'swiggle',
    (path, read) =>
      swigglePath(path, {
        amount: read('amount', 0),
        detail: read('detail', 3),
        phase: read('phase', 0),
        seed: read('seed', 0),
        hasCorners: read('points', 0) > 0.5,
      }),
  ],
  [
    'wave-path',
    (path, read) =>
      wavePath(path, {
        amount: read('amount', 0),
        wavelength: read('wavelength', 40),
        shape: Math.round(read('shape', 0)),
        phase: read('phase', 0),
        hasCorners: read('points', 0) > 0.5,
      }),
  ],
  ['twist', (path, read, params) => twistPath(path, read('angle', 0), twistCenter(params['center']))],
  ['round-corners', (path, read) => withWholeEdges(path, (whole) => roundPathCorners(whole, read('radius', 0)))],
])

/** Whether an effect changes the outline of a layer. */
export function isPathEffect(effectId: string): boolean {
  return PATH_EFFECTS.has(effectId)
}

interface AppliedEffect {
  params: EvaluatedParams
  result: PathValue
}

/** What each effect last made of a path. Most paths and settings are the same in the next frame. */
const applied = new WeakMap<PathValue, Map<string, AppliedEffect>>()

/** The outline after one effect of the category "Paths"; other effects leave it as it is. */
export function applyPathEffect(path: PathValue, effectId: string, params: EvaluatedParams): PathValue {
  const effect = PATH_EFFECTS.get(effectId)
  if (!effect) return path
  let known = applied.get(path)
  if (!known) applied.set(path, (known = new Map<string, AppliedEffect>()))
  const before = known.get(effectId)
  if (before && isSameValue(before.params, params)) return before.result
  const result = effect(path, (id, fallback) => numberParam(params, id, fallback), params)
  known.set(effectId, { params, result })
  return result
}

function twistCenter(value: PropertyValue | undefined): Vec2 {
  if (!(isVec2(value) || isVec3(value)) || !Number.isFinite(value.x)) return { x: 0, y: 0 }
  return { x: value.x, y: Number.isFinite(value.y) ? value.y : 0 }
}

/** The path with the vertices of each contour replaced. */
function mapContours(
  path: PathValue,
  mapping: (vertices: readonly PathVertex[], closed: boolean, index: number) => readonly PathVertex[],
): PathValue {
  const contours = listContours(path).map(({ closed, vertices }, index) => ({
    closed,
    vertices: mapping(vertices, closed, index),
  }))
  return rebuildPath(path, contours)
}

function meanAnchor(vertices: readonly PathVertex[]): Vec2 {
  let x = 0
  let y = 0
  for (const { p } of vertices) {
    x += p.x / vertices.length
    y += p.y / vertices.length
  }
  return { x, y }
}

/** Bulges the segments away from the middle of their contour, or pinches them towards it. */
function inflatePath(path: PathValue, amount: number): PathValue {
  const strength = amount / 100
  if (Math.abs(strength) < 1e-6) return path
  const kept = Math.max(0, 1 - Math.abs(strength))
  const holes = holeContours(path)
  return mapContours(path, (vertices, _, index) => {
    if (vertices.length < 2) return vertices
    const center = meanAnchor(vertices)
    const push = holes.has(index) ? -strength : strength
    return vertices.map((vertex) => {
      const x = (vertex.p.x - center.x) * push
      const y = (vertex.p.y - center.y) * push
      return {
        p: vertex.p,
        in: { x: vertex.in.x * kept + x, y: vertex.in.y * kept + y },
        out: { x: vertex.out.x * kept + x, y: vertex.out.y * kept + y },
      }
    })
  })
}

function farthestHandle(path: PathValue, center: Vec2): number {
  let farthest = 1e-4
  for (const { vertices } of listContours(path)) {
    for (const { p, in: before, out } of vertices) {
      const x = p.x - center.x
      const y = p.y - center.y
      farthest = Math.max(farthest, Math.hypot(x, y), Math.hypot(x + before.x, y + before.y))
      farthest = Math.max(farthest, Math.hypot(x + out.x, y + out.y))
    }
  }
  return farthest
}

/** Each segment cut into pieces of equal parameter span. */
function subdivideContour(contour: Contour, pieces: number): PathVertex[] {
  const cubics = contourCubics(contour).flatMap((cubic) =>
    Array.from({ length: pieces }, (_, k) => subCurve(cubic, k / pieces, (k + 1) / pieces)),
  )
  return cubicsToVertices(cubics, contour.closed)
}

/** Enough for ten turns, where the angle's control ends. */
const MAX_TWIST_PIECES = 128

/** Turns points about the centre, the more the farther they are; the farthest turn by the whole angle. */
function twistPath(path: PathValue, angle: number, center: Vec2): PathValue {
  if (Math.abs(angle) < 1e-6) return path
  const turnPerPixel = (angle * Math.PI) / 180 / farthestHandle(path, center)
  const pieces = Math.min(MAX_TWIST_PIECES, Math.max(4, Math.ceil(Math.abs(angle) / 30) + 3))
  const twistVertex = (vertex: PathVertex): PathVertex => {
    const x = vertex.p.x - center.x
    const y = vertex.p.y - center.y
    const distance = Math.hypot(x, y)
    const sin = Math.sin(distance * turnPerPixel)
    const cos = Math.cos(distance * turnPerPixel)
    const turnedX = x * cos - y * sin
    const turnedY = x * sin + y * cos
    const twistHandle = (handle: Vec2): Vec2 => {
      // The part of the handle that leads outwards also turns farther.
      const shift = distance < 1e-9 ? 0 : (turnPerPixel * (x * handle.x + y * handle.y)) / distance
      return {
        x: handle.x * cos - handle.y * sin - turnedY * shift,
        y: handle.x * sin + handle.y * cos + turnedX * shift,
      }
    }
    return {
      p: { x: center.x + turnedX, y: center.y + turnedY },
      in: twistHandle(vertex.in),
      out: twistHandle(vertex.out),
    }
  }
  return mapContours(path, (vertices, closed) =>
    vertices.length < 2 ? vertices : subdivideContour({ closed, vertices }, pieces).map(twistVertex),
  )
}
