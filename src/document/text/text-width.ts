interface TextCanvas {
  font: string
  measureText(text: string): { width: number }
}
type CanvasMaker = new (width: number, height: number) => { getContext(kind: '2d'): TextCanvas | null }

let canvas: TextCanvas | null = null

/** As wide as the font draws a line; null where there is no canvas to try it on. */
export function measureTextWidth(font: string, line: string): number | null {
  const { OffscreenCanvas } = globalThis as { OffscreenCanvas?: CanvasMaker }
  canvas ??= OffscreenCanvas ? new OffscreenCanvas(1, 1).getContext('2d') : null
  if (!canvas) return null
  if (canvas.font !== font) canvas.font = font
  return canvas.measureText(line).width
}
