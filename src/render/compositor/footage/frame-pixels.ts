import { isOpaqueFrame } from '../../gpu/texture-uploads.ts'
import type { DrawableSource } from '../engine/video-source-types.ts'

/** An opaque frame as RGBA bytes. */
export interface FramePixels {
  readonly width: number
  readonly height: number
  readonly data: Uint8Array
}

/**
 * Where the processor stands in for the GPU, uploading a decoded frame as it is takes over ten times as long as having
 * it converted first, for the same pixels. A real GPU is better left to it: its frames needn't leave it at all.
 */
export class FrameConverter {
  readonly #isWorthwhile: boolean
  /** Used again by the next frame. */
  #spare: Uint8Array | null = null

  constructor(gl: WebGL2RenderingContext) {
    const info = gl.getExtension('WEBGL_debug_renderer_info')
    this.#isWorthwhile = /SwiftShader|llvmpipe/.test(String(info && gl.getParameter(info.UNMASKED_RENDERER_WEBGL)))
  }

  /** Null for frames that are to be uploaded as they are. */
  async convert(source: DrawableSource | null): Promise<FramePixels | null> {
    if (!this.#isWorthwhile || !source || !isOpaqueFrame(source)) return null
    const { visibleRect, displayWidth: width, displayHeight: height, colorSpace } = source as VideoFrame
    // The browser darkens these when it converts them, but not when it uploads them.
    if (/^(pq|hlg)$/.test(String(colorSpace.transfer))) return null
    if (visibleRect?.width !== width || visibleRect.height !== height) return null
    const data = this.#spare?.length === width * height * 4 ? this.#spare : new Uint8Array(width * height * 4)
    this.#spare = null
    try {
      await (source as VideoFrame).copyTo(data, { format: 'RGBA' })
      return { width, height, data }
    } catch {
      // Not every browser converts every format.
      return null
    }
  }

  giveBack(pixels: FramePixels | null): void {
    if (pixels) this.#spare = pixels.data
  }
}
