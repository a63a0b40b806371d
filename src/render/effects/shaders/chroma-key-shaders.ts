import { clamp } from '../../../base/clamp.ts'
import type { EffectPass } from '../../../document/effects/effect-types.ts'
import type { EvaluatedParams } from '../../../document/records/evaluated-types.ts'
import { asFinite } from '../catalogue/param-values.ts'
import { TEXEL_AND_LUMA_GLSL } from './color-models-glsl.ts'
import { rgbOf } from './color-passes.ts'
import { EFFECT_PRELUDE_GLSL, packUniforms } from './pass-conventions.ts'
import { boxOfReach, readsAround } from './pass-reach.ts'

// Chroma Key: a matte from the colour of the screen, shrunk or grown, softened, and put to use. From the first pass to
// the last, pictures are premultiplied, so that the matte's neighbours never draw edges towards black.

/**
 * `keyed`: a texel without its screen colour; its alpha is lower the more the screen shows. 12 to 14 the key colour,
 * 20 gain, 21 balance, 22 and 23 what becomes black and white in the matte, 24 spill suppression, 25 its bias.
 */
const CHROMA_KEY_SOURCE_GLSL = `vec4 keyed(vec4 c) {
  vec3 key = clamp(U_COLOR1.rgb, 0.0, 1.0);
  vec3 rgb = clamp(c.rgb, 0.0, 1.0);
  vec3 beyond = c.rgb - rgb;
  int own = key.g > max(key.r, key.b) ? 1 : key.b >= key.r ? 2 : 0;
  int a = own == 0 ? 1 : 0;
  int b = own == 2 ? 1 : 2;
  float others = mix(min(rgb[a], rgb[b]), max(rgb[a], rgb[b]), U_PARAMS0.y);
  float keyOthers = mix(min(key[a], key[b]), max(key[a], key[b]), U_PARAMS0.y);
  float presence = clamp((rgb[own] - others) / max(key[own] - keyOthers, 0.001), 0.0, 2.0) * U_PARAMS0.x;
  float alpha = clamp(1.0 - presence, 0.0, 1.0);
  alpha = clamp((alpha - U_PARAMS0.z) / max(U_PARAMS0.w - U_PARAMS0.z, 0.001), 0.0, 1.0);
  float spill = U_PARAMS1.x;
  if (spill > 0.001) {
    float kept = min(rgb[own], mix(rgb[own], others, spill));
    float lost = (rgb[own] - kept) * vec3(0.2126, 0.7152, 0.0722)[own];
    rgb[own] = kept;
    rgb += U_PARAMS1.y * lost;
  }
  return vec4(clamp(rgb, 0.0, 1.0) + beyond, alpha * c.a);
}
`

/** `matteAt`: a premultiplied picture between its texels, empty outside. */
const CHROMA_KEY_SAMPLE_GLSL = `vec4 matteAt(vec2 position) {
  vec2 uv = position / vec2(textureSize(uTex0, 0));
  return clamp(uv, 0.0, 1.0) == uv ? texture(uTex0, uv) : vec4(0.0);
}
`

const CHROMA_KEY_MATTE_FRAG = `void main() { fragColor = premultiplied(keyed(texelHere())); }
`

// 20 how far the matte moves, in hundredths of three composition pixels; grown edges take the colour of the neighbour
// that they come from. The whole disc is searched, so that small holes are found too.
const CHROMA_KEY_CHOKE_FRAG = `vec4 donor;
float alpha;
void visit(vec2 offset, bool shrinks) {
  vec4 found = matteAt(gl_FragCoord.xy + offset);
  if (shrinks) alpha = min(alpha, found.a);
  else if (found.a > alpha) {
    donor = found;
    alpha = found.a;
  }
}
void main() {
  donor = texelHere();
  alpha = donor.a;
  float choke = U_PARAMS0.x;
  if (abs(choke) >= 1e-5) {
    bool shrinks = choke > 0.0;
    float radius = bufferPx(0.03 * abs(choke));
    for (int y = -3; y <= 3; y++) {
      for (int x = -3; x <= 3; x++) {
        if (x * x + y * y <= 9) visit(vec2(x, y) * radius / 3.0, shrinks);
      }
    }
    for (int i = 0; i < 24; i++) {
      float angle = float(i) * 0.261799388;
      visit(radius * vec2(cos(angle), sin(angle)), shrinks);
    }
  }
  fragColor = vec4(donor.a > 1e-5 ? donor.rgb / donor.a * alpha : vec3(0.0), alpha);
}
`

// 20 the radius in composition pixels, 21 and 22 the axis.
const CHROMA_KEY_SOFTEN_FRAG = `void main() {
  float radius = bufferPx(U_PARAMS0.x);
  if (radius < 1e-5) {
    fragColor = texelHere();
    return;
  }
  int steps = int(clamp(ceil(radius), 1.0, 64.0));
  float spacing = radius / float(steps);
  float sigma = max(radius * 0.5, 1e-5);
  vec4 sum = vec4(0.0);
  float total = 0.0;
  for (int i = -steps; i <= steps; i++) {
    float away = float(i) * spacing;
    float weight = exp(-0.5 * away * away / (sigma * sigma));
    sum += weight * matteAt(gl_FragCoord.xy + away * U_PARAMS0.yz);
    total += weight;
  }
  fragColor = sum / total;
}
`

// uTex0 the finished matte, uTex1 what the effect was given. 26 the view: result, matte, screen, despilled source.
// Where the matte shows no more than the key kept, the colour is the source's own.
const CHROMA_KEY_POST_FRAG = `uniform sampler2D uTex1;
void main() {
  vec4 matte = texelHere();
  vec4 source = texelFetch(uTex1, ivec2(gl_FragCoord.xy), 0);
  vec4 own = keyed(source);
  float view = U_PARAMS1.z;
  if (view > 2.5) fragColor = vec4(own.rgb, source.a);
  else if (view > 1.5) fragColor = vec4(vec3(1.0 - matte.a), 1.0);
  else if (view > 0.5) fragColor = vec4(vec3(matte.a), 1.0);
  else {
    bool isSeen = matte.a > 1e-5;
    vec3 edge = isSeen ? matte.rgb / matte.a : own.rgb;
    float share = isSeen ? clamp(own.a / matte.a, 0.0, 1.0) : 1.0;
    fragColor = vec4(mix(edge, own.rgb, share), matte.a);
  }
}
`

/** The slots of the matte and post passes. Values from outside a slider's range are brought into it. */
export function packChromaKeyUniforms(params: EvaluatedParams) {
  const numberOf = (id: string, fallback: number, min: number, max: number) =>
    clamp(asFinite(params[id], fallback), min, max)
  return packUniforms((slots) => {
    slots.set([...rgbOf(params, 'keyColor', SCREEN_GREEN), 1], 12)
    slots[20] = numberOf('screenGain', 100, 10, 200) / 100
    slots[21] = numberOf('screenBalance', 50, 0, 100) / 100
    slots[22] = numberOf('clipBlack', 0, 0, 100) / 100
    slots[23] = numberOf('clipWhite', 100, 0, 100) / 100
    slots[24] = numberOf('spillSuppression', 66, 0, 100) / 100
    slots[25] = numberOf('despillBias', 50, 0, 100) / 100
    slots[26] = Math.round(numberOf('view', 0, 0, 3))
    slots[27] = numberOf('matteChoke', 0, -100, 100)
    slots[28] = numberOf('matteSoftness', 0, 0, 50)
  })
}

export const SCREEN_GREEN = { r: 0.1, g: 0.75, b: 0.2, a: 1 }

const chokeOf = (params: EvaluatedParams) => packChromaKeyUniforms(params)[27]!
const softnessOf = (params: EvaluatedParams) => packChromaKeyUniforms(params)[28]!
const viewOf = (params: EvaluatedParams) => packChromaKeyUniforms(params)[26]!

const MATTE_GLSL = `${EFFECT_PRELUDE_GLSL}${TEXEL_AND_LUMA_GLSL}`

function softenPass(key: string, axisSlot: number): EffectPass {
  return {
    key,
    glsl: `${MATTE_GLSL}${CHROMA_KEY_SAMPLE_GLSL}${CHROMA_KEY_SOFTEN_FRAG}`,
    uniforms: (params) =>
      packUniforms((slots) => {
        slots[20] = softnessOf(params)
        slots[axisSlot] = 1
      }),
    isNeutral: (params) => softnessOf(params) < 1e-5,
    reads: (params, { scale }) => {
      const reach = softnessOf(params) * scale
      return axisSlot === 21 ? boxOfReach(reach, 0) : boxOfReach(0, reach)
    },
    readsPerPixel: (slots) => 1 + 2 * Math.min(64, Math.ceil(slots[20]! * slots[11]!)),
  }
}

export const CHROMA_KEY_PASSES: readonly EffectPass[] = [
  {
    key: 'chroma-key-matte',
    glsl: `${MATTE_GLSL}${CHROMA_KEY_SOURCE_GLSL}${CHROMA_KEY_MATTE_FRAG}`,
    uniforms: packChromaKeyUniforms,
    staysWithin: () => true,
  },
  {
    key: 'chroma-key-choke',
    glsl: `${MATTE_GLSL}${CHROMA_KEY_SAMPLE_GLSL}${CHROMA_KEY_CHOKE_FRAG}`,
    uniforms: (params) => packUniforms((slots) => (slots[20] = chokeOf(params))),
    isNeutral: (params) => Math.abs(chokeOf(params)) < 1e-5,
    reads: readsAround((params) => 0.03 * Math.abs(chokeOf(params))),
    staysWithin: (params) => chokeOf(params) >= 0,
  },
  softenPass('chroma-key-soften-h', 21),
  softenPass('chroma-key-soften-v', 22),
  {
    key: 'chroma-key-post',
    glsl: `${MATTE_GLSL}${CHROMA_KEY_SOURCE_GLSL}${CHROMA_KEY_POST_FRAG}`,
    uniforms: packChromaKeyUniforms,
    needsOriginal: true,
    staysWithin: (params) => viewOf(params) === 0 || viewOf(params) === 3,
    showsHiddenColor: (params) => viewOf(params) !== 0 && viewOf(params) !== 3,
  },
]
