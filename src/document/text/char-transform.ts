import type { Color, Vec2 } from '../records/value-types.ts'

/** How a word turns and grows as a whole. */
export interface WordMotion {
  /** The same for all characters of the word. */
  index: number
  sx: number
  sy: number
  rot: number
}

/** How one character is moved away from its place in the text. */
export interface CharTransform {
  /** Pixels; on a path in the direction of the path at that glyph. */
  tx: number
  ty: number
  sx: number
  sy: number
  /** Degrees. */
  rot: number
  blur: number
  /** Added to the axes of a variable font, by tag. */
  axisDelta?: Record<string, number>
  /** What the fill is mixed with, and how much of it, 0 to 1. */
  fill?: Color
  fillMix?: number
  /** The same for neighbours that move as one piece, such as the letters of a word. */
  unit?: number
  /** What of the scale and the angle belongs to its word, which has them about its own middle. */
  word?: WordMotion
  /** On a path: where the pivot goes, in pixels of the raster. */
  pathTo?: Vec2
  pivotY?: number
}
