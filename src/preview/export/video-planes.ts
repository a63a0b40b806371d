import { GpuMemoryError } from '../../render/compositor/gpu/gpu-memory-error.ts'
import { PASS_HEAD_GLSL } from '../../render/compositor/gpu/pass-glsl.ts'
import { createPassRunner } from '../../render/compositor/gpu/pass-runner.ts'
import { ProgramCache } from '../../render/compositor/gpu/program-cache.ts'
import { createRenderTarget, type GpuRenderTarget } from '../../render/compositor/gpu/render-target.ts'
import { readTargetPixels } from '../cache/target-pixels.ts'

// uTex0 an opaque frame, row 0 on top; 8, 9 its size, 20 the bytes of a row of brightness.
// Writes the planes of a BT.709 picture in video range, four bytes a pixel, one plane after the other.
const PLANES_FRAG = `${PASS_HEAD_GLSL}
float brightness(ivec2 at) {
  vec3 color = texelFetch(uTex0, min(at, ivec2(U_SIZE.xy) - 1), 0).rgb;
  return (16.0 + dot(color, vec3(46.559, 156.629, 15.812))) / 255.0;
}
/** Sampled where four pixels meet. */
float tint(ivec2 at, vec3 weights) {
  vec3 color = texture(uTex0, vec2(at * 2 + 1) / U_SIZE.xy).rgb;
  return (128.0 + dot(color, weights)) / 255.0;
}
void main() {
  ivec2 at = ivec2(gl_FragCoord.xy);
  int stride = int(U_PARAMS0.x);
  ivec2 size = ivec2(U_SIZE.xy);
  int column = at.x * 4;
  if (at.y < size.y) {
    outColor = vec4(
      brightness(ivec2(column, at.y)), brightness(ivec2(column + 1, at.y)),
      brightness(ivec2(column + 2, at.y)), brightness(ivec2(column + 3, at.y)));
    return;
  }
  int half_ = stride / 2;
  int index = (at.y - size.y) * stride + column;
  int plane = half_ * (size.y / 2);
  bool isRed = index >= plane;
  if (isRed) index -= plane;
  ivec2 p = ivec2(index % half_, index / half_);
  vec3 weights = isRed ? vec3(112.0, -101.73, -10.27) : vec3(-25.664, -86.336, 112.0);
  outColor = vec4(tint(p, weights), tint(p + ivec2(1, 0), weights), tint(p + ivec2(2, 0), weights), tint(p + ivec2(3, 0), weights));
}
`

export interface VideoPlanes {
  data: Uint8Array<ArrayBuffer>
  layout: { offset: number; stride: number }[]
}

export const VIDEO_PLANES_COLOR_SPACE = {
  primaries: 'bt709',
  transfer: 'bt709',
  matrix: 'bt709',
  fullRange: false,
} as const

/**
 * Turns frames into what video encoders take, on the GPU, and reads them back without making it wait. Encoders take
 * several times as long with a canvas.
 */
export class VideoPlaneReader {
  readonly #gl: WebGL2RenderingContext
  readonly #programs: ProgramCache
  readonly #packed: GpuRenderTarget
  readonly #width: number
  readonly #height: number
  readonly #stride: number

  /** The sides are even. */
  constructor(gl: WebGL2RenderingContext, width: number, height: number) {
    this.#gl = gl
    this.#width = width
    this.#height = height
    this.#stride = Math.ceil(width / 8) * 8
    this.#programs = new ProgramCache(gl)
    this.#packed = createRenderTarget(gl, this.#stride / 4, (height * 3) / 2)
  }

  /** Whether the GPU has room for the planes. */
  static fits(gl: WebGL2RenderingContext, height: number): boolean {
    return (height * 3) / 2 <= (gl.getParameter(gl.MAX_TEXTURE_SIZE) as number)
  }

  /** The frame as it is now: the next one may be drawn before the answer comes. */
  async read(frame: WebGLTexture): Promise<VideoPlanes> {
    const gl = this.#gl
    const uniforms = new Float32Array(32)
    uniforms.set([this.#width, this.#height], 8)
    uniforms[20] = this.#stride
    const pass = createPassRunner(gl, this.#programs, () => this.#packed)
    pass(this.#packed, 'video-planes', PLANES_FRAG, uniforms, [frame])
    const data = await readTargetPixels(gl, this.#packed)
    if (!data) throw new GpuMemoryError('GPU context lost during rendering.')
    const luma = this.#stride * this.#height
    const stride = this.#stride / 2
    return {
      data,
      layout: [
        { offset: 0, stride: this.#stride },
        { offset: luma, stride },
        { offset: luma * 1.25, stride },
      ],
    }
  }

  destroy(): void {
    this.#packed.delete()
    this.#programs.destroy()
  }
}
