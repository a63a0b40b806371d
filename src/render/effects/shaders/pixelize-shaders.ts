import type { EffectPass } from '../../../document/effects/effect-types.ts'
import { asNumber } from '../catalogue/param-values.ts'
import { acrossCellsGlsl } from './cell-borders-glsl.ts'
import { layerPicturePass } from './layer-picture-passes.ts'
import { packUniforms } from './pass-conventions.ts'

// Each cell has its mean colour. The first pass works it out for every row of a cell, the second for the cell.

// 20 the size of the cells, 21 shows the colour of their middle instead, 22 keeps the layer's outline, 23 adds up rows.
const PIXELIZE_FRAG = `vec4 tap(vec2 place) {
  if (U_PARAMS0.z > 0.5) place = clamp(place, min(0.5 - 0.5 * U_M1.zw, 0.0), max(0.5 * U_M1.zw - 0.5, 0.0));
  return samplePremultiplied(uTex0, fromLocal(place));
}
vec4 inCell(vec2 cell, vec2 p) {
  float size = max(U_PARAMS0.x, 0.001);
  vec2 middle = (cell + 0.5) * size;
  if (U_PARAMS0.y > 0.5) return tap(middle);
  vec2 way = U_PARAMS0.w > 0.5 ? vec2(0.0, 1.0) : vec2(1.0, 0.0);
  if (U_PARAMS0.w < 0.5) middle.y = p.y;
  float count = clamp(ceil(size / pixelSpan(way) - 0.01), 1.0, 64.0);
  vec4 sum = vec4(0.0);
  for (float i = 0.5; i < count; i++) sum += tap(middle + way * (i / count - 0.5) * size);
  return sum / count;
}
${acrossCellsGlsl('vec4')}void main() {
  fragColor = texelHere();
  vec2 p = toLocal(gl_FragCoord.xy);
  if (U_PARAMS0.z > 0.5 && any(greaterThan(abs(p), 0.5 * U_M1.zw))) return;
  float size = max(U_PARAMS0.x, 0.001);
  fragColor = straight(U_PARAMS0.w > 0.5 ? acrossCells(p, vec2(size)) : inCell(floor(p / size), p));
}
`

function pixelizePass(isSecond: boolean): EffectPass {
  return layerPicturePass('pixelate', PIXELIZE_FRAG, {
    contentSpace: true,
    isNeutral: (params) => !isSecond && asNumber(params['sharpColors']) > 0.5,
    staysWithin: (params) => asNumber(params['repeatEdge']) > 0.5,
    readsPerPixel: (slots) => 4 * Math.min(64, slots[20]!),
    uniforms: (params) =>
      packUniforms((slots) => {
        const settings = ['size', 'sharpColors', 'repeatEdge'].map((id) => asNumber(params[id]))
        slots.set([...settings, Number(isSecond)], 20)
      }),
  })
}

export const PIXELIZE_PASSES: readonly EffectPass[] = [pixelizePass(false), pixelizePass(true)]
