import type { Contour, PathValue, PathVertex, Vec2 } from '../records/value-types.ts'
import { contourCubics, controlPolygonLength, cubicPoint } from './bezier.ts'
import { contourArea, holeContours, isClosedShape } from './hole-contours.ts'
import { cornerVertex, listContours, rebuildPath } from './path-model.ts'
import { smoothVertices } from './swiggle.ts'

interface WaveSettings {
  /** Pixels. */
  amount: number
  wavelength: number
  /** 0 sine, 1 square, 2 triangle, 3 sawtooth. */
  shape: number
  /** Degrees. */
  phase: number
  hasCorners: boolean
}

const SQUARE = 1
const TRIANGLE = 2
const SAWTOOTH = 3

/** Moves the outline to and fro in even waves. */
export function wavePath(path: PathValue, settings: WaveSettings): PathValue {
  if (Math.abs(settings.amount) < 1e-6) return path
  const contours = listContours(path)
  const reversed = reversedContours(path, contours)
  const waved = contours.map((contour) => {
    const amount = reversed.has(contour) ? -settings.amount : settings.amount
    return { closed: contour.closed, vertices: waveContour(contour, amount, settings) ?? contour.vertices }
  })
  return rebuildPath(path, waved)
}

/** Those that run the other way round than the first, so that the same wave would point inwards on them. */
function reversedContours(path: PathValue, contours: readonly Contour[]): Set<Contour> {
  const shapes = contours.filter(isClosedShape)
  if (shapes.length < 2) return new Set()
  const holes = holeContours(path)
  const isHole = (contour: Contour) => holes.has(contours.indexOf(contour))
  const runsOutwards = (contour: Contour) => contourArea(contour) > 0 !== isHole(contour)
  const reference = runsOutwards(shapes.find((shape) => !isHole(shape)) ?? shapes[0]!)
  return new Set(shapes.filter((shape) => runsOutwards(shape) !== reference))
}

/** A contour as many short edges, with the length up to each point. */
interface Track {
  points: Vec2[]
  lengths: number[]
  total: number
  closed: boolean
}

function trackOf(contour: Contour): Track | null {
  const { closed, vertices } = contour
  const points: Vec2[] = []
  for (const cubic of contourCubics(contour)) {
    const steps = Math.min(256, Math.max(8, Math.ceil(controlPolygonLength(cubic) / 2)))
    for (let k = 0; k < steps; k++) points.push(cubicPoint(cubic, k / steps))
  }
  if (!closed) points.push(vertices[vertices.length - 1]!.p)
  const [first] = points
  if (!first || points.length < 2) return null
  const lengths: number[] = []
  let total = 0
  let previous = first
  for (const point of points) {
    total += Math.hypot(point.x - previous.x, point.y - previous.y)
    lengths.push(total)
    previous = point
  }
  if (closed) total += Math.hypot(first.x - previous.x, first.y - previous.y)
  return total >= 1e-6 ? { points, lengths, total, closed } : null
}

/** Where the wave gets a point, as fractions of the length in ascending order. */
function wavePositions(cycles: number, phase: number, { shape }: WaveSettings, closed: boolean): number[] {
  const perCycle = Math.min(16, Math.max(4, 4 * Math.floor(8000 / Math.max(1, cycles) / 4)))
  const step = 1 / Math.max(1e-6, cycles * perCycle)
  const positions: number[] = closed ? [] : [0, 1]
  const end = Math.ceil((cycles + phase) * perCycle)
  for (let k = Math.ceil(phase * perCycle); k < end; k++) {
    const u = (k / perCycle - phase) / cycles
    if (u >= -1e-12 && u <= 1 + 1e-12) positions.push(Math.min(1, Math.max(0, u)))
  }
  if (shape === SQUARE || shape === SAWTOOTH) {
    const every = shape === SQUARE ? 0.5 : 1
    for (let j = Math.floor(phase / every) - 1; j <= Math.ceil((cycles + phase) / every) + 1; j++) {
      const u = (j * every - phase) / cycles
      if (u > 1e-9 && u < 1 - 1e-9) positions.push(u - 1e-4 * step, u + 1e-4 * step)
      // The jump at the start of a closed contour has its near side at the end.
      else if (closed && Math.abs(u) <= 1e-9) positions.push(1 - 1e-4 * step)
    }
  }
  positions.sort((a, b) => a - b)
  let last = -Infinity
  return positions.filter((u) => {
    if (u - last <= 1e-6 * step) return false
    last = u
    return true
  })
}

function waveHeight(position: number, shape: number): number {
  const f = position - Math.floor(position)
  if (shape === SQUARE) return f < 0.5 ? 1 : -1
  if (shape === TRIANGLE) return 1 - 4 * Math.abs(f - 0.5)
  return shape === SAWTOOTH ? 2 * f - 1 : Math.sin(2 * Math.PI * f)
}

function waveContour(contour: Contour, amount: number, settings: WaveSettings): PathVertex[] | null {
  const { closed, vertices } = contour
  const track = vertices.length < 2 ? null : trackOf(contour)
  if (!track) return null
  const wanted = track.total / Math.max(1, settings.wavelength)
  const cycles = Math.min(1000, closed ? Math.max(1, Math.round(wanted)) : Math.max(0.001, wanted))
  const phase = settings.phase / 360
  const positions = wavePositions(cycles, phase, settings, closed)
  if (positions.length < 2) return null
  let edge = 0
  const moved = positions.map((u) => {
    const length = u * track.total
    while (edge + 1 < track.points.length && track.lengths[edge + 1]! <= length) edge++
    return besideTrack(track, edge, length, amount * waveHeight(u * cycles + phase, settings.shape))
  })
  const isSmooth = settings.shape !== SQUARE && settings.shape !== TRIANGLE && settings.shape !== SAWTOOTH
  return isSmooth && !settings.hasCorners ? smoothVertices(moved, closed) : moved.map(({ x, y }) => cornerVertex(x, y))
}

/** The point at a length that lies on the given edge, moved to the side. */
function besideTrack({ points, lengths, total, closed }: Track, edge: number, length: number, height: number): Vec2 {
  const count = points.length
  // Past the last point of an open line, its last edge gives the direction.
  const index = closed ? edge : Math.min(edge, count - 2)
  const from = points[index]!
  const to = points[(index + 1) % count]!
  const edgeLength = (lengths[index + 1] ?? total) - lengths[index]!
  const t = edgeLength > 1e-9 ? Math.min(1, (length - lengths[index]!) / edgeLength) : 0
  let dx = to.x - from.x
  let dy = to.y - from.y
  if (Math.hypot(dx, dy) < 1e-9) {
    const before = points[closed ? (index + count - 1) % count : Math.max(0, index - 1)]!
    dx = to.x - before.x
    dy = to.y - before.y
  }
  const size = Math.hypot(dx, dy)
  const shift = size > 1e-9 ? height / size : 0
  return { x: from.x + (to.x - from.x) * t - dy * shift, y: from.y + (to.y - from.y) * t + dx * shift }
}
