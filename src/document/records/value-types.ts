// The forms that a value in a document can take. All are plain JSON.

export interface Vec2 {
  readonly x: number
  readonly y: number
}

export interface Vec3 {
  readonly x: number
  readonly y: number
  readonly z: number
}

/** A position, scale or anchor that has a z only on 3D layers. */
export type Vector = Vec2 | Vec3

/** Red, green, blue and alpha from 0 to 1, with straight alpha. */
export interface Color {
  readonly r: number
  readonly g: number
  readonly b: number
  readonly a: number
}

export interface PathVertex {
  readonly p: Vec2
  /** Bezier handles, relative to `p`. */
  readonly in: Vec2
  readonly out: Vec2
}

/** One run of a path: vertices joined by bezier segments. */
export interface Contour {
  readonly closed: boolean
  readonly vertices: readonly PathVertex[]
}

export type FillRule = 'nonzero' | 'evenodd'

export interface PathValue extends Contour {
  readonly subpaths?: readonly Contour[]
  readonly fillRule?: FillRule
}

export interface GradientStop {
  /** 0 to 1. */
  readonly pos: number
  readonly color: Color
  /** The same on every stop of a gradient. */
  readonly colorSpace?: string
  readonly interpolation?: string
}

export type Gradient = readonly GradientStop[]

/** Geometry that a single effect keeps for itself, such as a puppet mesh. */
type GeometryRecord = { [field: string]: unknown }

export type PropertyValue = number | boolean | string | Vec2 | Vec3 | Color | PathValue | Gradient | GeometryRecord

export interface Rect {
  readonly x: number
  readonly y: number
  readonly w: number
  readonly h: number
}

export type PaintType = 'solid' | 'none' | 'linear' | 'radial' | 'path'

/** How a fill or stroke is coloured; `start` and `end` are fractions of the painted bounds. */
export interface Paint {
  readonly type: PaintType
  readonly start?: Vec2
  readonly end?: Vec2
  readonly stops?: Gradient
}
