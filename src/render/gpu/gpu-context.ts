import type { TargetFormat } from './gpu-types.ts'

interface GpuContextOptions {
  /** For surfaces whose pixels are read after the task that drew them. */
  preserveDrawingBuffer?: boolean
}

/** The page's canvases and those of workers, whose code can't name the page's elements. */
export type AnyCanvas = Extract<TexImageSource, { getContext: unknown }>

/** The context that everything here draws on, or null when the machine has none to give. */
export function createGpuContext(
  canvas: AnyCanvas,
  { preserveDrawingBuffer = false }: GpuContextOptions = {},
): WebGL2RenderingContext | null {
  const gl = canvas.getContext('webgl2', {
    alpha: true,
    premultipliedAlpha: true,
    antialias: false,
    depth: false,
    stencil: false,
    preserveDrawingBuffer,
  }) as WebGL2RenderingContext | null
  if (!gl) return null
  gl.disable(gl.DEPTH_TEST)
  gl.disable(gl.BLEND)
  gl.pixelStorei(gl.UNPACK_PREMULTIPLY_ALPHA_WEBGL, false)
  return gl
}

/** Whether the context renders to float targets and filters float textures. Enables both, and float blending. */
export function hasFloatTargets(gl: WebGL2RenderingContext): boolean {
  gl.getExtension('EXT_float_blend')
  return Boolean(gl.getExtension('EXT_color_buffer_float') && gl.getExtension('OES_texture_float_linear'))
}

/** For targets on which many pictures are added up, of which eight bits would lose what each of them adds. */
export function sumFormat(gl: WebGL2RenderingContext, needsFullPrecision: boolean): TargetFormat {
  if (!hasFloatTargets(gl)) return 'rgba8'
  return needsFullPrecision && gl.getExtension('EXT_float_blend') ? 'rgba32f' : 'rgba16f'
}

export function requireFloatTargets(gl: WebGL2RenderingContext): void {
  if (hasFloatTargets(gl)) return
  throw new Error(
    'HDR EXR requires floating-point render targets and float texture filtering on this GPU. No 8-bit fallback is used.',
  )
}
