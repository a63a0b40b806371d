import { ALPHA_GLSL, PASS_HEAD_GLSL } from '../../gpu/pass-glsl.ts'

// The stages of a blur. All but the first read premultiplied colour, which the GPU's filter may mix, and all write it.

/** Some GPUs round down to half floats; a little more keeps a plain colour from getting darker with every stage. */
const STORE_GLSL = `${PASS_HEAD_GLSL}void store(vec4 c) { outColor = c * 1.000001; }
`

// 0 and 1 are 2 on an axis that is halved, else 1; 2 takes what lies outside for transparent; 3 the margin; 4 and 5 where
// the picture begins in the buffer.
const FIRST_STAGE_GLSL = `${STORE_GLSL}${ALPHA_GLSL}
vec4 texelAt(vec2 p) {
  vec2 inside = clamp(p, vec2(0.5), vec2(textureSize(uTex0, 0)) - 0.5);
  return premultiplied(texelFetch(uTex0, ivec2(inside), 0)) * (U_M0.z > 0.5 && inside != p ? 0.0 : 1.0);
}
`

const PREMULTIPLY_FRAG = `${FIRST_STAGE_GLSL}
void main() { outColor = texelAt(gl_FragCoord.xy - U_M0.w - U_M1.xy); }
`

// Four texels on an axis count 1, 3, 3, 1: with the mean of two, fine patterns would leave waves in the blur.
const HALVING_GLSL = `void main() {
  vec2 size = vec2(textureSize(uTex0, 0));
  vec2 middle = (gl_FragCoord.xy - U_M0.w) * U_M0.xy - U_M1.xy;
  vec2 d = 0.75 * (U_M0.xy - 1.0);
  vec4 a = textureLod(uTex0, (middle - d) / size, 0.0);
  vec4 b = textureLod(uTex0, (middle + d) / size, 0.0);
  vec4 c = a;
  vec4 e = b;
  if (d.x * d.y > 0.0) {
    c = textureLod(uTex0, (middle + vec2(d.x, -d.y)) / size, 0.0);
    e = textureLod(uTex0, (middle - vec2(d.x, -d.y)) / size, 0.0);
  }
  store(finished(0.25 * (a + b + c + e), middle, size));
}
`

// The filter of the GPU is right for straight alpha too where all texels are opaque, or none shows.
const FIRST_HALVING_FRAG = `${FIRST_STAGE_GLSL}
vec4 finished(vec4 mean, vec2 middle, vec2 size) {
  bool isCut = U_M0.z > 0.5 && any(lessThan(min(middle, size - middle), vec2(2.0)));
  bool isRight = mean.a == 0.0 || (mean.a > 0.9999 && !isCut);
  vec2 halved = U_M0.xy - 1.0;
  vec2 span = 1.0 + 3.0 * halved;
  vec4 sum = vec4(0.0);
  for (float i = isRight ? 16.0 : 0.0; i < span.x * span.y; i++) {
    float row = floor(i / span.x);
    vec2 offset = vec2(i - row * span.x, row) - 1.5 * halved;
    vec2 weight = mix(vec2(1.0), 0.5 - 0.25 * abs(offset), halved);
    sum += texelAt(middle + offset) * weight.x * weight.y;
  }
  return isRight ? vec4(mean.rgb, 1.0) * step(0.5, mean.a) : sum;
}
${HALVING_GLSL}`

const HALVING_FRAG = `${STORE_GLSL}vec4 finished(vec4 mean, vec2 middle, vec2 size) { return mean; }
${HALVING_GLSL}`

/** How many weights to each side the slots have room for. */
export const MAX_STAGE_WEIGHTS = 28

// 0 and 1 the way from one tap to the next, in texels; 2 how many taps each side has; 3 the weight of the middle, and
// from 4 on those of the others. `pair` adds up two neighbours on either side.
const tapsFrag = (pair: string, result = 'sum') => `${STORE_GLSL}
vec2 middle;
vec2 way;
vec4 bothSides(float at) { return textureLod(uTex0, middle + way * at, 0.0) + textureLod(uTex0, middle - way * at, 0.0); }
vec4 pair(float at, vec2 weights) { return ${pair}; }
void main() {
  vec2 size = vec2(textureSize(uTex0, 0));
  middle = gl_FragCoord.xy / size;
  way = U_M0.xy / size;
  vec4 here = textureLod(uTex0, middle, 0.0);
  vec4 sum = here * U_M0.w;
  int group = 1;
  float at = 1.0;
  do {
    vec4 weights = uBlock[group++];
    sum += pair(at, weights.xy);
    if (weights.z > 0.0) sum += pair(at + 2.0, weights.zw);
    at += 4.0;
  } while (at <= U_M0.z);
  store(${result});
}
`

/** Along an axis one read between two texels gives both. */
const AXIS_PAIR = 'bothSides(at + weights.y / (weights.x + weights.y)) * (weights.x + weights.y)'

export const BLUR_STAGE_PROGRAMS = {
  premultiply: { key: 'blur-premultiply', glsl: PREMULTIPLY_FRAG },
  firstHalving: { key: 'blur-first-halving', glsl: FIRST_HALVING_FRAG },
  halving: { key: 'blur-halving', glsl: HALVING_FRAG },
  alongAxis: { key: 'blur-along-axis', glsl: tapsFrag(AXIS_PAIR) },
  withinAlpha: { key: 'blur-within-alpha', glsl: tapsFrag(AXIS_PAIR, 'sum * (here.a / max(sum.a, 1e-9))') },
  slanted: { key: 'blur-slanted', glsl: tapsFrag('bothSides(at) * weights.x + bothSides(at + 1.0) * weights.y') },
} as const
