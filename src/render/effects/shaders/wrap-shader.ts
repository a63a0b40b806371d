import { clamp } from '../../../base/clamp.ts'
import { mapBounds } from '../../../document/geometry/bounds.ts'
import type { EvaluatedParams } from '../../../document/records/evaluated-types.ts'
import { asFinite, asPoint } from '../catalogue/param-values.ts'
import { packUniforms } from './pass-conventions.ts'
import { bounded } from './pattern-param-values.ts'
import { warpPass } from './warp-passes.ts'

const TILE = 0
const MIRROR = 1

// 20, 21 how far the picture is moved, as parts of its size; 22 what comes in at the other side: the same, mirrored, the
// border stretched or nothing.
const WRAP_MAP = `vec2 sourceOf(vec2 p) {
  if (any(greaterThan(abs(p), halfSize() * 1.00001))) return NOWHERE;
  vec2 size = 2.0 * halfSize();
  vec2 q = (p + halfSize()) / size - U_PARAMS0.xy;
  float mode = U_PARAMS0.z;
  if (mode < 0.5) q = U_PARAMS0.xy == vec2(0.0) ? q : fract(q);
  else if (mode < 1.5) q = 1.0 - abs(mod(q, 2.0) - 1.0);
  else if (mode < 2.5) q = clamp(q, 0.0, 1.0);
  else if (any(lessThan(q, vec2(-1e-5))) || any(greaterThan(q, vec2(1.00001)))) return NOWHERE;
  return q * size - halfSize();
}
`

const WRAP_COLOR = `vec4 colourAt(vec2 p) {
  vec2 q = sourceOf(p);
  return q == NOWHERE ? vec4(0.0) : contentAt(toInput(q));
}
`

/** Percent as parts, without the rounds that change nothing. */
function offsetPart(value: number, mode: number): number {
  if (mode > MIRROR) return clamp(value / 100, -1, 1)
  return (value % (mode === TILE ? 100 : 200)) / 100
}

const modeOf = (params: EvaluatedParams) => Math.round(bounded(params, 'extension', 0, 0, 3))

export const WRAP_PASS = warpPass({
  key: 'wrap',
  shows: ({ place }) => mapBounds(place.matrix, place.content),
  map: WRAP_MAP,
  color: WRAP_COLOR,
  uniforms: (params) =>
    packUniforms((slots) => {
      const { x, y } = asPoint(params['offset'])
      const mode = modeOf(params)
      slots.set([offsetPart(asFinite(x), mode), offsetPart(asFinite(y), mode), mode], 20)
    }),
})
