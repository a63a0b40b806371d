import type { EffectPass, PassUniforms } from '../../../document/effects/effect-types.ts'
import type { EvaluatedParams } from '../../../document/records/evaluated-types.ts'
import { blendFunctionGlsl } from '../../gpu/blend-functions-glsl.ts'
import {
  ANGLES_GLSL,
  FROM_LOCAL_GLSL,
  SAMPLE_STRAIGHT_GLSL,
  TO_LOCAL_GLSL,
  UBLOCK_PRELUDE_GLSL,
} from '../../gpu/pass-glsl.ts'

const VERSION_LINE = '#version 300 es'

/**
 * Starts the shader of every effect pass. Lengths in composition pixels go through `bufferPx`; `compPx` is the
 * fragment's place in the composition, also in buffers that reach beyond it: patterns that stand still start from it.
 */
export const EFFECT_PRELUDE_GLSL = `${VERSION_LINE}
${UBLOCK_PRELUDE_GLSL}uniform sampler2D uTex0;
out vec4 fragColor;
float effectRes() { return U_SIZE.w > 0.0 ? U_SIZE.w : 1.0; }
vec2 compPx() { return (gl_FragCoord.xy - uOrigin) / effectRes(); }
float bufferPx(float length) { return length * effectRes(); }
vec2 bufferPx(vec2 offset) { return offset * effectRes(); }
${TO_LOCAL_GLSL}${FROM_LOCAL_GLSL}${SAMPLE_STRAIGHT_GLSL}${ANGLES_GLSL}`

/** The shader for float frames, where it must neither clamp to 0..1 nor expect display values. */
export function toHdrVariant(source: string): string {
  return source.replace(VERSION_LINE, `${VERSION_LINE}\n#define COLOR_HDR 1`)
}

export interface PassProgram {
  /** Under which it is kept once it is compiled. */
  key: string
  glsl: string
  /** In place of the one that covers the target. */
  vertexGlsl?: string
}

/** For passes with a `blendCode`: the colour s blended with d below it. `passProgram` adds the formula. */
export const BLEND_COLORS_GLSL = 'vec3 blendColors(vec3 s, vec3 d);\n'

/** The program that draws a pass on a picture that is opaque everywhere, if it has one for that. */
export function opaqueProgram({ key, opaqueGlsl }: EffectPass, isFloat: boolean): PassProgram | null {
  if (!opaqueGlsl) return null
  return isFloat
    ? { key: `fx-${key}-opaque-hdr`, glsl: opaqueGlsl.hdrGlsl }
    : { key: `fx-${key}-opaque`, glsl: opaqueGlsl.glsl }
}

/** The program that draws a pass; without parameters that of the first blend mode. */
export function passProgram(
  { key, glsl, hdrGlsl, blendCode }: EffectPass,
  isFloat: boolean,
  params: EvaluatedParams = {},
): PassProgram {
  const program =
    isFloat && hdrGlsl !== undefined ? { key: `fx-${key}-hdr`, glsl: hdrGlsl } : { key: `fx-${key}`, glsl }
  if (!blendCode) return program
  const code = Math.round(blendCode(params))
  return {
    key: `${program.key}:${code}${isFloat ? ':float' : ''}`,
    glsl: program.glsl + blendFunctionGlsl(code, isFloat),
  }
}

/** In every effect pass: buffer pixels per composition pixel. The compositor sets it. */
export const RESOLUTION_SLOT = 11

/** The uniforms of a pass; slots that `fill` leaves alone are 0. Slots 0 to 5 and 11 are the compositor's. */
export function packUniforms(fill: (slots: PassUniforms) => void): PassUniforms {
  const slots = new Float32Array(32)
  fill(slots)
  return slots
}
