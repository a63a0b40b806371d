import { toCssRgba } from '../../../document/colour/colour-conversions.ts'
import type { Color } from '../../../document/records/value-types.ts'
import type { CharTransform } from '../../../document/text/char-transform.ts'
import { effectiveFontSize } from './character-styles.ts'
import { selectFont, type GlyphRun, type TextDrawing } from './draw-glyphs.ts'
import { measureGlyphs } from './joined-forms.ts'
import type { ResolvedTextStyle, TextCanvas } from './text-types.ts'

/** The run with the font axes and the fill that the transform gives it. */
export function withTransformedStyle(
  { geometry }: TextDrawing,
  run: GlyphRun,
  transform: CharTransform | null,
): GlyphRun {
  if (!transform) return run
  const style = geometry.styles.movedBy(run.style, transform.axisDelta)
  return { ...run, style, fill: mixedFill(run.style, transform) }
}

function mixedFill({ fill }: ResolvedTextStyle, { fill: target, fillMix = 0 }: CharTransform): string | undefined {
  const mix = Math.min(1, Math.max(0, fillMix))
  if (!target || mix === 0) return undefined
  const channel = (key: keyof Color) => fill[key] + (target[key] - fill[key]) * mix
  return toCssRgba(mix === 1 ? target : { r: channel('r'), g: channel('g'), b: channel('b'), a: channel('a') })
}

/** Draws with the canvas moved, turned, scaled and blurred as the transform says, about a pivot of the run. */
export function drawMoved(
  { geometry, scale }: TextDrawing,
  run: GlyphRun,
  transform: CharTransform | null,
  pivotX: number,
  draw: () => void,
): void {
  if (!transform) return draw()
  const { canvas } = geometry
  const { tx, ty, sx, sy, rot, blur, pathTo } = transform
  const pivotY = transform.pivotY ?? inkMiddle(canvas, run, geometry.boost)
  const x = pathTo ? pathTo.x + tx : pivotX + tx
  const y = pathTo ? pathTo.y + ty : pivotY + ty
  canvas.save()
  if (blur > 0 && 'filter' in canvas) {
    clipToBlurred(canvas, run, transform, { x, y }, pivotY)
    canvas.filter = `blur(${(blur * scale).toFixed(3)}px)`
  }
  canvas.translate(x, y)
  if (rot) canvas.rotate((rot * Math.PI) / 180)
  if (sx !== 1 || sy !== 1) canvas.scale(sx, sy)
  canvas.translate(-pivotX, -pivotY)
  draw()
  canvas.restore()
}

/** Without a clip, the canvas blurs its whole surface for every letter. */
function clipToBlurred(
  canvas: TextCanvas,
  { width, y, style }: GlyphRun,
  { sx, sy, blur }: CharTransform,
  center: { x: number; y: number },
  pivotY: number,
): void {
  const { fontSize, strokeWidth } = style
  const halfWidth = (width / 2 + fontSize + strokeWidth) * Math.abs(sx)
  const halfHeight = (1.5 * fontSize + strokeWidth + Math.abs(pivotY - y)) * Math.abs(sy)
  const reach = Math.hypot(halfWidth, halfHeight) + 3 * blur + 2
  canvas.beginPath()
  canvas.rect(center.x - reach, center.y - reach, 2 * reach, 2 * reach)
  canvas.clip()
}

/** Letters turn about the middle of what is seen of them. */
function inkMiddle(canvas: TextCanvas, run: GlyphRun, boost: number): number {
  selectFont(canvas, run, boost)
  const ink = measureGlyphs(canvas, run.text)
  const { actualBoundingBoxAscent: ascent, actualBoundingBoxDescent: descent } = ink
  return run.y - (ascent > 0 || descent > 0 ? (ascent - descent) / 2 : 0.26 * effectiveFontSize(run.style))
}
