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

/** Pixels: so near to a corner, the waves begin to turn. */
const CORNER_REACH = 8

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
  /** The direction of each edge, in radians. */
  angles: number[]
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
  return total >= 1e-6 ? { points, lengths, angles: edgeAngles(points, closed), total, closed } : null
}

/** Edges without a length go on in the direction of the one before. */
function edgeAngles(points: readonly Vec2[], closed: boolean): number[] {
  const angles: number[] = []
  for (let i = 0; i < points.length - (closed ? 0 : 1); i++) {
    const from = points[i]!
    const to = points[(i + 1) % points.length]!
    const isPoint = Math.hypot(to.x - from.x, to.y - from.y) < 1e-9
    angles.push(isPoint ? (angles.at(-1) ?? 0) : Math.atan2(to.y - from.y, to.x - from.x))
  }
  return angles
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
  const reach = Math.min(CORNER_REACH, track.total / positions.length / 2)
  let edge = 0
  const moved = positions.map((u) => {
    const length = u * track.total
    while (edge + 1 < track.points.length && track.lengths[edge + 1]! <= length) edge++
    return besideTrack(track, edge, length, { height: amount * waveHeight(u * cycles + phase, settings.shape), reach })
  })
  const isSmooth = settings.shape !== SQUARE && settings.shape !== TRIANGLE && settings.shape !== SAWTOOTH
  return isSmooth && !settings.hasCorners ? smoothVertices(moved, closed) : moved.map(({ x, y }) => cornerVertex(x, y))
}

/** The point at a length that lies on the given edge, moved to the side. */
function besideTrack(track: Track, edge: number, length: number, { height, reach }: { height: number; reach: number }) {
  const { points, lengths, angles } = track
  // Past the last point of an open line, its last edge gives the direction.
  const index = Math.min(edge, angles.length - 1)
  const from = points[index]!
  const to = points[(index + 1) % points.length]!
  const edgeLength = lengthOfEdge(track, index)
  const t = edgeLength > 1e-9 ? Math.min(1, (length - lengths[index]!) / edgeLength) : 0
  const angle = angleAround(track, index, length, reach)
  return {
    x: from.x + (to.x - from.x) * t - Math.sin(angle) * height,
    y: from.y + (to.y - from.y) * t + Math.cos(angle) * height,
  }
}

const lengthOfEdge = ({ lengths, total }: Track, edge: number) => (lengths[edge + 1] ?? total) - lengths[edge]!

/** The mean direction of the track near a length on the given edge, so that it turns evenly at corners. */
function angleAround(track: Track, edge: number, length: number, reach: number): number {
  const { angles, lengths, closed } = track
  const count = angles.length
  const before = length - lengths[edge]!
  let covered = 0
  let sum = 0
  for (const step of [-1, 1]) {
    let index = edge
    let turn = 0
    let left = reach
    let room = Math.max(0, step < 0 ? before : lengthOfEdge(track, edge) - before)
    for (;;) {
      const part = Math.min(left, room)
      covered += part
      sum += part * turn
      left -= part
      const next = closed ? (index + step + count) % count : index + step
      if (left < 1e-9 || next < 0 || next >= count) break
      turn += Math.atan2(Math.sin(angles[next]! - angles[index]!), Math.cos(angles[next]! - angles[index]!))
      index = next
      room = lengthOfEdge(track, index)
    }
  }
  return angles[edge]! + (covered > 0 ? sum / covered : 0)
}
