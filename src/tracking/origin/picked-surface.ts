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

interface Surface {
  /** Any point of it. */
  point: Triple
  normal: Triple
}

interface PickedSurface extends Surface {
  /** The picked points that lie on it. Others were picked with them, such as those seen past its edge. */
  heldIds: ReadonlySet<number>
}

/** A solved point that can tell one depth from another. */
interface Witness {
  id: number
  position: Triple
  /** Of unit length, from the camera that saw it first. */
  ray: Triple
  /** Pixels by which it would be seen elsewhere on its last frame, were it one unit farther along the ray. */
  parallax: number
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

const toleranceOf = ({ averageError }: CameraTrack) => Math.max(MIN_TOLERANCE, TOLERANCE_IN_ERRORS * averageError)

/** How many pixels a point is seen off the surface. */
function strayOf({ point, normal }: Surface, { position, ray, parallax }: Witness): number {
  return Math.abs((parallax * vec3Dot(normal, vec3Sub(position, point))) / vec3Dot(normal, ray))
}

const knownWitnesses = new WeakMap<CameraTrack, readonly Witness[]>()

function witnessesOf(track: CameraTrack): readonly Witness[] {
  let witnesses = knownWitnesses.get(track)
  if (!witnesses) {
    const projectors = track.frames.map((_, index) => worldPointProjector(track, index))
    witnesses = track.points.flatMap(({ id, pos, first, last }): Witness[] => {
      const way = vec3Sub(pos, track.frames[first]!.center)
      const [from, to] = [pos, vec3Add(pos, vec3Scale(way, 1e-3))].map(projectors[last]!)
      const move = from && to ? Math.hypot(to.x - from.x, to.y - from.y) / 1e-3 : 0
      const parallax = move / vec3Length(way)
      return move > toleranceOf(track) ? [{ id, position: pos, ray: vec3Normalize(way), parallax }] : []
    })
    knownWitnesses.set(track, witnesses)
  }
  return witnesses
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

function heldBy(surface: Surface, picked: readonly Witness[], tolerance: number): Witness[] {
  return picked.filter((one) => strayOf(surface, one) < PICKED_TOLERANCE * tolerance)
}

/** Of the planes through three voters, that which most of them lie on, and the picked ones nearly. Null without one. */
function electSurface(voters: readonly Witness[], ids: ReadonlySet<number>, tolerance: number): Surface | null {
  const picked = voters.filter(({ id }) => ids.has(id))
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
        const held = heldBy(surface, picked, tolerance).length
        if (held < (2 / 3) * Math.min(ids.size, VOTERS)) continue
        elected = surface
        most = votes
      }
    }
  }
  return elected
}

/** The surface that picked points and those around them lie on. Null when most of the others lie elsewhere. */
export function findPickedSurface(track: CameraTrack, ids: ReadonlySet<number>, middle: Triple): PickedSurface | null {
  const tolerance = toleranceOf(track)
  const witnesses = witnessesOf(track)
  const distances = new Map(witnesses.map((one) => [one, vec3Distance(one.position, middle)]))
  const nearest = witnesses.toSorted((a, b) => distances.get(a)! - distances.get(b)!)
  const isPicked = ({ id }: Witness) => ids.has(id)
  const voters = [...nearest.filter(isPicked), ...nearest.filter((one) => !isPicked(one))].slice(0, VOTERS)
  let surface = electSurface(voters, ids, tolerance)
  const reach = Math.max(...voters.map((one) => distances.get(one)!))
  for (let pass = 0; surface && pass < REFITS; pass++) {
    const known: Surface = surface
    const limit = reach * Math.min(MAX_REACH, REACH_STEP ** pass)
    const agreeing = witnesses.filter((one) => distances.get(one)! <= limit && strayOf(known, one) < tolerance)
    if (agreeing.length < 3) break
    surface = fitSurface(agreeing, known)
  }
  if (!surface) return null
  return { ...surface, heldIds: new Set(heldBy(surface, witnesses.filter(isPicked), tolerance).map(({ id }) => id)) }
}
