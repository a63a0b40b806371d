import type { Color } from '../../../document/records/value-types.ts'

let context: CanvasRenderingContext2D | null | undefined

function onePixel(): CanvasRenderingContext2D | null {
  if (typeof document === 'undefined') return null
  if (context !== undefined) return context
  const canvas = document.createElement('canvas')
  canvas.width = canvas.height = 1
  context = canvas.getContext('2d', { willReadFrequently: true })
  return context
}

/** Any colour that CSS can write. Null for other texts, for colours that show nothing, and where there is no page. */
export function parseCssColor(text: string): Color | null {
  const pixel = onePixel()
  if (!pixel || !text) return null
  // A text that is no colour leaves the fill as it was, whatever it was.
  const isColor = ['#010203', '#030201'].some((before) => {
    pixel.fillStyle = before
    pixel.fillStyle = text
    return pixel.fillStyle !== before
  })
  if (!isColor) return null
  pixel.clearRect(0, 0, 1, 1)
  pixel.fillRect(0, 0, 1, 1)
  const [r = 0, g = 0, b = 0, a = 0] = pixel.getImageData(0, 0, 1, 1).data
  return a === 0 ? null : { r: r / 255, g: g / 255, b: b / 255, a: a / 255 }
}
