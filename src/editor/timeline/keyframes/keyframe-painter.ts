import { isSameValue } from '../../../base/same-value.ts'
import type { Keyframe } from '../../../document/records/property-types.ts'
import { timeToPixel } from '../../kit/time-mapping.ts'
import { detectEasingPreset, type EasingPreset } from '../../state/properties/easing-presets.ts'
import type { TrackSpan } from '../track-span.ts'
import type { GlyphLook } from './glyph-look.ts'
import { GLYPH_BOX, GLYPH_OUTLINE, KEYFRAME_SHAPES } from './keyframe-shapes.ts'

/** In pixels of the page. */
export const GLYPH_SIZE = 14.4

/** One picture for each shape and colour: placing it costs a hundredth of drawing the shape. */
const sprites = new Map<string, ImageBitmap>()
/** More than one theme and screen need. */
const MAX_SPRITES = 60

function forgetSprites() {
  for (const sprite of sprites.values()) sprite.close()
  sprites.clear()
}

function spriteOf(preset: EasingPreset, color: string, pixelRatio: number): ImageBitmap {
  const key = `${preset}|${color}|${pixelRatio}`
  const known = sprites.get(key)
  if (known) return known
  const size = Math.ceil(GLYPH_SIZE * pixelRatio)
  // Kept in the page's memory, where placing it never waits for the GPU.
  const context = new OffscreenCanvas(size, size).getContext('2d', { willReadFrequently: true })!
  const scale = size / GLYPH_BOX
  context.scale(scale, scale)
  context.fillStyle = context.strokeStyle = color
  context.lineWidth = GLYPH_OUTLINE
  context.lineJoin = 'round'
  const shape = new Path2D(KEYFRAME_SHAPES[preset])
  context.fill(shape)
  context.stroke(shape)
  const sprite = context.canvas.transferToImageBitmap()
  sprites.set(key, sprite)
  return sprite
}

interface KeyframePicture {
  /** Those in the span, by time. */
  keyframes: readonly Keyframe[]
  selectedIds: ReadonlySet<string>
  isHoldOnly: boolean
  /** What the canvas covers. */
  span: TrackSpan
  pxPerSec: number
  trackPad: number
  look: GlyphLook
}

export function presetOf(key: Keyframe, isHoldOnly: boolean): EasingPreset {
  return isHoldOnly ? 'hold' : detectEasingPreset(key)
}

const drawn = new WeakMap<HTMLCanvasElement, KeyframePicture>()

/** The values of keyframes don't show. */
function looksTheSame({ keyframes, selectedIds, ...view }: KeyframePicture, other: KeyframePicture): boolean {
  const { keyframes: others, selectedIds: otherIds, ...otherView } = other
  if (selectedIds !== otherIds || keyframes.length !== others.length || !isSameValue(view, otherView)) return false
  return keyframes.every((key, index) => {
    const twin = others[index]!
    return (
      key === twin ||
      (key.id === twin.id &&
        key.time === twin.time &&
        presetOf(key, view.isHoldOnly) === presetOf(twin, view.isHoldOnly))
    )
  })
}

/** Draws the keyframes into a canvas that is as high as the row. Selected ones lie above the others. */
export function drawKeyframes(canvas: HTMLCanvasElement, picture: KeyframePicture, height: number): void {
  const before = drawn.get(canvas)
  drawn.set(canvas, picture)
  if (before && looksTheSame(before, picture)) return
  if (sprites.size >= MAX_SPRITES) forgetSprites()
  const { span, selectedIds, look } = picture
  const width = Math.max(1, Math.round((span.end - span.start) * look.pixelRatio))
  const rows = Math.round(height * look.pixelRatio)
  const context = canvas.getContext('2d')
  if (!context) return
  if (canvas.width === width && canvas.height === rows) context.clearRect(0, 0, width, rows)
  else Object.assign(canvas, { width, height: rows })
  drawGroup(context, picture, false, look.color)
  if (selectedIds.size > 0) drawGroup(context, picture, true, look.selectedColor)
}

function drawGroup(context: CanvasRenderingContext2D, picture: KeyframePicture, isSelected: boolean, color: string) {
  const { keyframes, selectedIds, isHoldOnly, span, pxPerSec, trackPad, look } = picture
  const { pixelRatio } = look
  const size = Math.ceil(GLYPH_SIZE * pixelRatio)
  const top = Math.round((context.canvas.height - size) / 2)
  const used: Partial<Record<EasingPreset, ImageBitmap>> = {}
  let last = -Infinity
  for (const key of keyframes) {
    const left = Math.round((timeToPixel(key.time, pxPerSec, trackPad) - span.start) * pixelRatio - size / 2)
    // Of baked keyframes, hundreds may fall on the same pixel.
    if (left === last || (selectedIds.size > 0 && selectedIds.has(key.id)) !== isSelected) continue
    last = left
    const preset = presetOf(key, isHoldOnly)
    context.drawImage((used[preset] ??= spriteOf(preset, color, pixelRatio)), left, top)
  }
}
