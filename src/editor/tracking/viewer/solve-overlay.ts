import type { CameraTrack } from '../../../document/records/tracking-types.ts'
import type { Vec2 } from '../../../document/records/value-types.ts'
import { vec3Add, vec3Scale } from '../../../tracking/camera-solver/math/three-space.ts'
import { fitOriginPlane, localAxesAtPoint, type PlaneInSpace } from '../../../tracking/origin/origin-plane.ts'
import {
  medianSolveDepth,
  projectSolvedPoints,
  solveFrameIndex,
  worldPointProjector,
} from '../../../tracking/origin/solve-projection.ts'
import { OVERLAY_HALO_COLOR } from '../../kit/tool-windows/overlay-style.ts'
import { shownFrameOf, shownSolveOf, type TrackingState } from '../session/tracking-state.ts'
import { strokeWith, traceCross } from './tracker-drawing.ts'
import { toView, type ViewerTransform } from './viewer-transform.ts'

const TRACKER_COLORS = ['#ff3366', '#00e5ff', '#b6ff00', '#ff8a00', '#e040ff', '#00ff99', '#ffe600', '#7070ff']
/** Outer radii of the disc's bands, which are light and dark in turn. */
const ORIGIN_DISC_BANDS = [1, 0.86, 0.72, 0.58, 0.44, 0.3, 0.16]
const BAND_COLORS = ['rgba(232, 44, 44, 0.55)', 'rgba(96, 6, 6, 0.55)']
const RING_POINTS = 56
/** In layout pixels. */
const MAX_DISC_RADIUS = 80

/** One of a solve's frames in the viewer. */
interface SolveView {
  context: CanvasRenderingContext2D
  view: ViewerTransform
  solve: CameraTrack
  index: number
  project: ReturnType<typeof worldPointProjector>
}

/** The features that an analysis follows, or the solved points with the surfaces that they make. */
export function drawCameraSolveOverlay(context: CanvasRenderingContext2D, view: ViewerTransform, state: TrackingState) {
  if (state.livePoints) return drawLiveTrackPoints(context, view, state.livePoints)
  const solve = shownSolveOf(state)
  const index = solve && solveFrameIndex(solve, shownFrameOf(state))
  if (!solve || index === null) return
  const shown = { context, view, solve, index, project: worldPointProjector(solve, index) }
  const { selectedPointIds, hoverPreviewIds } = state
  const chosen = selectedPointIds.length > 0 ? fitOriginPlane(solve, selectedPointIds, index) : solve.origin
  if (chosen) drawOriginDisc(shown, chosen, chosen.size)
  else for (const id of selectedPointIds) drawPointDisc(shown, id)
  const hovered = fitOriginPlane(solve, hoverPreviewIds, index)
  context.globalAlpha = 0.5
  if (hovered) drawOriginDisc(shown, hovered, hovered.size)
  drawSolvedPoints(shown, state)
}

function drawLiveTrackPoints(context: CanvasRenderingContext2D, view: ViewerTransform, points: Float32Array) {
  context.beginPath()
  for (let i = 0; i < points.length; i += 2)
    traceCross(context, toView(view, { x: points[i]!, y: points[i + 1]! }), 3.5)
  context.lineCap = 'round'
  strokeWith(context, OVERLAY_HALO_COLOR, 4)
  strokeWith(context, 'rgb(160, 160, 160)', 2.25)
}

/** In pixels of the source: nearer points are larger. */
function solvedPointMarkerSize(solve: CameraTrack, depth: number): number {
  return Math.min(40, Math.max(1.5, (6 * medianSolveDepth(solve)) / depth))
}

function drawSolvedPoints({ context, view, solve, index }: SolveView, state: TrackingState) {
  const selected = new Set(state.selectedPointIds)
  context.lineCap = 'square'
  for (const point of projectSolvedPoints(solve, solve.startFrame + index).sort((a, b) => b.z - a.z)) {
    const { x, y } = toView(view, point)
    const reach = 0.7 * solvedPointMarkerSize(solve, point.z) * view.scale
    const color = selected.has(point.id) ? '#ffffff' : TRACKER_COLORS[((point.id >>> 0) * 5) % TRACKER_COLORS.length]!
    const standsOut = selected.has(point.id) || point.id === state.hoveredPointId
    context.globalAlpha = standsOut ? 1 : selected.size > 0 ? 0.45 : 0.65
    context.beginPath()
    for (const side of [-reach, reach]) {
      context.moveTo(x - reach, y - side)
      context.lineTo(x + reach, y + side)
    }
    context.globalCompositeOperation = 'source-over'
    strokeWith(context, `color-mix(in oklch, ${color} 60%, black)`, 1.2 * reach)
    context.globalCompositeOperation = standsOut ? 'source-over' : 'overlay'
    strokeWith(context, color, 0.7 * reach)
  }
}

/** Keeps its size on the screen. */
function drawPointDisc(shown: SolveView, pointId: number) {
  const { solve, index, view, project } = shown
  const point = solve.points.find(({ id }) => id === pointId)
  const plane = point && localAxesAtPoint(solve, point, index)
  const depth = plane && project(plane.position)?.z
  if (!plane || !depth) return
  const sourceRadius = (5 * Math.max(3, solvedPointMarkerSize(solve, depth))) / view.scale
  drawOriginDisc(shown, plane, (sourceRadius * depth) / solve.frames[index]!.focal)
}

/** Null when a part of the ring comes too near the camera. */
function projectRing({ view, project }: SolveView, { position, axes }: PlaneInSpace, radius: number, depth: number) {
  const ring: Vec2[] = []
  for (let step = 0; step < RING_POINTS; step++) {
    const angleRadians = (2 * Math.PI * step) / RING_POINTS
    const direction = vec3Add(vec3Scale(axes[0], Math.cos(angleRadians)), vec3Scale(axes[1], Math.sin(angleRadians)))
    const seen = project(vec3Add(position, vec3Scale(direction, radius)))
    if (!seen || seen.z < 0.1 * depth) return null
    ring.push(toView(view, seen))
  }
  return ring
}

function drawOriginDisc(shown: SolveView, plane: PlaneInSpace, radius: number) {
  const { context, view, project } = shown
  const seen = project(plane.position)
  const rings = seen ? ORIGIN_DISC_BANDS.map((share) => projectRing(shown, plane, share * radius, seen.z)) : []
  const [rim] = rings
  if (!seen || !rim) return
  const center = toView(view, seen)
  const shrink = Math.min(
    1,
    MAX_DISC_RADIUS / Math.max(...rim.map(({ x, y }) => Math.hypot(x - center.x, y - center.y))),
  )
  const trace = (...outlines: (Vec2[] | null | undefined)[]) => {
    context.beginPath()
    for (const outline of outlines) {
      outline?.forEach(({ x, y }, index) =>
        context[index ? 'lineTo' : 'moveTo'](center.x + (x - center.x) * shrink, center.y + (y - center.y) * shrink),
      )
      context.closePath()
    }
  }
  rings.forEach((ring, band) => {
    trace(ring, rings[band + 1])
    context.fillStyle = BAND_COLORS[band % 2]!
    context.fill('evenodd')
  })
  trace(rim)
  context.lineJoin = 'round'
  strokeWith(context, 'rgba(70, 0, 0, 0.7)', 1)
}
