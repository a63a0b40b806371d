import type { CharTransform } from '../../../document/text/char-transform.ts'
import { keepFacesDuring } from '../fonts/instanced-faces.ts'
import type { TextDrawing, TextPass } from './draw-glyphs.ts'
import { drawTextLine } from './draw-line.ts'
import { drawFaded } from './draw-faded.ts'
import { lineReach } from './drawn-reach.ts'
import { drawTextSelection, drawTypewriterCursor } from './draw-selection.ts'
import { pathGlyphPlacements } from './path-placements.ts'
import { TextGeometry } from './text-geometry.ts'
import { TextPaints } from './text-paints.ts'
import type { TextLayoutInput, TextRasterSink } from './text-types.ts'

/**
 * Draws a text with all that belongs to it. The picture has the layer's origin in its middle; returned is its size in
 * layer pixels.
 */
export function drawTextLayout(input: TextLayoutInput, sink: TextRasterSink): { width: number; height: number } {
  return keepFacesDuring(() => draw(input, sink))
}

/** The size that `drawTextLayout` would return. */
export function textPictureSize(
  input: TextLayoutInput,
  canvas: TextRasterSink['ctx'],
): { width: number; height: number } {
  const { width, height } = keepFacesDuring(() => new TextGeometry(canvas, input))
  return { width, height }
}

function draw(input: TextLayoutInput, sink: TextRasterSink): { width: number; height: number } {
  const canvas = sink.ctx
  const geometry = new TextGeometry(canvas, input)
  const { width, height } = geometry
  const scale = sink.resize(width, height) || 1
  canvas.textBaseline = 'middle'
  canvas.textAlign = 'left'
  const transforms = transformsOf(geometry)
  const part = sink.part?.() ?? { x: 0, y: 0, w: width, h: height }
  const size = { x: Math.ceil(part.w * scale), y: Math.ceil(part.h * scale) }
  const paints = new TextPaints(geometry)
  const drawing: TextDrawing = { geometry, paints, scratch: sink.scratch, scale, part, size, transforms }
  if (!input.selectionOnly) {
    drawPasses(drawing)
    drawTypewriterCursor(drawing)
  }
  drawTextSelection(drawing)
  return { width, height }
}

function transformsOf(geometry: TextGeometry): readonly (CharTransform | null)[] | null {
  const { guide, input } = geometry
  return guide ? pathGlyphPlacements(geometry, geometry.lineAt(0), guide) : (input.charTransforms ?? null)
}

function passesOf({ styleRuns, strokeOverFill }: TextLayoutInput): readonly TextPass[] {
  if (!styleRuns?.some(({ strokeWidth = 0 }) => strokeWidth > 0)) return ['both']
  return strokeOverFill ? ['fill', 'stroke'] : ['stroke', 'fill']
}

function drawPasses(drawing: TextDrawing): void {
  const { geometry, paints, size } = drawing
  let isFirst = true
  for (const pass of passesOf(geometry.input)) {
    for (const alpha of paints.sharedAlphas(pass)) {
      const draw = () => drawLines(drawing, pass)
      if (alpha === null) draw()
      else if (alpha === 1) paints.shareAlpha(alpha, draw)
      else drawFaded(geometry.canvas, size, alpha, isFirst, () => paints.shareAlpha(alpha, draw))
      isFirst = false
    }
  }
}

function drawLines(drawing: TextDrawing, pass: TextPass): void {
  const { geometry } = drawing
  for (const [index, { text }] of geometry.layout.lines.entries()) {
    if (text && !geometry.isHidden(index) && isInPart(drawing, index)) {
      drawTextLine(drawing, geometry.lineAt(index), pass)
    }
  }
}

/** False only for lines that are known to lie beside what the canvas shows. */
function isInPart({ geometry, part, transforms }: TextDrawing, index: number): boolean {
  if (transforms || part.h >= geometry.height) return true
  const line = geometry.lineAt(index)
  const { above, below } = lineReach(geometry, line)
  return line.y - above < part.y + part.h && line.y + below > part.y
}
