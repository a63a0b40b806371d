import { toCssRgba } from '../../../document/color/color-conversions.ts'
import type { CharTransform } from '../../../document/text/char-transform.ts'
import type { Vec2 } from '../../../document/records/value-types.ts'
import type { GlyphRun, TextDrawing } from './draw-glyphs.ts'

const COLORED_GLYPH = /\p{Extended_Pictographic}|\p{Regional_Indicator}|\u20e3/u

/** Draws a run blurred, about `center`: as `draw` does it, in the color that it is given. */
export function drawBlurred(
  drawing: TextDrawing,
  run: GlyphRun,
  transform: CharTransform,
  center: Vec2,
  draw: (run: GlyphRun) => void,
): void {
  const { geometry, paints, scale } = drawing
  const { canvas } = geometry
  const radius = transform.blur * scale
  const fill = run.fill ?? paints.fillOf(run.style)
  canvas.save()
  if (typeof fill === 'string' && !paints.strokeOf(run.style) && !COLORED_GLYPH.test(run.text)) {
    // Shadows are blurred many times faster than filters. The letter itself is drawn outside the picture.
    const aside = Math.ceil(2 * geometry.width * scale)
    canvas.shadowColor = fill
    canvas.shadowOffsetX = aside
    canvas.translate(-aside / scale, 0)
    const { globalAlpha } = canvas
    for (const { blur, share, blending } of shadowsFor(radius)) {
      canvas.shadowBlur = 2 * blur
      canvas.globalAlpha = globalAlpha * share
      canvas.globalCompositeOperation = blending
      draw({ ...run, fill: toCssRgba({ r: 0, g: 0, b: 0, a: 1 }) })
    }
  } else {
    if ('filter' in canvas) {
      clipToBlurred(drawing, run, transform, center)
      canvas.filter = `blur(${radius.toFixed(3)}px)`
    }
    draw(run)
  }
  canvas.restore()
}

interface Shadow {
  blur: number
  share: number
  blending: GlobalCompositeOperation
}

/** Up to here the canvas blurs exactly; beyond, it takes three means in a row, each over a whole number of pixels. */
const LARGEST_EXACT_BLUR = 1.7
const PIXELS_PER_BLUR = (3 * Math.sqrt(2 * Math.PI)) / 4

/** What a blur by means over so many pixels comes to, squared. Of an even number, the last mean takes one more. */
function squaredBlurOf(pixels: number): number {
  const last = pixels % 2 === 0 ? pixels + 1 : pixels
  return (2 * (pixels ** 2 - 1) + last ** 2 - 1) / 12
}

/** Mixes the two blurs next to the one that is wanted, so that an animated one doesn't go in steps. */
function shadowsFor(radius: number): readonly Shadow[] {
  if (radius <= LARGEST_EXACT_BLUR) return [{ blur: radius, share: 1, blending: 'source-over' }]
  const wanted = radius ** 2
  let pixels = Math.max(4, Math.floor(radius * PIXELS_PER_BLUR) - 1)
  while (squaredBlurOf(pixels) < wanted) pixels++
  const wide = { blur: pixels / PIXELS_PER_BLUR, squared: squaredBlurOf(pixels) }
  const narrow =
    pixels > 4
      ? { blur: (pixels - 1) / PIXELS_PER_BLUR, squared: squaredBlurOf(pixels - 1) }
      : { blur: LARGEST_EXACT_BLUR, squared: LARGEST_EXACT_BLUR ** 2 }
  const share = (wanted - narrow.squared) / (wide.squared - narrow.squared)
  return [
    // Makes room for both, which are then added up.
    { blur: share < 0.5 ? narrow.blur : wide.blur, share: 1, blending: 'destination-out' },
    { blur: narrow.blur, share: 1 - share, blending: 'lighter' },
    { blur: wide.blur, share, blending: 'lighter' },
  ]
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
