import type { PassUniforms } from '../../document/effects/effect-types.ts'
import { createGpuContext, requireFloatTargets } from '../gpu/gpu-context.ts'
import type { RenderTarget, RunPass, TargetFormat } from '../gpu/gpu-types.ts'
import { createPassRunner } from '../gpu/pass-runner.ts'
import { ProgramCache } from '../gpu/program-cache.ts'
import { createRenderTarget, type GpuRenderTarget } from '../gpu/render-target.ts'

export type Pixel = readonly [r: number, g: number, b: number, a: number]

/** A small picture with straight alpha, row 0 on top, in numbers from 0 to 1 (beyond in float pictures). */
export interface Picture {
  width: number
  height: number
  data: Float32Array
}

export function picture(width: number, height: number, color: (x: number, y: number) => Pixel): Picture {
  const data = new Float32Array(width * height * 4)
  for (let y = 0; y < height; y++) for (let x = 0; x < width; x++) data.set(color(x, y), (y * width + x) * 4)
  return { width, height, data }
}

export function pixelAt({ width, height, data }: Picture, x: number, y: number): number[] {
  if (x < 0 || y < 0 || x >= width || y >= height) throw new RangeError(`No pixel ${x}, ${y} in ${width}×${height}`)
  return [...data.subarray((y * width + x) * 4, (y * width + x) * 4 + 4)]
}

/** The pixel as four bytes, which 8-bit pictures hold exactly. */
export function bytesAt(image: Picture, x: number, y: number): number[] {
  return pixelAt(image, x, y).map((value) => Math.round(value * 255))
}

export function premultiplied(image: Picture): Picture {
  return { ...image, data: image.data.map((value, i) => (i % 4 === 3 ? value : value * image.data[i | 3]!)) }
}

/** Between two pictures of one size, in steps of a byte. */
export function largestDifference(a: Picture, b: Picture): number {
  return Math.round(
    255 * a.data.reduce((largest, value, index) => Math.max(largest, Math.abs(value - b.data[index]!)), 0),
  )
}

/** How many pixels of two pictures of one size differ by more than so many of 255. */
export function differentPixels(a: Picture, b: Picture, tolerance: number): number {
  let count = 0
  for (let i = 0; i < a.data.length; i += 4) {
    if ([0, 1, 2, 3].some((c) => 255 * Math.abs(a.data[i + c]! - b.data[i + c]!) > tolerance)) count++
  }
  return count
}

interface PassJob {
  /** The whole fragment source, from its version line on. */
  glsl: string
  /** All 32 floats, or only some by slot. */
  uniforms?: PassUniforms | Record<number, number>
  inputs?: readonly (Picture | null)[]
  /** The first input's size by default. */
  width?: number
  height?: number
  /** Of the inputs and the result; rgba8 by default. */
  format?: TargetFormat
}

interface PassBench {
  gl: WebGL2RenderingContext
  /** For renderers of several passes, which take it as a callback. */
  pass: RunPass
  /** Runs one pass and returns what it drew. */
  run: (job: PassJob) => Picture
  /** A target that holds the picture; the caller may `delete` it. */
  upload: (image: Picture, format?: TargetFormat) => GpuRenderTarget
  target: (width: number, height: number, format?: TargetFormat) => GpuRenderTarget
  read: (target: RenderTarget) => Picture
}

let shared: PassBench | undefined

/** The bench of this thread: browsers allow few contexts, so all tests share one. */
export function passBench(): PassBench {
  if (!shared || shared.gl.isContextLost()) shared = createPassBench()
  return shared
}

function createPassBench(): PassBench {
  const gl = createTestContext()
  const programs = new ProgramCache(gl)
  const pass = createPassRunner(gl, programs, () => ({ width: 1, height: 1 }))
  const target = (width: number, height: number, format: TargetFormat = 'rgba8') =>
    createRenderTarget(gl, width, height, format)
  const upload = (image: Picture, format: TargetFormat = 'rgba8') => uploadPicture(gl, target, image, format)
  return { gl, pass, target, upload, read: (from) => readPicture(gl, from), run: (job) => runPass(job) }

  function runPass({ glsl, uniforms = {}, inputs = [], format = 'rgba8', ...size }: PassJob): Picture {
    const width = size.width ?? inputs[0]?.width
    const height = size.height ?? inputs[0]?.height
    if (!width || !height) throw new RangeError('A pass without input needs a width and a height')
    const sources = inputs.map((image) => image && upload(image, format))
    const result = target(width, height, format)
    // The source is the key, so that each text has its own program.
    pass(
      result,
      glsl,
      glsl,
      uniformBlock(uniforms),
      sources.map((source) => source?.texture ?? null),
    )
    const image = readPicture(gl, result)
    for (const used of [...sources, result]) used?.delete()
    return image
  }
}

function createTestContext(): WebGL2RenderingContext {
  const gl = createGpuContext(new OffscreenCanvas(1, 1))
  if (!gl) throw new Error('This browser offers no WebGL2.')
  requireFloatTargets(gl)
  return gl
}

function uniformBlock(uniforms: PassUniforms | Record<number, number>): PassUniforms {
  if (uniforms instanceof Float32Array) return uniforms
  const block = new Float32Array(32)
  for (const [slot, value] of Object.entries(uniforms)) block[Number(slot)] = value
  return block
}

function uploadPicture(
  gl: WebGL2RenderingContext,
  target: PassBench['target'],
  { width, height, data }: Picture,
  format: TargetFormat,
) {
  const result = target(width, height, format)
  gl.bindTexture(gl.TEXTURE_2D, result.texture)
  if (format === 'rgba8') {
    const bytes = Uint8Array.from(data, (value) => Math.round(Math.min(1, Math.max(0, value)) * 255))
    gl.texSubImage2D(gl.TEXTURE_2D, 0, 0, 0, width, height, gl.RGBA, gl.UNSIGNED_BYTE, bytes)
  } else {
    gl.texSubImage2D(gl.TEXTURE_2D, 0, 0, 0, width, height, gl.RGBA, gl.FLOAT, data)
  }
  result.drawn = { x: 0, y: 0, w: width, h: height }
  return result
}

function readPicture(gl: WebGL2RenderingContext, target: RenderTarget): Picture {
  const { width, height, drawn } = target
  gl.bindFramebuffer(gl.FRAMEBUFFER, target.fbo)
  target.drawn = drawn
  const isFloat = gl.getParameter(gl.IMPLEMENTATION_COLOR_READ_TYPE) !== gl.UNSIGNED_BYTE
  const data = new Float32Array(width * height * 4)
  if (isFloat) {
    gl.readPixels(0, 0, width, height, gl.RGBA, gl.FLOAT, data)
  } else {
    const bytes = new Uint8Array(width * height * 4)
    gl.readPixels(0, 0, width, height, gl.RGBA, gl.UNSIGNED_BYTE, bytes)
    bytes.forEach((value, index) => (data[index] = value / 255))
  }
  gl.bindFramebuffer(gl.FRAMEBUFFER, null)
  return { width, height, data }
}
