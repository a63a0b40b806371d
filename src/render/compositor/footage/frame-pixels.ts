import type { DrawableSource } from '../engine/video-source-types.ts'
import { brightenBlue, losesBlue } from './film-blue.ts'

/** A frame whose colours are those of sRGB: as RGBA bytes, or as the browser keeps it. */
export interface FramePixels {
  readonly width: number
  readonly height: number
  readonly data: Uint8Array | ImageBitmap
  readonly isOpaque: boolean
}

/** A GPU takes the colours of such frames as they are. Those of other films differ too little to be seen. */
const WIDE_PRIMARIES: ReadonlySet<unknown> = new Set(['smpte432', 'bt2020', 'bt470bg'])

/** The browser darkens such frames when it draws them or makes them a bitmap, but not when it uploads them. */
export function isHdrFrame({ colorSpace }: { colorSpace: VideoColorSpaceInit }): boolean {
  return /^(pq|hlg)$/.test(String(colorSpace.transfer))
}

/**
 * Brings decoded frames to sRGB where uploading them doesn't. Where the processor stands in for the GPU, it converts all:
 * uploading a frame as it is takes over ten times as long there. With a real GPU, most frames needn't leave it at all.
 */
export class FrameConverter {
  readonly #hasGpu: boolean
  /** Used again by the next frame. */
  #spare: Uint8Array | null = null

  constructor(gl: WebGL2RenderingContext) {
    const info = gl.getExtension('WEBGL_debug_renderer_info')
    this.#hasGpu = !/SwiftShader|llvmpipe/.test(String(info && gl.getParameter(info.UNMASKED_RENDERER_WEBGL)))
  }

  /** Null for frames that are to be uploaded as they are. */
  async convert(source: DrawableSource | null): Promise<FramePixels | null> {
    if (typeof VideoFrame === 'undefined' || !(source instanceof VideoFrame)) return null
    const { format, visibleRect, displayWidth: width, displayHeight: height, colorSpace } = source
    if (isHdrFrame(source)) return null
    const isOpaque = format !== null && !format.includes('A')
    if (this.#hasGpu) {
      // Frames of more than 8 bits are converted on their way.
      if (!WIDE_PRIMARIES.has(colorSpace.primaries) || format?.includes('P1')) return null
      return { width, height, data: await createImageBitmap(source), isOpaque }
    }
    if (!isOpaque || visibleRect?.width !== width || visibleRect.height !== height) return null
    const data = this.#spare?.length === width * height * 4 ? this.#spare : new Uint8Array(width * height * 4)
    this.#spare = null
    try {
      await source.copyTo(data, { format: 'RGBA' })
      if (await losesBlue(colorSpace)) brightenBlue(data)
      return { width, height, data, isOpaque }
    } catch {
      // Not every browser converts every format.
      return null
    }
  }

  giveBack(pixels: FramePixels | null): void {
    if (pixels?.data instanceof Uint8Array) this.#spare = pixels.data
    else pixels?.data.close()
  }
}
