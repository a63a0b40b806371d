import { ALPHA_GLSL, PASS_HEAD_GLSL } from '../../gpu/pass-glsl.ts'
import { DITHERING_GLSL } from './dithering-glsl.ts'

// Positions have texel centres at whole numbers; outside of the picture everything is transparent.
const BETWEEN_TEXELS_GLSL = `${PASS_HEAD_GLSL}${ALPHA_GLSL}
vec4 texelOf(ivec2 p) {
  bool isInside = all(greaterThanEqual(p, ivec2(0))) && all(lessThan(p, textureSize(uTex0, 0)));
  return isInside ? premultiplied(texelFetch(uTex0, p, 0)) : vec4(0.0);
}
vec4 between(vec2 p) {
  vec2 f = fract(p);
  ivec2 i = ivec2(floor(p));
  vec4 top = mix(texelOf(i), texelOf(i + ivec2(1, 0)), f.x);
  return mix(top, mix(texelOf(i + ivec2(0, 1)), texelOf(i + 1), f.x), f.y);
}
`

// A smaller copy, in premultiplied colour, for finding motion. 8 and 9 its size.
export const TEMPORAL_BLUR_ANALYSIS_FRAG = `${BETWEEN_TEXELS_GLSL}
void main() {
  vec2 scale = vec2(textureSize(uTex0, 0)) / U_SIZE.xy;
  vec2 corner = (gl_FragCoord.xy - 0.5) * scale;
  vec4 sum = vec4(0.0);
  for (int i = 0; i < 16; i++) {
    vec4 c = between(corner + (vec2(i % 4, i / 4) + 0.5) * scale / 4.0 - 0.5);
    sum += vec4(clamp(c.rgb, 0.0, 1.0), c.a);
  }
  outColor = sum / 16.0;
}
`

// uTex1 holds the motion of every second pixel of the copy, as parts of the picture. 20 the length of the blur in
// frames, 21 the samples, 22 keeps the alpha, 24 and 25 the copy's size.
export const TEMPORAL_BLUR_APPLY_FRAG = `${BETWEEN_TEXELS_GLSL}${DITHERING_GLSL}
vec2 motionHere() {
  ivec2 last = textureSize(uTex1, 0) - 1;
  vec2 p = 0.5 * (gl_FragCoord.xy / vec2(textureSize(uTex0, 0)) * U_PARAMS1.xy - 0.5);
  p = clamp(p, vec2(0.0), vec2(last));
  ivec2 a = ivec2(p);
  ivec2 b = min(a + 1, last);
  vec2 f = fract(p);
  vec2 top = mix(texelFetch(uTex1, a, 0).xy, texelFetch(uTex1, ivec2(b.x, a.y), 0).xy, f.x);
  return mix(top, mix(texelFetch(uTex1, ivec2(a.x, b.y), 0).xy, texelFetch(uTex1, b, 0).xy, f.x), f.y);
}
void main() {
  vec2 size = vec2(textureSize(uTex0, 0));
  vec4 here = texelFetch(uTex0, ivec2(gl_FragCoord.xy), 0);
  vec2 motion = motionHere() * size * U_PARAMS0.x;
  outColor = here;
  if (dot(motion, motion) < 0.0625) return;
  bool keepsAlpha = U_PARAMS0.z > 0.5;
  float count = min(U_PARAMS0.y, 64.0);
  // Where samples lie further apart than pixels, each pixel has its own, so that no copies are seen.
  float shift = length(motion) > count ? noiseHere() : 0.5;
  vec4 sum = vec4(0.0);
  for (float i = 0.0; i < count; i++) {
    vec2 p = gl_FragCoord.xy - 0.5 + motion * ((i + shift) / count - 0.5);
    sum += between(keepsAlpha ? clamp(p, vec2(0.0), size - 1.0) : p);
  }
  vec3 colour = sum.a > 1e-6 ? sum.rgb / sum.a : vec3(0.0);
  outColor = dithered(vec4(colour, keepsAlpha ? here.a : sum.a / count));
}
`
