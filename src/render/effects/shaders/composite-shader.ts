import type { EffectPass } from '../../../document/effects/effect-types.ts'
import { asNumber } from '../catalogue/param-values.ts'
import { BLEND_COLORS_GLSL, EFFECT_PRELUDE_GLSL, packUniforms } from './pass-conventions.ts'

// uTex1 the layer before its effects; 20 its opacity, 21 keeps the alpha, 22 puts it behind.
const COMPOSITE_FRAG = `uniform sampler2D uTex1;
void main() {
  vec4 stack = texelFetch(uTex0, ivec2(gl_FragCoord.xy), 0);
  vec4 original = texelFetch(uTex1, ivec2(gl_FragCoord.xy), 0);
  original.a *= U_PARAMS0.x;
  bool isBehind = U_PARAMS0.z > 0.5;
  vec4 top = isBehind ? stack : original;
  vec4 below = isBehind ? original : stack;
  vec3 colour = mix(top.rgb, blendColors(top.rgb, below.rgb), below.a);
  fragColor = straight(vec4(colour * top.a, top.a) + premultiplied(below) * (1.0 - top.a));
  if (U_PARAMS0.y > 0.5) fragColor.a = stack.a;
}
`

export const COMPOSITE_PASS: EffectPass = {
  key: 'composite-fx',
  glsl: `${EFFECT_PRELUDE_GLSL}${BLEND_COLORS_GLSL}${COMPOSITE_FRAG}`,
  blendCode: (params) => asNumber(params['blend']),
  needsLayerOriginal: true,
  isNeutral: (params) => asNumber(params['opacity'], 100) <= 0,
  uniforms: (params) =>
    packUniforms((slots) => {
      const flags = [asNumber(params['rgbOnly']), asNumber(params['order'])]
      slots.set([asNumber(params['opacity'], 100) / 100, ...flags], 20)
    }),
}
