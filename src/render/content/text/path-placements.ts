import { rotateGlyphTransform, type GuideSample, type PathGuide } from '../../../document/paths/path-guides.ts'
import type { CharTransform } from '../../../document/text/char-transform.ts'
import type { PathValue, Vec2 } from '../../../document/records/value-types.ts'
import { caretBoundaryAfter, caretXInRun } from './carets.ts'
import { letterMiddle } from './drawn-reach.ts'
import { baselineBelowMiddle } from './glyph-metrics.ts'
import { ALIGNED_SHARES } from './line-placement.ts'
import type { LaidOutText, PlacedLine, PlacedText } from './placed-text.ts'
import type { LinePlacement, TextLayoutInput } from './text-types.ts'

/** Twice how far the path reaches from the layer's origin, its handles included. */
export function pathExtents({ vertices }: PathValue): Vec2 {
  let x = 0
  let y = 0
  for (const { p, in: before, out } of vertices) {
    for (const handle of [{ x: 0, y: 0 }, before, out]) {
      x = Math.max(x, Math.abs(p.x + handle.x))
      y = Math.max(y, Math.abs(p.y + handle.y))
    }
  }
  return { x: 2 * x, y: 2 * y }
}

/** A character with its marks on the path. */
export interface GlyphOnGuide {
  /** In the line. */
  start: number
  end: number
  /** Its middle, from the start of the line. */
  x: number
  width: number
  /** Relative to the layer's origin. */
  sample: GuideSample
}

function startOnGuide({ align, textPath }: TextLayoutInput, { textW }: LinePlacement, { length }: PathGuide): number {
  return (length - textW) * ALIGNED_SHARES[align] + length * textPath!.offset
}

/** Moves the canvas so that what is drawn at `x` of the line stands on the path. */
export function placeOnGuide(geometry: PlacedText, placed: PlacedLine, guide: PathGuide, x: number): void {
  const { canvas, input, styles, width, height } = geometry
  const { placement, line, y } = placed
  const sample = guide.at(x - placement.textX + startOnGuide(input, placement, guide))
  canvas.translate(width / 2 + sample.x, height / 2 + sample.y)
  if (input.textPath!.orient) canvas.rotate(sample.angle)
  canvas.translate(-x, -y - baselineBelowMiddle(canvas, styles.at(line.start)))
}

/** The point of the layer where a place of the line stands on the path, `down` from the middle of the line's height. */
export function pointOnGuide(
  geometry: PlacedText,
  placed: PlacedLine,
  guide: PathGuide,
  x: number,
  down: number,
): Vec2 {
  const { canvas, input, styles } = geometry
  const { placement, line } = placed
  const sample = guide.at(x - placement.textX + startOnGuide(input, placement, guide))
  const angle = input.textPath!.orient ? sample.angle : 0
  const distance = down - baselineBelowMiddle(canvas, styles.at(line.start))
  return { x: sample.x - Math.sin(angle) * distance, y: sample.y + Math.cos(angle) * distance }
}

/** Signs without a width of their own share the place of the character before them. */
export function* glyphsOnGuide(
  { input }: LaidOutText,
  { line, placement }: PlacedLine,
  guide: PathGuide,
): Generator<GlyphOnGuide> {
  const { orient } = input.textPath!
  const { runs, mrX } = placement
  const first = startOnGuide(input, placement, guide)
  for (const run of runs) {
    const xAt = (index: number) => caretXInRun(run, index, mrX)
    const next = (index: number) => Math.min(run.end, caretBoundaryAfter(line.text, index + 1))
    for (let start = run.start, end = start; start < run.end; start = end) {
      end = next(start)
      while (end < run.end && Math.abs(xAt(next(end)) - xAt(end)) < 1e-6) end = next(end)
      const [a, b] = [xAt(start), xAt(end)]
      const x = (a + b) / 2
      const sample = guide.at(x + first)
      yield { start, end, x, width: Math.abs(b - a), sample: orient ? sample : { ...sample, angle: 0 } }
    }
  }
}

/**
 * How far right in the line the letter stands that is nearest to a point of the layer, and how far the point is from it,
 * measured from the middle of its height.
 */
export function nearestOnGuide(
  geometry: PlacedText,
  placed: PlacedLine,
  guide: PathGuide,
  point: Vec2,
): { x: number; distance: number } {
  const { textX } = placed.placement
  const middle = -baselineBelowMiddle(geometry.canvas, geometry.styles.at(placed.line.start))
  const nearest = { x: textX, distance: Infinity }
  for (const { x, width, sample } of glyphsOnGuide(geometry, placed, guide)) {
    const [cos, sin] = [Math.cos(sample.angle), Math.sin(sample.angle)]
    const [right, down] = [point.x - sample.x, point.y - sample.y]
    const along = right * cos + down * sin
    const within = Math.max(-width / 2, Math.min(width / 2, along))
    const distance = Math.hypot(along - within, down * cos - right * sin - middle)
    if (distance < nearest.distance) Object.assign(nearest, { x: textX + x + within, distance })
  }
  return nearest
}

/** How each character of the line is moved to stand on the path, its baseline on it. */
export function pathGlyphPlacements(
  geometry: PlacedText,
  placed: PlacedLine,
  guide: PathGuide,
): (CharTransform | null)[] {
  const { input, styles, canvas } = geometry
  const placements: (CharTransform | null)[] = Array(input.content.length).fill(null)
  let unit = 0
  for (const { start, end, sample } of glyphsOnGuide(geometry, placed, guide)) {
    // Raised and lowered letters keep their distance from the path.
    const own = styles.at(placed.line.start + start)
    const style = own.script ? { ...own, script: null } : own
    const pathTo = { x: geometry.width / 2 + sample.x, y: geometry.height / 2 + sample.y }
    const pivotY = letterMiddle(geometry, placed, style) + baselineBelowMiddle(canvas, style)
    const moved = input.charTransforms?.[placed.line.start + start]
    placements.fill(rotateGlyphTransform(moved, sample, pathTo, pivotY, unit++), start, end)
  }
  return placements
}
