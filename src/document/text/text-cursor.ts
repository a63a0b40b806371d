import type { TextCursorShape } from './text-cursor-shapes.ts'

/** In pixels; `top` is measured from the middle of the line. */
interface TextCursorMetrics {
  shape: TextCursorShape
  width: number
  height: number
  thickness: number
  top: number
}

/** The ratios are those of the bar's thickness and of the wide shapes to the font size. */
export function textCursorMetrics(
  fontSize: number,
  shape: TextCursorShape = 'Line',
  thicknessRatio = 0.08,
  widthRatio = 0.6,
): TextCursorMetrics {
  const thickness = Math.max(1, fontSize * Math.max(0, thicknessRatio))
  const wide = Math.max(1, fontSize * Math.max(0, widthRatio))
  let height = fontSize
  if (shape === 'Underline') height = Math.min(fontSize, thickness)
  else if (shape === 'Circle' || shape === 'Diamond') height = wide
  return {
    shape,
    width: shape === 'Line' ? thickness : wide,
    height,
    thickness,
    top: shape === 'Underline' ? fontSize / 2 - height : -height / 2,
  }
}

/** As much of a 2D canvas as a cursor needs. */
export interface TextCursorCanvas {
  beginPath(): void
  closePath(): void
  moveTo(x: number, y: number): void
  lineTo(x: number, y: number): void
  rect(x: number, y: number, width: number, height: number): void
  arc(x: number, y: number, radius: number, startAngle: number, endAngle: number): void
  fill(rule?: 'nonzero' | 'evenodd'): void
}

/** Fills the cursor with the canvas's colour. `y` is the middle of the line. */
export function drawTextCursor(canvas: TextCursorCanvas, x: number, y: number, metrics: TextCursorMetrics): void {
  canvas.beginPath()
  OUTLINES[metrics.shape](canvas, x, y, metrics)
  canvas.fill('evenodd')
}

type Outline = (canvas: TextCursorCanvas, x: number, y: number, metrics: TextCursorMetrics) => void

const bar: Outline = (canvas, x, y, { width, height, top }) => canvas.rect(x, y + top, width, height)

function barThickness({ thickness, width, height }: TextCursorMetrics): number {
  return Math.min(thickness, width / 2, height / 2)
}

const OUTLINES: Readonly<Record<TextCursorShape, Outline>> = {
  Line: bar,
  Block: bar,
  Underline: bar,
  'Outline Block': (canvas, x, y, metrics) => {
    const { width, height, top } = metrics
    const inset = barThickness(metrics)
    bar(canvas, x, y, metrics)
    if (width <= 2 * inset || height <= 2 * inset) return
    canvas.rect(x + inset, y + top + inset, width - 2 * inset, height - 2 * inset)
  },
  'I-Beam': (canvas, x, y, metrics) => {
    const { width, height, top } = metrics
    const thickness = barThickness(metrics)
    canvas.rect(x, y + top, width, thickness)
    canvas.rect(x + (width - thickness) / 2, y + top + thickness, thickness, height - 2 * thickness)
    canvas.rect(x, y + top + height - thickness, width, thickness)
  },
  Circle: (canvas, x, y, { width }) => canvas.arc(x + width / 2, y, width / 2, 0, 2 * Math.PI),
  Diamond: (canvas, x, y, { width, height, top }) => {
    canvas.moveTo(x + width / 2, y + top)
    canvas.lineTo(x + width, y)
    canvas.lineTo(x + width / 2, y + top + height)
    canvas.lineTo(x, y)
    canvas.closePath()
  },
}
