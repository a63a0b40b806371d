/*
 * Converts colours between RGB and HSL, with components from 0 to 1 and hue as a fraction of the
 * circle. Both directions read their input through toRgbaComponent, which checks the shape and
 * fills in a missing alpha, so they return four items even for three. Alpha passes through
 * unchanged.
 */
import {
  type FormulaArray,
  type FormulaValue,
  isFormulaArray,
  toFormulaNumber,
  unwrapHostValue,
} from './formula-values.ts'
import { FormulaError } from './formula-vocabulary.ts'

function colorItems(color: FormulaValue): FormulaArray {
  const items = unwrapHostValue(color)
  if (isFormulaArray(items) && (items.length === 3 || items.length === 4)) return items
  throw new FormulaError('Expected an RGB or RGBA color')
}

/** A colour without alpha is opaque. */
export function toRgbaComponent(color: FormulaValue, index: number): number {
  const items = colorItems(color)
  return index < items.length ? toFormulaNumber(items[index]) : 1
}

/** Between 0 and 1, whichever way round the circle it was given. */
function wrapHue(hue: number): number {
  // The remainder keeps the sign of the hue, so one is added and the remainder taken again: -0.25
  // becomes 0.75, and 1.25 becomes 0.25.
  return ((hue % 1) + 1) % 1
}

/**
 * Counts in sixths of the circle. Greys have no hue and would divide by zero, so they give 0. With
 * red strongest and more blue than green the result is negative, which wrapHue puts right.
 */
function hueOf(r: number, g: number, b: number, max: number, chroma: number): number {
  if (chroma === 0) return 0
  if (max === r) return ((g - b) / chroma) % 6
  return max === g ? (b - r) / chroma + 2 : (r - g) / chroma + 4
}

export function rgbToHsl(color: FormulaValue): number[] {
  const [r, g, b, alpha] = [0, 1, 2, 3].map((index) => toRgbaComponent(color, index)) as [
    number,
    number,
    number,
    number,
  ]
  const max = Math.max(r, g, b)
  const min = Math.min(r, g, b)
  const chroma = max - min
  const lightness = (max + min) / 2
  // Black and white would make the divisor zero; their chroma is 0, so they take the first branch.
  const saturation = chroma === 0 ? 0 : chroma / (1 - Math.abs(2 * lightness - 1))
  return [wrapHue(hueOf(r, g, b, max, chroma) / 6), saturation, lightness, alpha]
}

export function hslToRgb(color: FormulaValue): number[] {
  const [h, s, l, alpha] = [0, 1, 2, 3].map((index) => toRgbaComponent(color, index)) as [
    number,
    number,
    number,
    number,
  ]
  const chroma = (1 - Math.abs(2 * l - 1)) * s
  // At least 0 and below 6; the whole part picks the order of the three strengths. For [1/12, 1,
  // 0.5] the sector is 0.5, chroma 1, second 0.5 and base 0, which gives [1, 0.5, 0].
  const sector = wrapHue(h) * 6
  const second = chroma * (1 - Math.abs((sector % 2) - 1))
  const base = l - chroma / 2
  const [strong, middle, weak] = [base + chroma, base + second, base]
  if (sector < 1) return [strong, middle, weak, alpha]
  if (sector < 2) return [middle, strong, weak, alpha]
  if (sector < 3) return [weak, strong, middle, alpha]
  if (sector < 4) return [weak, middle, strong, alpha]
  return sector < 5 ? [middle, weak, strong, alpha] : [strong, weak, middle, alpha]
}
