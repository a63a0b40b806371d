import type { Rgb } from '../../../document/color/color-conversions.ts'
import type { Project } from '../../../document/records/document-types.ts'
import type { Color } from '../../../document/records/value-types.ts'
import { parseCssColor } from './css-color.ts'

/**
 * Answers the colour under a point of the window, or null when the point is outside its picture. Another version of the
 * project has another picture there than the one that is shown.
 */
type EyedropperHook = (clientX: number, clientY: number, project?: Project) => Promise<Color | null>

let currentHook: EyedropperHook | null = null

/** The viewport installs its own sampler, which reads the rendered frame. */
export function setEyedropperHook(hook: EyedropperHook | null) {
  currentHook = hook
}

export const getEyedropperHook = () => currentHook

/** What the page's elements show at a point, by their background colours; null where there are none. */
export function sampleScreenColor(x: number, y: number): Rgb | null {
  const fromTop: Color[] = []
  for (const element of document.elementsFromPoint(x, y)) {
    if (element.hasAttribute('data-color-eyedropper-overlay')) continue
    const color = parseCssColor(getComputedStyle(element).backgroundColor)
    if (color) fromTop.push(color)
    if (color && color.a >= 0.999) break
  }
  if (fromTop.length === 0) return null
  const { r, g, b } = fromTop.reduceRight((below, top) => blendOver(top, below))
  return { r, g, b }
}

function blendOver(top: Color, below: Color): Color {
  const rest = below.a * (1 - top.a)
  const a = top.a + rest
  if (a <= 0) return below
  const mix = (over: number, under: number) => (over * top.a + under * rest) / a
  return { r: mix(top.r, below.r), g: mix(top.g, below.g), b: mix(top.b, below.b), a }
}
