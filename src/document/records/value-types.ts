// The forms that a value in a document can take. All are plain JSON and are never changed in place,
// except on the working copy that the editor store hands to an updater.

export interface Vec2 {
  x: number
  y: number
}

export interface Vec3 {
  x: number
  y: number
  z: number
}

/** A position, scale or anchor that has a z only on 3D layers. */
export type Vector = Vec2 | Vec3

/** Red, green, blue and alpha from 0 to 1, with straight alpha. */
export interface Color {
  r: number
  g: number
  b: number
  a: number
}

export interface PathVertex {
  p: Vec2
  /** Bezier handles, relative to `p`. */
  in: Vec2
  out: Vec2
}

/** One run of a path: vertices joined by bezier segments. */
export interface Contour {
  closed: boolean
  vertices: PathVertex[]
}

export type FillRule = 'nonzero' | 'evenodd'

export interface PathValue extends Contour {
  subpaths?: Contour[]
  fillRule?: FillRule
}

export interface GradientStop {
  /** 0 to 1. */
  pos: number
  color: Color
  /** The same on every stop of a gradient. */
  colorSpace?: string
  interpolation?: string
}

export type Gradient = GradientStop[]

/** Geometry that a single effect keeps for itself, such as a puppet mesh. */
type GeometryRecord = { [field: string]: unknown }

export type PropertyValue = number | boolean | string | Vec2 | Vec3 | Color | PathValue | Gradient | GeometryRecord

export interface Rect {
  x: number
  y: number
  w: number
  h: number
}

export type PaintType = 'solid' | 'none' | 'linear' | 'radial' | 'path'

/** How a fill or stroke is coloured; `start` and `end` are fractions of the painted bounds. */
export interface Paint {
  type: PaintType
  start?: Vec2
  end?: Vec2
  stops?: Gradient
}
