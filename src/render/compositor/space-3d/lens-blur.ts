import type { PassUniforms } from '../../../document/effects/effect-types.ts'
import type { CameraView, Mat3 } from '../../../document/records/geometry-types.ts'
import type { Vec2 } from '../../../document/records/value-types.ts'
import { LEAST_RADIUS } from '../../effects/shaders/lens-blur-rows.ts'
import { packSlots } from '../../gpu/pass-uniforms.ts'

/** In composition pixels. */
const MAX_RADIUS = 128
/** In buffer pixels: less can't be seen. */
const SMALLEST_RADIUS = 0.01

/**
 * How a camera blurs what it projects. Everything is told by the weight of a pixel, zoom / depth: the number by which
 * homographies from output to flat pixels divide.
 */
export interface LensBlur {
  readonly inverseFocus: number
  readonly inverseZoom: number
  /** Buffer pixels of radius for each unit between the reciprocals of both depths. */
  readonly scale: number
  readonly maxRadius: number
  /** Of the aperture's width to its height. */
  readonly stretch: number
  readonly blades: number
  readonly rotationRadians: number
}

/** Null for cameras that see everything sharp. */
export function lensBlurOf({ dof, zoom }: CameraView, resScale: number, compWidth: number): LensBlur | null {
  if (!dof) return null
  // A lens of 50 mm on film 36 mm wide.
  const diameter = ((compWidth / 36) * 2500 * (compWidth / 1920)) / Math.max(0.1, dof.fStop)
  return {
    inverseFocus: 1 / Math.max(1, dof.focusDistance),
    inverseZoom: 1 / zoom,
    scale: (resScale * diameter) / 2,
    maxRadius: MAX_RADIUS * resScale,
    stretch: 1 / Math.max(0.01, dof.ratio),
    blades: dof.blades,
    rotationRadians: (dof.rotation * Math.PI) / 180,
  }
}

export interface WeightRange {
  min: number
  max: number
}

/** Negative for what lies before the focus. */
export function signedRadius({ inverseFocus, inverseZoom, scale }: LensBlur, weight: number): number {
  return scale * (inverseFocus - weight * inverseZoom)
}

/** The largest radius among pixels with these weights; 0 when none of them is seen to be blurred. */
export function largestRadius(lens: LensBlur, { min, max }: WeightRange): number {
  const radius = Math.min(lens.maxRadius, Math.max(...[min, max].map((weight) => Math.abs(signedRadius(lens, weight)))))
  return radius >= SMALLEST_RADIUS ? radius : 0
}

/** How far the blur carries a picture, in buffer pixels. */
export function lensReach(lens: LensBlur, radius: number): Vec2 {
  const drawn = Math.max(LEAST_RADIUS, radius)
  return radius > 0 ? { x: Math.ceil(drawn * lens.stretch) + 2, y: Math.ceil(drawn) + 2 } : { x: 0, y: 0 }
}

export function lensUniforms(lens: LensBlur, outputToFlat: Mat3, weightLimit: number): PassUniforms {
  return packSlots({
    0: outputToFlat,
    9: Math.min(weightLimit, 3e38),
    10: [lens.inverseFocus, lens.inverseZoom, lens.scale, lens.maxRadius, 1],
    16: 1,
    18: lens.stretch,
    21: [lens.blades, lens.rotationRadians, 1],
  })
}
