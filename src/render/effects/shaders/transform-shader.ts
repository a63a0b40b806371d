import { clamp } from '../../../base/clamp.ts'
import type { ShownJob } from '../../../document/effects/effect-types.ts'
import { invertAffine2D, multiplyAffine2D } from '../../../document/geometry/affine-2d.ts'
import { type Bounds, mapBounds } from '../../../document/geometry/bounds.ts'
import { asNumber, asPoint } from '../catalogue/param-values.ts'
import { packUniforms } from './pass-conventions.ts'
import { transformEffectMatrix } from './transform-effect-matrix.ts'
import { warpPass } from './warp-passes.ts'

// 20 to 25 lead back to where a pixel of the layer was; 26 the opacity.
const TRANSFORM_MAP = `vec2 sourceOf(vec2 p) {
  return mat2(U_PARAMS0.xy, U_PARAMS0.zw) * (p + U_SIZE.xy) + onContent(U_PARAMS1.xy);
}
`
const TRANSFORM_MAIN = `void main() {
  fragColor = unchanged();
  if (isFlat()) return;
  fragColor = U_PARAMS1.z > 0.0 ? straight(warpedPixel()) : vec4(0.0);
  fragColor.a *= U_PARAMS1.z;
}
`

function transformedBounds({ before, params, place: { matrix } }: ShownJob): Bounds {
  const inverse = invertAffine2D(matrix)
  if (!inverse) return before
  return mapBounds(multiplyAffine2D(matrix, multiplyAffine2D(transformEffectMatrix(params), inverse)), before)
}

export const TRANSFORM_PASS = warpPass({
  key: 'transform-fx',
  shows: transformedBounds,
  map: TRANSFORM_MAP,
  main: TRANSFORM_MAIN,
  isInputMoved: true,
  isSmooth: true,
  mostSamples: 16,
  isNeutral: (params) => {
    const [anchor, position, scale] = [params['anchor'], params['position'], params['scale'] ?? { x: 100, y: 100 }]
    const isInPlace = asPoint(anchor).x === asPoint(position).x && asPoint(anchor).y === asPoint(position).y
    const isWhole = asPoint(scale).x === 100 && asPoint(scale).y === 100 && asNumber(params['opacity'], 100) >= 100
    return isInPlace && isWhole && asNumber(params['skew']) === 0 && asNumber(params['rotation']) % 360 === 0
  },
  uniforms: (params) =>
    packUniforms((slots) => {
      const inverse = invertAffine2D(transformEffectMatrix(params))
      const opacity = clamp(asNumber(params['opacity'], 100) / 100, 0, 1)
      if (inverse) slots.set([...inverse, opacity], 20)
    }),
})
