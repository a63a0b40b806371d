import { clipPolygon } from '../geometry/clip-polygon.ts'
import type { Affine2D } from '../records/geometry-types.ts'
import type { Layer } from '../records/layer-types.ts'
import { videoTrackingOf } from '../records/property-paths.ts'
import type { StabilizeSettings, Tracker, VideoTracking } from '../records/tracking-types.ts'
import type { Vec2 } from '../records/value-types.ts'
import type { EvaluationContext } from './evaluation-context.ts'
import { shownFilmFrame } from './time-remap.ts'
import { centeredSourcePoint, okTrackedFrames, trackedPlaceAt, trackerPairAt } from './tracker-samples.ts'

function trackerWithId(tracking: VideoTracking, id: string | null): Tracker | undefined {
  return id === null ? undefined : tracking.trackers.find((tracker) => tracker.id === id)
}

/** The trackers that the kind of stabilisation reads, besides the one for the position. */
function turningTrackers(tracking: VideoTracking, settings: StabilizeSettings) {
  const { type, rotationTrackerId, scaleTrackerId } = settings
  const rotation = type === 'position' ? undefined : trackerWithId(tracking, rotationTrackerId)
  const scale = type === 'position-rotation-scale' ? trackerWithId(tracking, scaleTrackerId) : undefined
  return { rotation, scale }
}

/** How the line from one tracker to another has to turn and grow from a frame to look as in the reference frame. */
function lineChange(primary: Tracker, other: Tracker | undefined, frame: number, reference: number) {
  if (!other || other === primary || okTrackedFrames(other).length === 0) return null
  const { line: now } = trackerPairAt(primary, other, frame)
  const { line: wanted } = trackerPairAt(primary, other, reference)
  const length = Math.hypot(now.x, now.y)
  const wantedLength = Math.hypot(wanted.x, wanted.y)
  if (length <= 1e-6 || wantedLength <= 1e-6) return null
  return { angle: Math.atan2(wanted.y, wanted.x) - Math.atan2(now.y, now.x), scale: wantedLength / length }
}

/** The matrix that carries what is seen in a frame to where it was in the reference frame. */
function stabilizationMotion(
  tracking: VideoTracking,
  settings: StabilizeSettings,
  positionTracker: Tracker,
  frame: number,
): Affine2D {
  const { referenceFrame, axes } = settings
  const { rotation, scale = rotation } = turningTrackers(tracking, settings)
  const placeIn = (shown: number) => centeredSourcePoint(tracking, trackedPlaceAt(tracking, positionTracker, shown))
  const now = placeIn(frame)
  const wanted = placeIn(referenceFrame)
  const angle = lineChange(positionTracker, rotation, frame, referenceFrame)?.angle ?? 0
  const isScaled = settings.type === 'position-rotation-scale'
  const factor = (isScaled && lineChange(positionTracker, scale, frame, referenceFrame)?.scale) || 1
  const cos = Math.cos(angle) * factor
  const sin = Math.sin(angle) * factor
  return [
    cos,
    sin,
    -sin,
    cos,
    axes === 'vertical' ? 0 : wanted.x - (cos * now.x - sin * now.y),
    axes === 'horizontal' ? 0 : wanted.y - (sin * now.x + cos * now.y),
  ]
}

interface Stabilization {
  tracking: VideoTracking
  settings: StabilizeSettings
  positionTracker: Tracker
}

/** Null unless the layer is a video that is being stabilised by a tracker with samples. */
function stabilizationOf(layer: Layer): Stabilization | null {
  const tracking = videoTrackingOf(layer)
  const settings = tracking?.stabilize
  const positionTracker = settings?.enabled && trackerWithId(tracking!, settings.positionTrackerId)
  if (!positionTracker || okTrackedFrames(positionTracker).length === 0) return null
  return { tracking: tracking!, settings, positionTracker }
}

/** Changes only with the picture that the video shows. */
export function stabilizationMotionAt(layer: Layer, t: number, context: EvaluationContext): Affine2D | null {
  const found = stabilizationOf(layer)
  if (!found) return null
  const { tracking, settings, positionTracker } = found
  return stabilizationMotion(tracking, settings, positionTracker, shownFilmFrame(layer, tracking, t, context))
}

/** The matrix moved from doing nothing towards its full effect. */
export function weakenMatrix(matrix: Affine2D, strength: number): Affine2D {
  if (strength >= 1) return matrix
  const [a, b, c, d, e, f] = matrix
  return [1 + (a - 1) * strength, b * strength, c * strength, 1 + (d - 1) * strength, e * strength, f * strength]
}

export function hasStabilizeScaleToFit(layer: Layer): boolean {
  const settings = videoTrackingOf(layer)?.stabilize
  return settings?.enabled === true && settings.scaleToFit === true
}

/** The zoom that hides the moving edges of a stabilised video, and the point that it brings to the middle. */
interface StabilizationFit {
  scale: number
  /** In source pixels from the middle of the picture. */
  center: Vec2
}

const MAX_ZOOM = 8
const NO_FIT: StabilizationFit = { scale: 1, center: { x: 0, y: 0 } }
const LARGEST_FIT: StabilizationFit = { scale: MAX_ZOOM, center: { x: 0, y: 0 } }
const MAX_KEPT_STRENGTHS = 32

const fits = new WeakMap<VideoTracking, Map<number, StabilizationFit>>()

export function stabilizationFit(layer: Layer, strength = 1): StabilizationFit {
  const amount = Number.isFinite(strength) ? Math.min(1, Math.max(0, strength)) : 0
  const found = amount > 0 && hasStabilizeScaleToFit(layer) ? stabilizationOf(layer) : null
  if (!found) return NO_FIT
  const ofTracking = fits.get(found.tracking) ?? new Map<number, StabilizationFit>()
  fits.set(found.tracking, ofTracking)
  let fit = ofTracking.get(amount)
  if (!fit) {
    fit = findFit(found, amount)
    if (ofTracking.size >= MAX_KEPT_STRENGTHS) ofTracking.delete(ofTracking.keys().next().value!)
    ofTracking.set(amount, fit)
  }
  return fit
}

/** The inside of a line: the points whose product with the unit normal is at most the limit. */
interface HalfPlane {
  x: number
  y: number
  limit: number
}

function edgesOf(polygon: readonly Vec2[]): HalfPlane[] {
  const edges: HalfPlane[] = []
  for (const [i, from] of polygon.entries()) {
    const to = polygon[(i + 1) % polygon.length]!
    const length = Math.hypot(to.x - from.x, to.y - from.y)
    if (length < 1e-12) continue
    const x = (to.y - from.y) / length
    const y = (from.x - to.x) / length
    edges.push({ x, y, limit: x * from.x + y * from.y })
  }
  return edges
}

function clipToEdge(polygon: readonly Vec2[], { x, y, limit }: HalfPlane): Vec2[] {
  return clipPolygon(polygon, (point) => limit - x * point.x - y * point.y)
}

/** How far a square of half-size 1 reaches beyond its centre towards an edge. */
function reachOf(edge: HalfPlane): number {
  return Math.abs(edge.x) + Math.abs(edge.y)
}

/** Where the centre of a square of the given half-size may lie for the square to stay inside all edges. */
function feasibleCenters(region: readonly Vec2[], edges: readonly HalfPlane[], halfSize: number): readonly Vec2[] {
  let centers = region
  for (const edge of edges) {
    centers = clipToEdge(centers, { ...edge, limit: edge.limit - halfSize * reachOf(edge) })
    if (centers.length === 0) break
  }
  return centers
}

function findFit({ tracking, settings, positionTracker }: Stabilization, strength: number): StabilizationFit {
  const halfWidth = (tracking.sourceSize?.x ?? 0) / 2
  const halfHeight = (tracking.sourceSize?.y ?? 0) / 2
  if (!(halfWidth > 0 && halfHeight > 0 && Number.isFinite(halfWidth * halfHeight))) return NO_FIT
  const { rotation, scale } = turningTrackers(tracking, settings)
  const frames = [positionTracker, rotation, scale].flatMap((tracker) => (tracker ? okTrackedFrames(tracker) : []))
  const [first, last] = [frames.reduce((a, b) => Math.min(a, b)), frames.reduce((a, b) => Math.max(a, b))]
  let region: Vec2[] | null = null
  for (let frame = first; frame <= last; frame++) {
    const matrix = weakenMatrix(stabilizationMotion(tracking, settings, positionTracker, frame), strength)
    const corners = movedFrame(matrix, halfWidth, halfHeight)
    if (!corners) return LARGEST_FIT
    region = region ? edgesOf(corners).reduce(clipToEdge, region) : corners
    if (region.length < 3) return LARGEST_FIT
  }
  if (!region) return NO_FIT
  const { halfSize, center } = largestSquare(region)
  const zoom = Math.min(MAX_ZOOM, 1 / Math.max(halfSize, 1e-12))
  return { scale: zoom, center: { x: center.x * halfWidth, y: center.y * halfHeight } }
}

/** The corners of the picture where the matrix takes them, in halves of the picture's size; null when degenerate. */
function movedFrame(matrix: Affine2D, halfWidth: number, halfHeight: number): Vec2[] | null {
  const [a, b, c, d, e, f] = matrix
  if (!matrix.every(Number.isFinite) || a * d - b * c < 1e-9) return null
  const corner = (x: number, y: number): Vec2 => ({
    x: (a * x * halfWidth + c * y * halfHeight + e) / halfWidth,
    y: (b * x * halfWidth + d * y * halfHeight + f) / halfHeight,
  })
  return [corner(-1, -1), corner(1, -1), corner(1, 1), corner(-1, 1)]
}

/** The largest upright square, up to half-size 1, within a convex region. */
function largestSquare(region: readonly Vec2[]): { halfSize: number; center: Vec2 } {
  const edges = edgesOf(region)
  let halfSize = 1
  let centers = feasibleCenters(region, edges, 1)
  if (centers.length === 0) {
    halfSize = 0
    centers = region
    let tooLarge = 1
    for (let step = 0; step < 40; step++) {
      const middle = (halfSize + tooLarge) / 2
      const found = feasibleCenters(region, edges, middle)
      if (found.length === 0) tooLarge = middle
      else [halfSize, centers] = [middle, found]
    }
  }
  const xs = centers.map(({ x }) => x)
  const ys = centers.map(({ y }) => y)
  const middle = { x: (Math.min(...xs) + Math.max(...xs)) / 2, y: (Math.min(...ys) + Math.max(...ys)) / 2 }
  const fits = edges.every(
    (edge) => edge.x * middle.x + edge.y * middle.y + halfSize * reachOf(edge) <= edge.limit + 1e-10,
  )
  if (fits) return { halfSize, center: middle }
  const mean = (values: readonly number[]) => values.reduce((sum, value) => sum + value, 0) / values.length
  return { halfSize, center: { x: mean(xs), y: mean(ys) } }
}
