import type { CameraTrack, Triple } from '../../document/records/tracking-types.ts'
import { symmetricEigen } from '../camera-solver/math/decompositions.ts'
import {
  mat3OuterSum,
  vec3Add,
  vec3Cross,
  vec3Distance,
  vec3Dot,
  vec3Length,
  vec3Normalize,
  vec3Scale,
  vec3Sub,
} from '../camera-solver/math/three-space.ts'
import { worldPointProjector } from './solve-projection.ts'

// A few picked points tell poorly how a surface lies, as each is some pixels off. Those around them know it well.

export interface Surface {
  /** Any point of it. */
  point: Triple
  normal: Triple
}

/** A solved point that can tell one depth from another. */
interface Witness {
  position: Triple
  /** Of unit length, from the camera to it. */
  ray: Triple
  /** Pixels by which it would be seen elsewhere on its first or last frame, were it one unit deeper. */
  parallax: number
  /** From the middle of the picked points. */
  distance: number
  isPicked: boolean
}

/** Of the nearest points, so many have a say, and from so many planes are tried. */
const VOTERS = 48
const TRIED = 16
/** How far around the voters points still count, as a multiple of their reach. */
const MAX_REACH = 4
const REACH_STEP = 1.5
const REFITS = 8
/** In mean errors of the solve, and at least in pixels. Features creep by more than what their own errors tell. */
const TOLERANCE_IN_ERRORS = 10
const MIN_TOLERANCE = 0.5
/** As a multiple of the others': less would leave users to their unlucky picks, more would miss a book on a table. */
const PICKED_TOLERANCE = 3

/** How many pixels a point is seen off the surface. */
function strayOf({ point, normal }: Surface, { position, ray, parallax }: Witness): number {
  return Math.abs((parallax * vec3Dot(normal, vec3Sub(position, point))) / vec3Dot(normal, ray))
}

function findWitnesses(track: CameraTrack, picked: ReadonlySet<number>, middle: Triple, frame: number): Witness[] {
  const { center } = track.frames[frame]!
  const projectors = track.frames.map((_, index) => worldPointProjector(track, index))
  return track.points.map(({ id, pos, first, last }) => {
    const way = vec3Sub(pos, center)
    const deeper = vec3Add(pos, vec3Scale(way, 1e-3))
    const moves = [first, last].map((index) => {
      const [from, to] = [projectors[index]!(pos), projectors[index]!(deeper)]
      return from && to ? Math.hypot(to.x - from.x, to.y - from.y) : 0
    })
    return {
      position: pos,
      ray: vec3Normalize(way),
      parallax: Math.max(...moves) / (1e-3 * vec3Length(way)),
      distance: vec3Distance(pos, middle),
      isPicked: picked.has(id),
    }
  })
}

/** Each point counts by how far an error of the surface would move it in the picture. */
function fitSurface(witnesses: readonly Witness[], { normal }: Surface): Surface {
  const weights = witnesses.map(({ parallax, ray }) => (parallax / vec3Dot(normal, ray)) ** 2)
  const weighted = (vectors: readonly Triple[]) => vectors.map((vector, index) => vec3Scale(vector, weights[index]!))
  const positions = witnesses.map(({ position }) => position)
  const total = weights.reduce((sum, weight) => sum + weight, 0)
  const point = vec3Scale(weighted(positions).reduce(vec3Add), 1 / total)
  const offsets = positions.map((position) => vec3Sub(position, point))
  return { point, normal: symmetricEigen(mat3OuterSum(weighted(offsets), offsets)).vectors[0] }
}

/** Of the planes through three voters, that which most of them lie on, and the picked ones nearly. Null without one. */
function electSurface(voters: readonly Witness[], tolerance: number): Surface | null {
  const picked = voters.filter(({ isPicked }) => isPicked)
  const tried = voters.filter((_, index) => index % Math.ceil(voters.length / TRIED) === 0)
  let elected: Surface | null = null
  let most = voters.length / 2
  for (const [i, { position: point }] of tried.entries()) {
    for (const [j, second] of tried.slice(i + 1).entries()) {
      for (const third of tried.slice(i + j + 2)) {
        const normal = vec3Cross(vec3Sub(second.position, point), vec3Sub(third.position, point))
        const surface = { point, normal }
        const votes = voters.filter((voter) => strayOf(surface, voter) < tolerance).length
        if (votes <= most) continue
        const missed = picked.filter((voter) => !(strayOf(surface, voter) < PICKED_TOLERANCE * tolerance)).length
        if (missed > picked.length / 3) continue
        elected = surface
        most = votes
      }
    }
  }
  return elected
}

/** The surface that picked points and those around them lie on. Null when most of the others lie elsewhere. */
export function findPickedSurface(
  track: CameraTrack,
  picked: ReadonlySet<number>,
  middle: Triple,
  frame: number,
): Surface | null {
  const tolerance = Math.max(MIN_TOLERANCE, TOLERANCE_IN_ERRORS * track.averageError)
  const witnesses = findWitnesses(track, picked, middle, frame)
    .filter(({ parallax, position }) => parallax * vec3Distance(position, track.frames[frame]!.center) > tolerance)
    .sort((a, b) => Number(b.isPicked) - Number(a.isPicked) || a.distance - b.distance)
  const voters = witnesses.slice(0, VOTERS)
  let surface = electSurface(voters, tolerance)
  if (!surface) return null
  const reach = Math.max(...voters.map(({ distance }) => distance))
  for (let pass = 0; pass < REFITS; pass++) {
    const share = Math.min(MAX_REACH, REACH_STEP ** pass)
    const agreeing = witnesses.filter(
      (witness) => witness.distance <= share * reach && strayOf(surface!, witness) < tolerance,
    )
    surface = fitSurface(agreeing, surface)
  }
  return surface
}
