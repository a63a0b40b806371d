import { applyAffine2D, multiplyAffine2D } from '../../../document/geometry/affine-2d.ts'
import type { EvaluatedParams } from '../../../document/records/evaluated-types.ts'
import type { Affine2D } from '../../../document/records/geometry-types.ts'
import { asFinite, asPoint } from '../catalogue/param-values.ts'

/** What the Transform effect does to layer pixels. */
export function transformEffectMatrix(params: EvaluatedParams): Affine2D {
  const radians = (id: string) => (asFinite(params[id]) * Math.PI) / 180
  const skew = Math.tan((Math.min(85, Math.max(-85, asFinite(params['skew']))) * Math.PI) / 180)
  const [cos, sin] = [Math.cos(radians('skewAxis')), Math.sin(radians('skewAxis'))]
  const [turnCos, turnSin] = [Math.cos(radians('rotation')), Math.sin(radians('rotation'))]
  const scale = asPoint(params['scale'], { x: 100, y: 100 })
  const skewed: Affine2D = [1 - skew * cos * sin, -skew * sin * sin, skew * cos * cos, 1 + skew * cos * sin, 0, 0]
  const turned = multiplyAffine2D([turnCos, turnSin, -turnSin, turnCos, 0, 0], skewed)
  const [a, b, c, d] = multiplyAffine2D(turned, [scale.x / 100, 0, 0, scale.y / 100, 0, 0])
  const anchor = applyAffine2D([a, b, c, d, 0, 0], asPoint(params['anchor']))
  const position = asPoint(params['position'])
  return [a, b, c, d, position.x - anchor.x, position.y - anchor.y]
}
