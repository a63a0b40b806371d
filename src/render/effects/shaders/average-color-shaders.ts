import type { EffectPass, PictureReach } from '../../../document/effects/effect-types.ts'
import type { EvaluatedParams } from '../../../document/records/evaluated-types.ts'
import type { Vec2 } from '../../../document/records/value-types.ts'
import { asFinite, asPoint } from '../catalogue/param-values.ts'
import { layerPicturePass } from './layer-picture-passes.ts'
import { packUniforms } from './pass-conventions.ts'
import { readsAnywhere } from './pass-reach.ts'
import { bounded } from './pattern-param-values.ts'

// The area is read as a block of at most 64 × 64 means, which lies in the picture's corner. The block's columns are
// then added up, and after them the row that is left, so that a single pixel holds the mean of all.

const BLOCK_SIZE_GLSL = `int blockSize() { return clamp(min(textureSize(uTex0, 0).x, textureSize(uTex0, 0).y), 1, 64); }
`

// 20, 21 the middle of the area and 22, 23 its size on the layer, 24 samples to each side of a mean, 25 lets
// the mean fade from the middle to the ellipse within the area.
const BLOCK_FRAG = `${BLOCK_SIZE_GLSL}void main() {
  fragColor = vec4(0.0);
  int n = blockSize();
  if (any(greaterThanEqual(ivec2(gl_FragCoord.xy), ivec2(n)))) return;
  vec2 cell = U_PARAMS0.zw / float(n);
  vec2 corner = U_PARAMS0.xy - 0.5 * U_PARAMS0.zw + floor(gl_FragCoord.xy) * cell;
  vec2 last = vec2(textureSize(uTex0, 0));
  float side = U_PARAMS1.x;
  vec4 sum = vec4(0.0);
  for (float y = 0.5; y < side; y++) {
    for (float x = 0.5; x < side; x++) {
      vec2 place = corner + vec2(x, y) / side * cell;
      vec2 away = 2.0 * (place - U_PARAMS0.xy) / U_PARAMS0.zw;
      float share = U_PARAMS1.y > 0.5 ? max(1.0 - dot(away, away), 0.0) : 1.0;
      vec2 at = fromLocal(place);
      bool isInside = all(greaterThanEqual(at, vec2(0.0))) && all(lessThanEqual(at, last));
      if (isInside && share > 0.0) sum += samplePremultiplied(uTex0, at) * share;
    }
  }
  fragColor = straight(sum / (side * side));
}
`

// 20 adds up the row that is left, 21 what the shares of all places come to.
const FOLD_FRAG = `${BLOCK_SIZE_GLSL}void main() {
  fragColor = vec4(0.0);
  int n = blockSize();
  ivec2 here = ivec2(gl_FragCoord.xy);
  bool isRow = U_PARAMS0.x > 0.5;
  if (here.y > 0 || here.x >= (isRow ? 1 : n)) return;
  vec4 sum = vec4(0.0);
  for (int i = 0; i < n; i++) sum += premultiplied(texelFetch(uTex0, isRow ? ivec2(i, 0) : ivec2(here.x, i), 0));
  fragColor = straight(sum / (float(n) * U_PARAMS0.y));
}
`

// uTex1 the picture. 20 keeps its alpha, 21 how much of it shows.
const APPLY_FRAG = `uniform sampler2D uTex1;
void main() {
  vec4 mean = texelFetch(uTex0, ivec2(0), 0);
  vec4 here = texelFetch(uTex1, ivec2(gl_FragCoord.xy), 0);
  vec4 result = U_PARAMS0.x > 0.5 ? vec4(mean.a > 0.0 ? mean.rgb : here.rgb, here.a) : mean;
  fragColor = straight(mix(premultiplied(result), premultiplied(here), U_PARAMS0.y));
}
`

/** To each side, by quality. */
const SAMPLES: readonly number[] = [2, 3, 4, 6]

const onBlock: PictureReach = {
  reads: readsAnywhere,
  shows: () => ({ minX: 0, minY: 0, maxX: 64, maxY: 64 }),
}

const foldPass = (isRow: boolean, shares = 1): EffectPass =>
  layerPicturePass('average-color-fold', FOLD_FRAG, {
    ...onBlock,
    uniforms: () => packUniforms((slots) => slots.set([Number(isRow), shares], 20)),
  })

interface MeanArea {
  center: Readonly<Vec2>
  size: readonly [width: number, height: number]
  samples: number
}

/**
 * Leaves the mean colour of an area of the layer in the picture's first pixel. A soft area counts less towards its round
 * edge, so that the mean doesn't flicker while it moves over details.
 */
export function meanColorPasses(areaOf: (params: EvaluatedParams) => MeanArea, isSoft = false): readonly EffectPass[] {
  const block = layerPicturePass('average-color-block', BLOCK_FRAG, {
    ...onBlock,
    uniforms: (params) =>
      packUniforms((slots) => {
        const { center, size, samples } = areaOf(params)
        slots.set([asFinite(center.x), asFinite(center.y), ...size, samples, Number(isSoft)], 20)
      }),
  })
  return [block, foldPass(false), foldPass(true, isSoft ? Math.PI / 8 : 1)]
}

export const AVERAGE_COLOR_PASSES: readonly EffectPass[] = [
  ...meanColorPasses((params) => ({
    center: asPoint(params['center']),
    size: [Math.max(1, asFinite(params['width'], 200)), Math.max(1, asFinite(params['height'], 200))],
    samples: SAMPLES[Math.round(asFinite(params['quality'], 2))] ?? 4,
  })),
  layerPicturePass('average-color-apply', APPLY_FRAG, {
    needsOriginal: true,
    reads: readsAnywhere,
    uniforms: (params) =>
      packUniforms((slots) =>
        slots.set([asFinite(params['preserveAlpha'], 1), bounded(params, 'blend', 0, 0, 100) / 100], 20),
      ),
  }),
]
