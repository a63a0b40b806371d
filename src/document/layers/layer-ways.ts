import { applyAffineLinear2D } from '../geometry/affine-2d.ts'
import { transformVector3 } from '../geometry/matrix-math.ts'
import type { Composition } from '../records/document-types.ts'
import type { Layer } from '../records/layer-types.ts'
import { isLayer3D } from '../records/three-d-switch.ts'
import type { Vec2, Vector } from '../records/value-types.ts'
import { layerRotationScaleMat4 } from './gizmo-frame.ts'
import { scaleRotationMatrix2D } from './layer-placement.ts'

/** Turns a way in a layer's own pixels into the way that its position has to go for it. */
export function layerWayConverter(comp: Composition, layer: Layer, time: number): (way: Vec2) => Vector {
  if (isLayer3D(layer)) {
    const turn = layerRotationScaleMat4(comp, layer, time)
    return ({ x, y }) => transformVector3(turn, { x, y, z: 0 })
  }
  const turn = scaleRotationMatrix2D(comp, layer, time)
  return ({ x, y }) => applyAffineLinear2D(turn, { x, y })
}
