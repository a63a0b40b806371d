import type { Color } from '../../document/records/value-types.ts'
import type { DisplayedColors } from '../../render/compositor/color/displayed-colors.ts'
import { GpuMemoryError } from '../../render/gpu/gpu-memory-error.ts'
import type { CompositePicture } from '../../render/gpu/gpu-types.ts'
import { PASS_HEAD_GLSL, ALPHA_GLSL } from '../../render/gpu/pass-glsl.ts'
import { createPassRunner } from '../../render/gpu/pass-runner.ts'
import { packSlots } from '../../render/gpu/pass-uniforms.ts'
import { ProgramCache } from '../../render/gpu/program-cache.ts'
import { createRenderTarget, type GpuRenderTarget } from '../../render/gpu/render-target.ts'
import { ReadBack } from '../cache/target-pixels.ts'
import { planeWeights, videoMatrixOf, type PlaneWeights, type VideoMatrix } from './video-matrix.ts'

// The planes of a picture in video range, four bytes a pixel, one plane after the other.
// uTex0 the frame, row 0 on top; 8, 9 the planes' size, 12 to 14 the colour behind it, 20, 21 where it begins in uTex0,
// 22 the bytes of a row of tints, 24 to 26 and 28 to 30 the weights of the planes. 15 and 23 are the frame's last column
// and row, which go on beyond it: planes have even sides.
const headGlsl = (isPremultiplied: boolean) => `${PASS_HEAD_GLSL}${ALPHA_GLSL}
vec2 lastPixel() { return vec2(U_COLOR1.a, U_PARAMS0.w); }
vec3 overBackground(vec4 c) { return clamp(c.rgb + U_COLOR1.rgb * (1.0 - c.a), 0.0, 1.0); }
vec3 colorAt(vec2 at) {
  return overBackground(${isPremultiplied ? '' : 'premultiplied'}(texelFetch(uTex0, ivec2(min(at, lastPixel()) + U_PARAMS0.xy), 0)));
}
`

const brightnessFrag = (isPremultiplied: boolean) => `${headGlsl(isPremultiplied)}
void main() {
  vec2 at = floor(gl_FragCoord.xy) * vec2(4.0, 1.0);
  mat4x3 colors = mat4x3(colorAt(at), colorAt(at + vec2(1, 0)), colorAt(at + vec2(2, 0)), colorAt(at + vec2(3, 0)));
  outColor = (16.0 + U_PARAMS1.xyz * colors) / 255.0;
}
`

// The GPU averages premultiplied pixels itself, where four of them meet.
const MEAN_GLSL =
  'overBackground(texture(uTex0, (min(at + 1.0, lastPixel() + 0.5) + U_PARAMS0.xy) / vec2(textureSize(uTex0, 0))))'
const STRAIGHT_MEAN_GLSL =
  '(colorAt(at) + colorAt(at + vec2(1, 0)) + colorAt(at + vec2(0, 1)) + colorAt(at + 1.0)) / 4.0'

// A row of the target holds two rows of tints.
const tintFrag = (isPremultiplied: boolean) => `${headGlsl(isPremultiplied)}
vec3 meanAt(vec2 at) { return ${isPremultiplied ? MEAN_GLSL : STRAIGHT_MEAN_GLSL}; }
void main() {
  float column = floor(gl_FragCoord.x) * 4.0;
  float second = step(U_PARAMS0.z, column);
  float row = (floor(gl_FragCoord.y) - U_SIZE.y) * 2.0 + second;
  float red = step(U_SIZE.y / 2.0, row);
  vec2 at = 2.0 * vec2(column - second * U_PARAMS0.z, row - red * U_SIZE.y / 2.0);
  mat4x3 colors = mat4x3(meanAt(at), meanAt(at + vec2(2, 0)), meanAt(at + vec2(4, 0)), meanAt(at + vec2(6, 0)));
  outColor = (128.0 + mix(U_PARAMS1.xyz, U_PARAMS2.xyz, red) * colors) / 255.0;
}
`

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
  readonly #colors: DisplayedColors
  readonly #matrix: VideoMatrix
  readonly #idle: ReadBack[] = []

  /** The sides are even. */
  constructor(gl: WebGL2RenderingContext, width: number, height: number, colors: DisplayedColors) {
    this.#gl = gl
    this.#colors = colors
    this.#matrix = videoMatrixOf(colors.primaries)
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

  /** Makes the planes of a picture over an opaque background. It may be a pixel smaller than they are. */
  convert({ target, shown, isPremultiplied }: CompositePicture, { r, g, b }: Color): void {
    const packed = this.#packed
    const height = this.#height
    const frame = {
      8: [this.#width, height],
      12: [r, g, b, shown.w - 1],
      20: [shown.x, shown.y, this.#stride / 2, shown.h - 1],
    }
    const [light, blue, red] = planeWeights(this.#matrix)
    const pass = createPassRunner(this.#gl, this.#programs, () => packed)
    const draw = (key: string, source: string, weights: Record<number, PlaneWeights>, y: number, h: number) =>
      pass(packed, `${key} ${isPremultiplied}`, source, packSlots({ ...frame, ...weights }), [target.texture], {
        region: { x: 0, y, w: packed.width, h },
      })
    draw('brightness', brightnessFrag(isPremultiplied), { 24: light }, 0, height)
    draw('tints', tintFrag(isPremultiplied), { 24: blue, 28: red }, height, height / 2)
  }

  /** The planes as they are now: the next ones may be made before the answer comes. The caller closes the frame. */
  async read(times: { timestamp: number; duration: number }): Promise<VideoFrame> {
    const readBack = this.#idle.pop() ?? new ReadBack(this.#gl, this.#packed)
    try {
      const data = await readBack.read()
      if (!data) throw new GpuMemoryError('GPU context lost during rendering.')
      const luma = this.#stride * this.#height
      const stride = this.#stride / 2
      return new VideoFrame(data, {
        format: 'I420',
        codedWidth: this.#width,
        codedHeight: this.#height,
        colorSpace: { ...this.#colors, matrix: this.#matrix, fullRange: false } as VideoColorSpaceInit,
        timestamp: Math.round(times.timestamp * 1e6),
        duration: Math.round(times.duration * 1e6),
        layout: [
          { offset: 0, stride: this.#stride },
          { offset: luma, stride },
          { offset: luma * 1.25, stride },
        ],
      })
    } finally {
      this.#idle.push(readBack)
    }
  }

  destroy(): void {
    for (const readBack of this.#idle) readBack.delete()
    this.#packed.delete()
    this.#programs.destroy()
  }
}
