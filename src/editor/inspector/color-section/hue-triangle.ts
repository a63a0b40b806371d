import { clamp01, hsvToRgb, wrapDegrees } from '../../../document/color/color-conversions.ts'
import type { Vec2 } from '../../../document/records/value-types.ts'
import type { Hsb } from '../../properties/color/color-picker.tsx'

// Lengths are fractions of the wheel's radius; x points to the right and y up.

const TRIANGLE_RADIUS = 0.8
const IMAGE_SIZE = 256

const DEGREE = Math.PI / 180

export const onCircle = (degrees: number, radius: number): Vec2 => ({
  x: radius * Math.cos(degrees * DEGREE),
  y: radius * Math.sin(degrees * DEGREE),
})

/** How much of the pure hue, white and black a point of the triangle holds. Below zero lies outside. */
function cornerWeights({ x, y }: Vec2, hue: number): [number, number, number] {
  const [a, b, c] = [onCircle(hue, 1), onCircle(hue + 120, 1), onCircle(hue + 240, 1)]
  const area = (b.y - c.y) * (a.x - c.x) + (c.x - b.x) * (a.y - c.y)
  const pure = ((b.y - c.y) * (x - c.x) + (c.x - b.x) * (y - c.y)) / area
  const white = ((c.y - a.y) * (x - c.x) + (a.x - c.x) * (y - c.y)) / area
  return [pure, white, 1 - pure - white]
}

/** Where a colour lies. */
export function trianglePoint({ h, s, b }: Hsb): Vec2 {
  const corners = [onCircle(h, TRIANGLE_RADIUS), onCircle(h + 120, TRIANGLE_RADIUS), onCircle(h + 240, TRIANGLE_RADIUS)]
  const weights = [s * b, b * (1 - s), 1 - b]
  return {
    x: corners.reduce((sum, corner, index) => sum + corner.x * weights[index]!, 0),
    y: corners.reduce((sum, corner, index) => sum + corner.y * weights[index]!, 0),
  }
}

type WheelPart = 'ring' | 'triangle'

/** What a press takes hold of; null outside the wheel. */
export function wheelPartAt(point: Vec2, hue: number): WheelPart | null {
  const radius = Math.hypot(point.x, point.y)
  if (radius > 1) return null
  const inTriangle = { x: point.x / TRIANGLE_RADIUS, y: point.y / TRIANGLE_RADIUS }
  const isInside = cornerWeights(inTriangle, hue).every((weight) => weight >= 0)
  return !isInside && radius >= TRIANGLE_RADIUS ? 'ring' : 'triangle'
}

/** The colour that a drag goes to. Points beside the triangle are brought onto it. */
export function pickOnWheel(part: WheelPart, point: Vec2, current: Hsb): Hsb {
  if (part === 'ring') return { ...current, h: wrapDegrees(Math.atan2(point.y, point.x) / DEGREE) }
  const inTriangle = { x: point.x / TRIANGLE_RADIUS, y: point.y / TRIANGLE_RADIUS }
  const weights = cornerWeights(inTriangle, current.h).map((weight) => Math.max(0, weight))
  const sum = weights.reduce((total, weight) => total + weight, 0)
  if (sum < 1e-9) return current
  const pure = weights[0]! / sum
  const light = pure + weights[1]! / sum
  return { h: current.h, s: light < 1e-6 ? 0 : clamp01(pure / light), b: clamp01(light) }
}

/** The triangle's colours, with soft edges. */
export function drawTriangle(context: CanvasRenderingContext2D, hue: number): void {
  const image = context.createImageData(IMAGE_SIZE, IMAGE_SIZE)
  const pureColor = hsvToRgb(hue, 1, 1)
  const half = IMAGE_SIZE / 2
  for (let row = 0, at = 0; row < IMAGE_SIZE; row++) {
    for (let column = 0; column < IMAGE_SIZE; column++, at += 4) {
      const point = { x: (column + 0.5 - half) / (half - 1), y: -(row + 0.5 - half) / (half - 1) }
      const [pure, white, black] = cornerWeights(point, hue)
      const margin = 190.5 * Math.min(pure, white, black)
      if (margin <= -0.75) continue
      const light = Math.max(0, pure) + Math.max(0, white)
      const share = light < 1e-6 ? 0 : Math.max(0, pure) / light
      const channel = (value: number) => 255 * (value * share + 1 - share) * light
      image.data[at] = channel(pureColor.r)
      image.data[at + 1] = channel(pureColor.g)
      image.data[at + 2] = channel(pureColor.b)
      image.data[at + 3] = 255 * clamp01((margin + 0.75) / 1.5)
    }
  }
  context.putImageData(image, 0, 0)
}

export const TRIANGLE_IMAGE_SIZE = IMAGE_SIZE
