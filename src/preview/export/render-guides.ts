/*
 * Strokes the motion paths and bounding boxes of chosen layers onto a canvas that already holds a
 * picture. The layers are filtered first, then one transform maps composition coordinates to
 * output pixels, so the later steps work in composition units. Flat and 3D layers get their ways
 * from different functions, but both hand back the same record of line, dots and keys, which is
 * then painted in one manner. Line widths and marker sizes are multiples of one shared unit that
 * makes up for the output scale.
 */
import { interpolateSegment } from '../../document/evaluation/keyframe-interpolation.ts'
import { hasSpatialTangent } from '../../document/evaluation/spatial-curve.ts'
import { applyAffine2D } from '../../document/geometry/affine-2d.ts'
import { isLayerActiveAt } from '../../document/geometry/draw-rules.ts'
import { layerBox, type LayerBox } from '../../document/layers/layer-bounds.ts'
import { parentLayerMatrix2D } from '../../document/layers/layer-placement.ts'
import { isNonCameraLayer } from '../../document/layers/layers-in-parent.ts'
import { isWayTimed, motionPathSegments3D } from '../../document/layers/motion-paths.ts'
import { layerViewFrame } from '../../document/layers/view-frames.ts'
import type { Composition, Project } from '../../document/records/document-types.ts'
import type { Affine2D } from '../../document/records/geometry-types.ts'
import type { Layer } from '../../document/records/layer-types.ts'
import type { Keyframe } from '../../document/records/property-types.ts'
import { isSoloMuted } from '../../document/records/solo-and-lock.ts'
import { isLayer3D } from '../../document/records/three-d-switch.ts'
import type { Vec2, Vector } from '../../document/records/value-types.ts'

export interface RenderGuideOptions {
  boundingBoxes: boolean
  motionPaths: boolean
  /** The layers that get guides; all when absent. */
  layerIds?: readonly string[]
  colorOf: (layer: Layer) => string
  /** In percent. */
  size: number
}

/**
 * Width and height are those of the output in pixels, which may differ from the composition's own
 * size.
 */
interface GuidedFrame {
  comp: Composition
  project: Project
  time: number
  width: number
  height: number
}

type Context = OffscreenCanvasRenderingContext2D | CanvasRenderingContext2D

/**
 * Signs that pick a point on the box relative to its center: the four corners first, then the
 * middles of the four sides.
 */
const HANDLES = [
  [-1, -1],
  [1, -1],
  [1, 1],
  [-1, 1],
  [0, -1],
  [1, 0],
  [0, 1],
  [-1, 0],
] as const

/** Draws the ways and the boxes of layers over a finished frame. */
export function drawRenderGuides(context: Context, options: RenderGuideOptions, frame: GuidedFrame): void {
  const { comp, width, height, time } = frame
  const layers = guidedLayers(comp, time, options.layerIds)
  if (layers.length === 0) return
  const scaleX = width / comp.width
  const scaleY = height / comp.height
  // The length in composition units of one guide pixel. At 100 percent, a 1920x1080 composition
  // rendered at full size gives 1080 / 540 / 1 = 2 units, thus 2 output pixels. At a quarter size,
  // 270 / 540 is raised to 1 and divided by 0.25: 4 units, which is still 1 output pixel.
  const unit = ((Math.max(1, Math.min(width, height) / 540) / Math.min(scaleX, scaleY)) * options.size) / 100
  context.save()
  // This replaces whatever transform the context had instead of adding to it; the save before and
  // the restore after keep that from the caller.
  context.setTransform(scaleX, 0, 0, scaleY, 0, 0)
  context.lineJoin = 'round'
  context.lineCap = 'round'
  if (options.motionPaths)
    for (const layer of layers) drawMotionPath(context, layer, frame, unit, options.colorOf(layer))
  if (options.boundingBoxes) {
    for (const layer of layers) {
      drawBoundingBox(context, layerBox(comp, frame.project, layer, time), unit, options.colorOf(layer))
    }
  }
  context.restore()
}

function guidedLayers(comp: Composition, time: number, layerIds?: readonly string[]): Layer[] {
  // Only an absent list means all layers; an empty one yields no guides. An id without a layer
  // becomes undefined here and is dropped by the filter.
  const chosen = layerIds?.map((id) => comp.layers.find((layer) => layer.id === id)) ?? comp.layers
  return chosen.filter(
    (layer): layer is Layer =>
      layer !== undefined &&
      layer.props.type !== 'audio' &&
      layer.visible &&
      isNonCameraLayer(layer) &&
      !isSoloMuted(layer, comp.layers) &&
      isLayerActiveAt(layer, time),
  )
}

interface MotionPath {
  line: Path2D
  dots: readonly Vec2[]
  keys: readonly Vec2[]
}

function drawMotionPath(context: Context, layer: Layer, frame: GuidedFrame, unit: number, color: string) {
  const keys = layer.transform.position.keyframes as readonly Keyframe<Vector>[]
  // A single keyframe is a fixed place, so there is no way to draw.
  if (keys.length < 2) return
  const path = isLayer3D(layer) ? path3D(layer, keys, frame) : path2D(layer, keys, frame)
  if (!path) return
  const stroke = (style: string, width: number, opacity = 1) => {
    context.globalAlpha = opacity
    context.strokeStyle = style
    context.lineWidth = width * unit
    context.stroke(path.line)
    context.globalAlpha = 1
  }
  // The wider dark stroke goes first, so that it remains as an edge round the colored one on
  // bright and dark pictures alike.
  stroke('rgba(0,0,0,0.5)', 3)
  stroke(color, 1.25, 0.75)
  context.fillStyle = color
  for (const { x, y } of path.dots) {
    context.beginPath()
    context.arc(x, y, 1.6 * unit, 0, 2 * Math.PI)
    context.fill()
  }
  context.fillStyle = 'rgba(17,17,17,0.9)'
  context.strokeStyle = color
  context.lineWidth = 1.5 * unit
  const side = 7 * unit
  for (const { x, y } of path.keys) {
    context.fillRect(x - side / 2, y - side / 2, side, side)
    context.strokeRect(x - side / 2, y - side / 2, side, side)
  }
}

function path3D(layer: Layer, keys: readonly Keyframe<Vector>[], { comp, time }: GuidedFrame): MotionPath | null {
  const view = layerViewFrame(comp, layer, time)
  if (!view) return null
  // The endless window keeps every keyframe's time inside it, so the way isn't cut to a span round
  // the current time.
  const window = { winStart: -Infinity, winEnd: Infinity, fps: comp.fps, tolerance: 0.5 }
  const { runs, dots, keys: points } = motionPathSegments3D(view, keys, window)
  const line = new Path2D()
  for (const run of runs) {
    // Each run begins with its own moveTo, which leaves the gaps between runs open. A run of one
    // point has no length and is skipped.
    if (run.length > 1) run.forEach(({ x, y }, index) => (index === 0 ? line.moveTo(x, y) : line.lineTo(x, y)))
  }
  // A key without a point becomes an empty list, which flatMap removes, so no marker is drawn for
  // it.
  return { line, dots, keys: points.flatMap((key) => key?.point ?? []) }
}

function path2D(layer: Layer, keys: readonly Keyframe<Vector>[], { comp, time }: GuidedFrame): MotionPath {
  // The parent's matrix is taken once, at the time of the frame. The whole way is therefore shown
  // as the parent stands now, not as it stood at each keyframe.
  const matrix = parentLayerMatrix2D(comp, layer, time)
  const place = (point: Vector) => applyAffine2D(matrix, point)
  const line = new Path2D()
  const dots: Vec2[] = []
  let hasBegun = false
  for (let index = 1; index < keys.length; index++) {
    const [a, b] = [keys[index - 1]!, keys[index]!]
    const duration = b.time - a.time
    if (duration <= 0) continue
    if (!hasBegun) line.moveTo(...coordinates(place(a.value)))
    hasBegun = true
    // One second at 30 fps makes 30 frames and so 29 dots between the keys, at 1/30 to 29/30 of
    // the way. A segment shorter than half a frame rounds to 0 and gets no dots, so nothing is
    // divided by zero.
    const frames = Math.round(duration * comp.fps)
    const places = Array.from({ length: Math.max(0, frames - 1) }, (_, index) =>
      place(interpolateSegment(a, b, (index + 1) / frames) as Vector),
    )
    dots.push(...places)
    // A way-timed segment is drawn as straight pieces through its dots; any other can be given to
    // the canvas as one exact line or curve.
    if (isWayTimed(a, b)) for (const each of [...places, place(b.value)]) line.lineTo(...coordinates(each))
    else addSegment(line, a, b, matrix)
  }
  return { line, dots, keys: keys.map(({ value }) => place(value)) }
}

const coordinates = ({ x, y }: Vec2): [number, number] => [x, y]

function addSegment(line: Path2D, a: Keyframe<Vector>, b: Keyframe<Vector>, matrix: Affine2D) {
  const { spatialOut: out } = a
  const { spatialIn: into } = b
  const end = coordinates(applyAffine2D(matrix, b.value))
  if (!hasSpatialTangent(out) && !hasSpatialTangent(into)) return line.lineTo(...end)
  // Tangents are offsets from the keyframe's value, so they are added before the matrix is
  // applied: (100, 50) with a tangent of (20, -10) gives the control point (120, 40). A missing
  // tangent leaves the control point on the key itself.
  const control = (value: Vector, tangent: Vector | undefined) =>
    coordinates(applyAffine2D(matrix, { x: value.x + (tangent?.x ?? 0), y: value.y + (tangent?.y ?? 0) }))
  line.bezierCurveTo(...control(a.value, out), ...control(b.value, into), ...end)
}

function drawBoundingBox(context: Context, box: LayerBox, unit: number, color: string) {
  const outline = box.outline ?? box.corners
  if (outline.length < 2) return
  context.strokeStyle = color
  context.fillStyle = color
  context.lineWidth = 1.5 * unit
  context.beginPath()
  outline.forEach(({ x, y }, index) => (index === 0 ? context.moveTo(x, y) : context.lineTo(x, y)))
  context.closePath()
  context.stroke()

  const { centerLocal: center, size } = box
  const place = (point: Vec2) => (box.plane ? box.plane.toComp(point) : applyAffine2D(box.matrix, point))
  const from = place(center)
  const to = place({ x: center.x + 1, y: center.y })
  // The handles turn with the layer: the direction is measured from the center to a point one
  // local unit to its right. If that lands straight below the center, the angle is a quarter turn.
  const angle = from && to ? Math.atan2(to.y - from.y, to.x - from.x) : 0
  const side = 7 * unit
  for (const [x, y] of HANDLES) {
    // With a center of (50, 25) and a size of 100 by 50, the signs [1, -1] give the local corner
    // (100, 0).
    const point = place({ x: center.x + (x * size.x) / 2, y: center.y + (y * size.y) / 2 })
    // A point the plane can't place in the composition loses its handle, while the others are
    // still drawn.
    if (!point) continue
    context.save()
    context.translate(point.x, point.y)
    context.rotate(angle)
    context.fillRect(-side / 2, -side / 2, side, side)
    context.restore()
  }
  // The anchor is already in composition coordinates, so its cross is neither placed by the matrix
  // nor turned with the box.
  const { x, y } = box.anchorComp
  const reach = 4 * unit
  context.beginPath()
  context.moveTo(x - reach, y)
  context.lineTo(x + reach, y)
  context.moveTo(x, y - reach)
  context.lineTo(x, y + reach)
  context.stroke()
}
