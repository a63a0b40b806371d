import type { GraphScale } from './graph-scale.ts'

/** Lines this close can't be seen yet; those as far apart as the other number are in full strength. */
const HIDDEN_PX = 8
const FULL_PX = 128
const STRENGTH = 0.15

interface GridAxis {
  /** Pixels between neighbouring frames or whole values. */
  unitPx: number
  /** The pixel of zero, and the part of the axis to fill. */
  origin: number
  start: number
  end: number
  /** The finest lines lie 2 to this power units apart at least. */
  finest: number
}

/** Where the lines of a grid lie, with their strength. Zooming in, finer ones fade in between. */
export function gridLines({ unitPx, origin, start, end, finest }: GridAxis): { strength: number; places: number[] }[] {
  if (!(unitPx > 0) || !Number.isFinite(unitPx) || !(end > start)) return []
  const from = Math.max(finest, Math.floor(Math.log2(HIDDEN_PX / unitPx)))
  const to = Math.max(from, Math.ceil(Math.log2(FULL_PX / unitPx)))
  return Array.from({ length: to - from + 1 }, (_, level) => {
    const spacing = unitPx * 2 ** (from + level)
    const visibility = Math.min(1, Math.max(0, Math.log2(spacing / HIDDEN_PX) / 4))
    // Every other line belongs to a coarser level.
    const [period, offset] = from + level === to ? [spacing, 0] : [2 * spacing, spacing]
    const places: number[] = []
    if (visibility > 0) {
      const first = Math.ceil((start - origin - offset) / period)
      for (let place = origin + offset + first * period; place <= end; place += period) places.push(place)
    }
    return { strength: STRENGTH * visibility ** 2 * (3 - 2 * visibility), places }
  })
}

interface GridArea {
  width: number
  height: number
  fps: number
  duration: number
}

export function drawGrids(context: CanvasRenderingContext2D, scale: GraphScale, area: GridArea): void {
  const { width, height, duration } = area
  const fps = Math.max(1, area.fps)
  const start = scale.xOf(0)
  const times = gridLines({
    unitPx: scale.pxPerSec / fps,
    origin: start,
    start: Math.max(0, start),
    end: Math.min(width, scale.xOf(duration)),
    finest: 0,
  })
  const origin = scale.yOf(0)
  const values = gridLines({ unitPx: scale.pxPerValue, origin, start: 0, end: height, finest: -Infinity })
  for (const { strength, places } of times) {
    context.globalAlpha = strength
    for (const x of places) context.fillRect(Math.round(x), 0, 1, height)
  }
  for (const { strength, places } of values) {
    context.globalAlpha = strength
    for (const y of places) context.fillRect(0, Math.round(y), width, 1)
  }
  context.globalAlpha = 1
}
