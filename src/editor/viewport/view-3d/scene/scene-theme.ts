import type { Color } from '../../../../document/records/value-types.ts'
import { parseCssColor } from '../../../kit/theme/css-color.ts'

export interface SceneTheme {
  axisX: Color
  axisY: Color
  axisZ: Color
  /** Of cameras that aren't selected. */
  camera: Color
  /** Of the composition's edge. */
  frame: Color
}

const GRAY: Color = { r: 0.5, g: 0.5, b: 0.5, a: 1 }
const resolved = new Map<string, Color>()

/** Grey for a text that is no colour. */
export function themeColor(text: string): Color {
  let color = resolved.get(text)
  if (!color) resolved.set(text, (color = parseCssColor(text) ?? GRAY))
  return color
}

export function readSceneTheme(element: Element): SceneTheme {
  const style = getComputedStyle(element)
  const variable = (name: string) => themeColor(style.getPropertyValue(name).trim() || '#888')
  return {
    axisX: themeColor('oklch(0.68 0.25 22)'),
    axisY: themeColor('oklch(0.74 0.2 145)'),
    axisZ: themeColor('oklch(0.66 0.18 255)'),
    camera: variable('--muted-foreground'),
    frame: variable('--border'),
  }
}
