import { toCssRgba } from '../../../document/color/color-conversions.ts'
import type { CharTransform } from '../../../document/text/char-transform.ts'
import type { Vec2 } from '../../../document/records/value-types.ts'
import type { GlyphRun, TextDrawing } from './draw-glyphs.ts'

const COLORED_GLYPH = /\p{Extended_Pictographic}|\p{Regional_Indicator}|\u20e3/u

/**
 * Makes the canvas blur what is drawn next, about `center`; the run may come back in another colour. The canvas is to
 * be restored afterwards.
 */
export function blurRun(drawing: TextDrawing, run: GlyphRun, transform: CharTransform, center: Vec2): GlyphRun {
  const { geometry, paints, scale } = drawing
  const { canvas } = geometry
  const radius = transform.blur * scale
  const fill = run.fill ?? paints.fillOf(run.style)
  if (typeof fill === 'string' && !paints.strokeOf(run.style) && !COLORED_GLYPH.test(run.text)) {
    // Shadows are blurred many times faster than filters. The letter itself is drawn outside the picture.
    const aside = Math.ceil(2 * geometry.width * scale)
    canvas.shadowColor = fill
    canvas.shadowBlur = 2 * radius
    canvas.shadowOffsetX = aside
    canvas.translate(-aside / scale, 0)
    return { ...run, fill: toCssRgba({ r: 0, g: 0, b: 0, a: 1 }) }
  }
  if ('filter' in canvas) {
    clipToBlurred(drawing, run, transform, center)
    canvas.filter = `blur(${radius.toFixed(3)}px)`
  }
  return run
}

/** Without a clip, the canvas blurs its whole surface for every letter. */
function clipToBlurred(
  { geometry }: TextDrawing,
  run: GlyphRun,
  { sx, sy, blur }: CharTransform,
  { x, y }: Vec2,
): void {
  const { canvas } = geometry
  const { fontSize, strokeWidth } = run.style
  const halfWidth = (run.width / 2 + fontSize + strokeWidth) * Math.abs(sx)
  const halfHeight = (2 * fontSize + strokeWidth) * Math.abs(sy)
  const reach = Math.hypot(halfWidth, halfHeight) + 3 * blur + 2
  canvas.beginPath()
  canvas.rect(x - reach, y - reach, 2 * reach, 2 * reach)
  canvas.clip()
}
