/** Maps (x, y) to (a·x + c·y + e, b·x + d·y + f), written [a, b, c, d, e, f]. */
export type Affine2D = readonly [a: number, b: number, c: number, d: number, e: number, f: number]

/** Sixteen numbers, column by column: the translation is at 12, 13 and 14. A product A·B applies B first. */
// prettier-ignore
export type Mat4 = readonly [
  number, number, number, number, number, number, number, number,
  number, number, number, number, number, number, number, number,
]

/** Nine numbers, column by column. */
export type Mat3 = readonly [number, number, number, number, number, number, number, number, number]

/** [w, x, y, z], of unit length. */
export type Quaternion = readonly [w: number, x: number, y: number, z: number]

/** A composition's camera at one time. A view point v with v.z above `near` is visible. */
export interface CameraView {
  /** From composition space to view space, where the camera looks along +z. */
  view: Mat4
  /** Focal length in pixels. */
  zoom: number
  centerX: number
  centerY: number
  near: number
  orthographic?: { distance: number; scale: number }
  /** Only on cameras that are to blur what is out of focus. */
  dof?: CameraLens
}

/** What decides how a camera blurs what is out of focus. */
export interface CameraLens {
  /** From the camera, at least 1. */
  focusDistance: number
  fStop: number
  /** 0 for a round aperture, else 3 or more. */
  blades: number
  /** Of the aperture, in degrees. */
  rotation: number
  /** Of the aperture's height to its width. */
  ratio: number
}

/** A filled area: polygons of rings, the outer boundary first, then its holes. */
export type Region = RegionPolygon[]
export type RegionPolygon = RegionRing[]
export type RegionRing = [x: number, y: number][]
