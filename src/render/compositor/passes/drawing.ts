import type { PassUniforms } from '../../../document/effects/effect-types.ts'
import type { Rect } from '../../../document/records/value-types.ts'
import type { RenderTarget, RunPass, Quad } from '../../gpu/gpu-types.ts'
import { continuedGlsl } from '../../gpu/pass-glsl.ts'
import { containsPixels } from '../../gpu/pixel-rect.ts'

/** A layer's content as one pass, ready to be drawn alone or over other layers. */
export interface Drawing {
  readonly key: string
  readonly source: string
  readonly vertexSource?: string
  readonly uniforms: PassUniforms
  readonly inputs: readonly WebGLTexture[]
  /** The whole pixels that it touches; null when nothing of it can be seen. */
  readonly region: Rect | null
  /** Round content that is turned, whose region is up to twice as large as itself. */
  readonly quad?: Quad | undefined
  /** Pixels of which it is known that nothing shines through. */
  readonly opaque?: Rect | null
  /** Of those that have the same opaque colour everywhere. */
  readonly color?: readonly [number, number, number]
  /** Of those that only copy all of an opaque picture, pixel for pixel. */
  readonly picture?: WebGLTexture | undefined
}

/** Whether it is opaque wherever it draws. */
export function isSolid({ region, opaque = null }: Drawing): boolean {
  return opaque !== null && containsPixels(opaque, region)
}

/** Slot of every drawing's uniforms that says how far it is faded out, from 0 to 1. */
const FADE_SLOT = 31
/**
 * shown: what every drawing writes. Transparent pixels hold nothing: colour under them would come out as a box round the
 * layer, where effects make them visible or other layers read them as a map.
 */
export const SHOWN_GLSL = `vec4 shown(vec3 color, float alpha) {
  return alpha > 1e-6 ? vec4(color, alpha * (1.0 - U_PARAMS2.w)) : vec4(0.0);
}
`

/** Draws it in straight alpha on a target that holds nothing within its region. */
export function runDrawing(pass: RunPass, target: RenderTarget, drawing: Drawing, opacity = 1): void {
  const { key, source, vertexSource, uniforms, inputs, region, color } = drawing
  if (color && region) {
    target.fill(region, [...color, opacity])
    return
  }
  uniforms[FADE_SLOT] = 1 - opacity
  pass(target, key, source, uniforms, inputs, { region, vertexSource })
}

/** Draws it over what the target holds, which is and stays premultiplied. */
export function stackDrawing(pass: RunPass, target: RenderTarget, drawing: Drawing, opacity: number): void {
  const { key, source, vertexSource, uniforms, inputs, region } = drawing
  uniforms[FADE_SLOT] = 1 - opacity
  pass(target, key, source, uniforms, inputs, { region, vertexSource, quad: drawing.quad, isStacked: true })
}

const OVER_PICTURE_GLSL = 'uniform sampler2D uTex3;\n'
const PICTURE_GLSL = 'texelFetch(uTex3, ivec2(gl_FragCoord.xy - uOrigin), 0)'
const overPictureSources = new Map<string, string>()

/**
 * Draws it together with an opaque picture below it, on a target that holds nothing. Both cover the same pixels, from the
 * composition's corner on.
 */
export function drawOverPicture(
  pass: RunPass,
  target: RenderTarget,
  { key, source, vertexSource, uniforms, inputs, region }: Drawing,
  opacity: number,
  picture: WebGLTexture,
): void {
  let glsl = overPictureSources.get(key)
  if (!glsl) {
    const ending = (result: string) => `${result} = vec4(mix(${PICTURE_GLSL}.rgb, ${result}.rgb, ${result}.a), 1.0);`
    overPictureSources.set(key, (glsl = continuedGlsl(source, OVER_PICTURE_GLSL, ending)))
  }
  uniforms[FADE_SLOT] = 1 - opacity
  const [first = null, second = null, third = null] = inputs
  pass(target, `${key} over a picture`, glsl, uniforms, [first, second, third, picture], { region, vertexSource })
}

/** Adds it, weighted, to what the target holds, which is and stays premultiplied. */
export function addDrawing(pass: RunPass, target: RenderTarget, drawing: Drawing, weight: number): void {
  const { key, source, vertexSource, uniforms, inputs, region } = drawing
  uniforms[FADE_SLOT] = 1 - weight
  pass(target, key, source, uniforms, inputs, { region, vertexSource, quad: drawing.quad, isAdded: true })
}
