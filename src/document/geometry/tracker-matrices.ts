import type { Layer } from '../records/layer-types.ts'
import type { Affine2D } from './geometry-types.ts'

// Trackers have no samples yet that could be read at a time, so nothing follows one and nothing is stabilised.

export function trackerParentMatrix(_parent: Layer, _child: Layer, _t: number): Affine2D | null {
  return null
}

export function stabilizationMatrix(_layer: Layer, _t: number): Affine2D | null {
  return null
}
