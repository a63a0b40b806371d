import { regionBounds, transformRegions } from '../../../document/paths/regions.ts'
import type { Region } from '../../../document/records/geometry-types.ts'
import type { RigidBodyWalls } from '../../../document/records/rigid-body-types.ts'
import type { DisplayShape } from '../../../rigid-bodies/rigid-body-simulation.ts'
import { FRAME_BORDER_COLOR } from '../../kit/tool-windows/overlay-style.ts'
import { drawField } from './draw-field.ts'
import type { ViewportScene, ViewTransform } from './viewport-scene.ts'

// Lengths are screen pixels.

type Context = CanvasRenderingContext2D

const WALL_THICKNESS = 4
const WALL_COLOR = 'rgb(125,125,125)'
/** Along x; the lines are 8 pixels apart. */
const HATCH_STEP = 8 * Math.SQRT2
const MAX_PIXEL_RATIO = 2

interface Picture extends ViewportScene {
  time: number
  walls: RigidBodyWalls
  background: string
  /** By layer id. */
  colors: ReadonlyMap<string, string>
  selectedIds: readonly string[]
}

function regionPath(region: Region): Path2D {
  const path = new Path2D()
  for (const ring of region.flat()) {
    for (const [i, [x, y]] of ring.entries()) path[i === 0 ? 'moveTo' : 'lineTo'](x, y)
    path.closePath()
  }
  return path
}

/** Lines down to the right, over what is in view of the region. They move with the composition. */
function strokeHatch(context: Context, view: ViewTransform, region: Region, path: Path2D) {
  const bounds = regionBounds(region)
  if (!bounds) return
  const [left, top] = [Math.max(0, bounds.min.x), Math.max(0, bounds.min.y)]
  const [right, bottom] = [Math.min(view.area.width, bounds.max.x), Math.min(view.area.height, bounds.max.y)]
  if (left >= right || top >= bottom) return
  // Along each line x − y is the same.
  const anchor = view.x - view.y
  const first = anchor + Math.floor((left - bottom - anchor) / HATCH_STEP) * HATCH_STEP
  context.save()
  context.clip(path, 'evenodd')
  context.beginPath()
  for (let offset = first; offset <= right - top; offset += HATCH_STEP) {
    context.moveTo(offset + top, top)
    context.lineTo(offset + bottom, bottom)
  }
  context.lineWidth = 1
  context.stroke()
  context.restore()
}

function drawShape(context: Context, view: ViewTransform, shape: DisplayShape, color: string, isSelected: boolean) {
  const region = transformRegions(shape.region, [view.scale, 0, 0, view.scale, view.x, view.y])
  const path = regionPath(region)
  const isActive = shape.kind === 'active'
  const setAlpha = (selected: number, plain: number) => (context.globalAlpha = isSelected ? selected : plain)
  context.fillStyle = context.strokeStyle = isActive ? color : 'white'
  if (isActive) setAlpha(0.78, 0.6)
  else setAlpha(0.13, 0.09)
  context.fill(path, 'evenodd')
  if (isActive) setAlpha(0.92, 0.76)
  else {
    setAlpha(0.4, 0.28)
    strokeHatch(context, view, region, path)
    setAlpha(0.68, 0.48)
  }
  context.lineWidth = isSelected ? 2 : 1
  context.setLineDash(shape.dormant ? [5, 4] : [])
  context.stroke(path)
  context.setLineDash([])
}

function drawWalls(context: Context, { x, y, width, height }: ViewTransform, walls: RigidBodyWalls) {
  context.globalAlpha = 1
  context.fillStyle = WALL_COLOR
  if (walls.top) context.fillRect(x, y, width, WALL_THICKNESS)
  if (walls.bottom) context.fillRect(x, y + height - WALL_THICKNESS, width, WALL_THICKNESS)
  if (walls.left) context.fillRect(x, y, WALL_THICKNESS, height)
  if (walls.right) context.fillRect(x + width - WALL_THICKNESS, y, WALL_THICKNESS, height)
}

function clearedContext(canvas: HTMLCanvasElement, { area }: ViewTransform): Context {
  const ratio = Math.min(MAX_PIXEL_RATIO, devicePixelRatio || 1)
  const [width, height] = [Math.round(area.width * ratio), Math.round(area.height * ratio)]
  if (canvas.width !== width || canvas.height !== height) Object.assign(canvas, { width, height })
  const context = canvas.getContext('2d')!
  context.reset()
  context.scale(ratio, ratio)
  return context
}

export function drawScene(canvas: HTMLCanvasElement, view: ViewTransform, picture: Picture) {
  const context = clearedContext(canvas, view)
  const selected = new Set(picture.selectedIds)
  const colorOf = (layerId: string) => picture.colors.get(layerId) ?? 'white'
  const frame = new Path2D()
  frame.rect(view.x, view.y, view.width, view.height)
  context.fillStyle = picture.background
  context.fill(frame)
  context.strokeStyle = FRAME_BORDER_COLOR
  context.strokeRect(view.x + 0.5, view.y + 0.5, view.width - 1, view.height - 1)

  context.save()
  context.clip(frame)
  for (const field of picture.fields) {
    const { layerId } = field
    drawField(context, view, field, { color: colorOf(layerId), isSelected: selected.has(layerId), time: picture.time })
  }
  context.restore()

  for (const isSelected of [false, true]) {
    for (const shape of picture.shapes)
      if (selected.has(shape.layerId) === isSelected)
        drawShape(context, view, shape, colorOf(shape.layerId), isSelected)
  }
  drawWalls(context, view, picture.walls)
}
