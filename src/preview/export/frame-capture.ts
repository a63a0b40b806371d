import { bytesToBase64 } from '../../base/base64.ts'
import { lastFrameTime } from '../../document/evaluation/frame-index.ts'
import type { Composition, Project } from '../../document/records/document-types.ts'
import { acquireSingleFrame } from '../../media/shared/render-jobs.ts'
import { RenderEngine } from '../../render/compositor/engine/render-engine.ts'
import { createGpuContext } from '../../render/gpu/gpu-context.ts'
import { waitForGpu } from '../../render/gpu/gpu-work.ts'
import { createRenderTarget } from '../../render/gpu/render-target.ts'
import { encodePngAside } from './picture-encoder.ts'
import { renderUntilComplete } from './export-frames.ts'

const CAPTURE_MS = 20_000

interface CapturedFrame {
  /** A PNG file. */
  base64: string
  width: number
  height: number
  /** False when some medium did not arrive in time. */
  isComplete: boolean
}

/**
 * Draws one frame in full quality and at full size, apart from the preview, and hands it to `read`. Media get some time
 * to arrive; `isComplete` tells whether all did. `signal` stops the drawing.
 */
export async function withDrawnFrame<Result>(
  project: Project,
  comp: Composition,
  time: number,
  read: (surface: OffscreenCanvas, isComplete: boolean) => Promise<Result>,
  signal = new AbortController().signal,
): Promise<Result> {
  const surface = new OffscreenCanvas(comp.width, comp.height)
  const gl = createGpuContext(surface, { preserveDrawingBuffer: true })
  if (!gl) throw new Error('WebGL2 is not available')
  const engine = new RenderEngine(gl)
  const release = acquireSingleFrame()
  try {
    // A browser short of memory makes the picture smaller without a word.
    if (gl.drawingBufferWidth !== comp.width || gl.drawingBufferHeight !== comp.height) {
      throw new Error('This composition is too large for the graphics card.')
    }
    const target = { fbo: null, width: comp.width, height: comp.height, flipY: true }
    const lastFrame = lastFrameTime(comp.duration, comp.fps)
    const { assets, compositions } = project
    const job = { comp, compositions, assets, time: Math.min(time, lastFrame), target, mode: 'export' as const, signal }
    const isComplete = await renderUntilComplete(engine, job, CAPTURE_MS)
    await waitForGpu(gl, signal, true)
    return await read(surface, isComplete && engine.lackingMedia.length === 0)
  } finally {
    release()
    engine.destroy()
    gl.getExtension('WEBGL_lose_context')?.loseContext()
  }
}

/** One frame in full quality, scaled down to a longest side. */
export function captureCompositionFrame(
  project: Project,
  comp: Composition,
  time: number,
  maxSide: number,
  signal?: AbortSignal,
): Promise<CapturedFrame> {
  const encode = async (surface: OffscreenCanvas, isComplete: boolean) => {
    await halveSurface(surface, maxSide, signal)
    return { ...(await encodeScaled(surface, maxSide)), isComplete }
  }
  return withDrawnFrame(project, comp, time, encode, signal)
}

/**
 * Halves the picture on the GPU as long as it stays large enough. A 2D canvas would scale all of it at once, which can
 * hold the page for seconds.
 */
async function halveSurface(surface: OffscreenCanvas, leastSide: number, signal?: AbortSignal) {
  const gl = surface.getContext('webgl2')!
  let { width, height } = surface
  let fbo: WebGLFramebuffer | null = null
  const copyTo = (target: WebGLFramebuffer | null, newWidth: number, newHeight: number) => {
    gl.bindFramebuffer(gl.READ_FRAMEBUFFER, fbo)
    gl.bindFramebuffer(gl.DRAW_FRAMEBUFFER, target)
    gl.blitFramebuffer(0, 0, width, height, 0, 0, newWidth, newHeight, gl.COLOR_BUFFER_BIT, gl.LINEAR)
  }
  gl.disable(gl.SCISSOR_TEST)
  while (Math.max(width, height) >= 2 * leastSide) {
    const half = createRenderTarget(gl, Math.ceil(width / 2), Math.ceil(height / 2))
    copyTo(half.fbo, half.width, half.height)
    await waitForGpu(gl, signal, true)
    ;({ fbo, width, height } = half)
  }
  if (!fbo) return
  Object.assign(surface, { width, height })
  copyTo(null, width, height)
}

async function encodeScaled(surface: OffscreenCanvas, maxSide: number) {
  const scale = Math.min(1, maxSide / Math.max(surface.width, surface.height))
  const width = Math.max(1, Math.round(surface.width * scale))
  const height = Math.max(1, Math.round(surface.height * scale))
  const file = await encodePngAside(surface, { width, height, colorSpace: 'srgb' })
  return { base64: bytesToBase64(new Uint8Array(await file.arrayBuffer())), width, height }
}
