import { registerBuiltinFonts } from '../../content/fonts/builtin-fonts.ts'
import { fontChanges } from '../../content/fonts/font-registry.ts'
import { pendingFaceAnswers } from '../../content/fonts/instanced-faces.ts'
import { fittingScale, prepareRaster, resetRoomyCanvas, SOFTWARE_CANVAS } from '../../content/raster/raster-canvas.ts'
import { drawTextLayout, textPictureSize } from '../../content/text/draw-text-layout.ts'
import type { TextLayoutInput, TextRasterSink } from '../../content/text/text-types.ts'
import { uploadCanvasPart } from '../../gpu/texture-uploads.ts'
import { RasterStore } from './raster-store.ts'

export interface TextTextureEntry {
  /** In premultiplied colour. */
  texture: WebGLTexture
  /** In layer pixels; the layer's origin lies in the middle. */
  width: number
  height: number
  /** False while a font is still loading: the frame has to be drawn again. */
  isExact: boolean
}

/** The pictures of an engine's text layers, one for each key. */
export class TextTextureCache {
  readonly #gl: WebGL2RenderingContext
  readonly #store: RasterStore<TextTextureEntry & { fontChange: number }>
  readonly #canvas = new OffscreenCanvas(1, 1)
  /** Of the picture that was drawn last, in the canvas's upper left corner. */
  #pixels = { width: 0, height: 0 }
  #scratch: OffscreenCanvas | undefined

  constructor(gl: WebGL2RenderingContext) {
    this.#gl = gl
    this.#store = new RasterStore(gl)
    registerBuiltinFonts()
  }

  /**
   * `scale`: pixels of the picture per layer pixel. The input must not change afterwards. Null when there is no
   * canvas to draw on.
   */
  get(layerKey: string, input: TextLayoutInput, scale = 1): TextTextureEntry | null {
    const source = [input, scale]
    const known = this.#store.find(layerKey, source)
    if (known?.fontChange === currentFontChange(known?.isExact)) return known!
    const ctx = this.#canvas.getContext('2d', SOFTWARE_CANVAS)
    if (!ctx) return null
    const pendingBefore = pendingFaceAnswers()
    const size = drawTextLayout(input, this.#sink(ctx, scale))
    const isExact = pendingFaceAnswers() === pendingBefore
    const pixels = this.#pixels
    return this.#store.replace(layerKey, source, pixels.width * pixels.height * 4, (texture) => {
      uploadCanvasPart(this.#gl, texture, this.#canvas, pixels)
      return { texture, ...size, isExact, fontChange: currentFontChange(isExact) }
    })
  }

  /** What the picture of a text covers, without drawing it. */
  sizeOf(input: TextLayoutInput): { width: number; height: number } | null {
    const ctx = this.#canvas.getContext('2d', SOFTWARE_CANVAS)
    return ctx && textPictureSize(input, ctx)
  }

  #sink(ctx: OffscreenCanvasRenderingContext2D, wantedScale: number): TextRasterSink {
    let scale = wantedScale
    return {
      ctx,
      resize: (width, height) => {
        scale = fittingScale(wantedScale, width, height)
        this.#pixels = prepareRaster(ctx, width, height, scale, resetRoomyCanvas)
        return scale
      },
      scratch: (width, height) => {
        this.#scratch ??= new OffscreenCanvas(1, 1)
        const scratch = this.#scratch.getContext('2d', SOFTWARE_CANVAS)
        if (!scratch) return null
        prepareRaster(scratch, width, height, scale)
        scratch.textBaseline = 'middle'
        scratch.textAlign = 'left'
        return { ctx: scratch, image: this.#scratch }
      },
    }
  }

  evict(layerKey: string): void {
    this.#store.evict(layerKey)
  }

  /** Deletes every texture; the cache stays usable. */
  clear(): void {
    this.#store.clear()
  }

  destroy(): void {
    this.clear()
  }
}

/** Text in exactly the right faces changes only with the fonts' files; stand-ins give way to every new face. */
function currentFontChange(isExact = true): number {
  return isExact ? fontChanges().sources : fontChanges().all
}
