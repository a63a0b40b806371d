import type { Rect, Vec2 } from '../../../document/records/value-types.ts'
import type { PathGeometry } from './path-geometry.ts'

// Screen pixels.
const KEY_SIZE = 7
const OUTLINE = 1.5
const DOT_RADIUS = 1.4
const HANDLE_RADIUS = 2.6
/** With more keys and dots than this they bury each other; the buried ones and the lines' shadows are left out. */
export const CROWD = 5000
/** In a crowd, lines go in steps of at least this many screen pixels. */
const CROWDED_STEP = 20

export interface PaintedPath {
  geometry: PathGeometry
  color: string
  selectedIds: ReadonlySet<string>
}

export interface PathPicture {
  /** From the bottom up. */
  paths: readonly PaintedPath[]
  /** What the canvas shows, in screen pixels from the composition's corner. */
  area: Rect
  /** Screen pixels per composition pixel. */
  scale: number
  pixelRatio: number
  background: string
}

/** Tells the places in view at which no mark of the kind stands yet. */
function createFreePlaces({ area, scale }: PathPicture, isCrowded: boolean): (at: Vec2) => boolean {
  const cellSize = isCrowded ? KEY_SIZE + OUTLINE : 1
  const [left, top] = [area.x - KEY_SIZE, area.y - KEY_SIZE]
  const columns = Math.ceil((area.w + 2 * KEY_SIZE) / cellSize)
  const rows = Math.ceil((area.h + 2 * KEY_SIZE) / cellSize)
  // A crowd shares few cells. Else there is one for each pixel, and emptying them all would take longer than painting.
  const taken: Record<number, number> = isCrowded ? new Uint8Array(columns * rows) : {}
  return ({ x, y }) => {
    const column = Math.floor((x * scale - left) / cellSize)
    const row = Math.floor((y * scale - top) / cellSize)
    if (!(column >= 0 && column < columns && row >= 0 && row < rows) || taken[row * columns + column]) return false
    taken[row * columns + column] = 1
    return true
  }
}

/** The marks of each path that can be seen; where several fall on the same pixels, the topmost. */
function visibleMarks(picture: PathPicture, isCrowded: boolean) {
  const [isFreeForDot, isFreeForHandle, isFreeForKey, isFreeForSelected] = Array.from({ length: 4 }, () =>
    createFreePlaces(picture, isCrowded),
  )
  const marks = picture.paths.toReversed().map(({ geometry, color, selectedIds }) => {
    const plain: Vec2[] = []
    const selected: Vec2[] = []
    for (let index = geometry.keys.length - 1; index >= 0; index--) {
      const at = geometry.places[index]!
      const isSelected = selectedIds.size > 0 && selectedIds.has(geometry.keys[index]!.id)
      if ((isSelected ? isFreeForSelected : isFreeForKey)!(at)) (isSelected ? selected : plain).push(at)
    }
    const handles =
      selectedIds.size === 0
        ? []
        : geometry.handles.filter(({ key, end }) => selectedIds.has(key.id) && (!isCrowded || isFreeForHandle!(end)))
    return {
      color,
      plain: plain.reverse(),
      selected: selected.reverse(),
      handles,
      dots: geometry.dots.filter(isFreeForDot!),
    }
  })
  return marks.reverse()
}

/** The canvas has the size of the area already. */
export function paintPaths(context: CanvasRenderingContext2D, picture: PathPicture): void {
  const { paths, area, scale, pixelRatio, background } = picture
  const isCrowded = paths.reduce((sum, { geometry }) => sum + geometry.keys.length + geometry.dots.length, 0) > CROWD
  context.reset()
  context.setTransform(pixelRatio, 0, 0, pixelRatio, -area.x * pixelRatio, -area.y * pixelRatio)
  context.lineJoin = 'round'
  context.beginPath()
  paths.forEach(({ geometry, color }, index) => {
    traceLines(context, geometry.runs, scale, isCrowded ? CROWDED_STEP : 0)
    if (paths[index + 1]?.color === color) return
    if (!isCrowded) stroke(context, '#000', 2.5, 0.22)
    // Lines of one device pixel are many times cheaper than any wider ones.
    stroke(context, color, isCrowded ? Math.min(1, 1 / pixelRatio) : 1, 0.45)
    context.beginPath()
  })
  const marks = visibleMarks(picture, isCrowded)
  for (const { color, dots, plain } of marks) {
    if (dots.length + plain.length === 0) continue
    context.globalAlpha = 0.8
    paintDiscs(context, dots, scale, DOT_RADIUS, color)
    context.globalAlpha = 1
    paintSquares(context, plain, scale, color, background)
  }
  // Above all others: an unselected key of a duplicate would hide them.
  for (const { color, handles, selected } of marks) {
    if (handles.length > 0) {
      context.beginPath()
      const ends = handles.map(({ end }) => end)
      traceLines(
        context,
        handles.map(({ line }) => line),
        scale,
        0,
      )
      stroke(context, color, 1, 0.9)
      paintDiscs(context, ends, scale, HANDLE_RADIUS + OUTLINE / 2, color)
      paintDiscs(context, ends, scale, HANDLE_RADIUS - OUTLINE / 2, background)
    }
    paintSquares(context, selected, scale, color, color)
  }
}

/** Points nearer than `leastStep` screen pixels to the last one are passed over. */
function traceLines(context: CanvasRenderingContext2D, runs: PathGeometry['runs'], scale: number, leastStep: number) {
  for (const run of runs) {
    let [lastX, lastY] = [0, 0]
    for (let index = 0; index < run.length; index++) {
      const x = run[index]!.x * scale
      const y = run[index]!.y * scale
      if (index === 0) context.moveTo(x, y)
      else if (index === run.length - 1 || Math.abs(x - lastX) + Math.abs(y - lastY) >= leastStep) context.lineTo(x, y)
      else continue
      lastX = x
      lastY = y
    }
  }
}

function stroke(context: CanvasRenderingContext2D, color: string, width: number, opacity: number) {
  context.strokeStyle = color
  context.lineWidth = width
  context.globalAlpha = opacity
  context.stroke()
  context.globalAlpha = 1
}

function paintDiscs(
  context: CanvasRenderingContext2D,
  places: readonly Vec2[],
  scale: number,
  radius: number,
  color: string,
) {
  if (places.length === 0) return
  context.fillStyle = color
  for (const { x, y } of places) {
    context.beginPath()
    context.arc(x * scale, y * scale, radius, 0, 2 * Math.PI)
    context.fill()
  }
}

function paintSquares(
  context: CanvasRenderingContext2D,
  places: readonly Vec2[],
  scale: number,
  outline: string,
  fill: string,
) {
  if (places.length === 0) return
  context.fillStyle = fill
  context.strokeStyle = outline
  context.lineWidth = OUTLINE
  context.lineJoin = 'miter'
  for (const { x, y } of places) {
    const [left, top] = [x * scale - KEY_SIZE / 2, y * scale - KEY_SIZE / 2]
    context.fillRect(left, top, KEY_SIZE, KEY_SIZE)
    context.strokeRect(left, top, KEY_SIZE, KEY_SIZE)
  }
}
