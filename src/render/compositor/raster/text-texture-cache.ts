import { type Bounds, EVERYWHERE } from '../../../document/geometry/bounds.ts'
import { registerBuiltinFonts } from '../../content/fonts/builtin-fonts.ts'
import { fontChanges } from '../../content/fonts/font-registry.ts'
import { pendingFaceAnswers } from '../../content/fonts/instanced-faces.ts'
import { resetRoomyCanvas, SOFTWARE_CANVAS } from '../../content/raster/raster-canvas.ts'
import { drawTextLayout, textPictureSize } from '../../content/text/draw-text-layout.ts'
import type { TextLayoutInput, TextRasterSink } from '../../content/text/text-types.ts'
import { uploadCanvasPart } from '../../gpu/texture-uploads.ts'
import { PaintedPart } from './painted-part.ts'
import { RasterStore } from './raster-store.ts'
import type { ContentRaster, PixelGrid } from './raster-types.ts'

export interface TextTextureEntry extends ContentRaster {
  /** False while a font is still loading: the frame has to be drawn again. */
  isExact: boolean
}

/** The pictures of an engine's text layers, one for each key. */
export class TextTextureCache {
  readonly #gl: WebGL2RenderingContext
  readonly #store: RasterStore<TextTextureEntry & { fontChange: number; part: PaintedPart }>
  readonly #canvas = new OffscreenCanvas(1, 1)
  #scratch: OffscreenCanvas | undefined

  constructor(gl: WebGL2RenderingContext) {
    this.#gl = gl
    this.#store = new RasterStore(gl)
    registerBuiltinFonts()
  }

  /**
   * `seen`: what the frame shows of the layer, from its origin. The input must not change afterwards. Null when there is
   * no canvas to draw on.
   */
  get(
    layerKey: string,
    input: TextLayoutInput,
    grid: PixelGrid = { scale: 1 },
    seen: Bounds = EVERYWHERE,
  ): TextTextureEntry | null {
    const source = [input, grid]
    const known = this.#store.find(layerKey, source)
    if (known?.fontChange === currentFontChange(known?.isExact) && known!.part.shows(seen)) return known!
    const ctx = this.#canvas.getContext('2d', SOFTWARE_CANVAS)
    if (!ctx) return null
    const pendingBefore = pendingFaceAnswers()
    const { sink, painted } = this.#sink(ctx, grid, seen)
    drawTextLayout(input, sink)
    const isExact = pendingFaceAnswers() === pendingBefore
    const { part, pixels } = painted()
    return this.#store.replace(layerKey, source, pixels.width * pixels.height * 4, (texture) => {
      uploadCanvasPart(this.#gl, texture, this.#canvas, pixels)
      return { texture, ...part.place, part, isExact, fontChange: currentFontChange(isExact) }
    })
  }

  /** What the picture of a text covers, without drawing it. */
  sizeOf(input: TextLayoutInput): { width: number; height: number } | null {
    const ctx = this.#canvas.getContext('2d', SOFTWARE_CANVAS)
    return ctx && textPictureSize(input, ctx)
  }

  /** Its picture lies in the canvas's upper left corner, and is known once the text was drawn. */
  #sink(ctx: OffscreenCanvasRenderingContext2D, grid: PixelGrid, seen: Bounds) {
    let part: PaintedPart
    let pixels: { width: number; height: number }
    const sink: TextRasterSink = {
      ctx,
      resize: (width, height) => {
        part = new PaintedPart({ width, height, origin: { x: width / 2, y: height / 2 } }, seen, grid)
        pixels = part.prepare(ctx, resetRoomyCanvas)
        return part.scale
      },
      part: () => part.rect,
      scratch: () => {
        this.#scratch ??= new OffscreenCanvas(1, 1)
        const scratch = this.#scratch.getContext('2d', SOFTWARE_CANVAS)
        if (!scratch) return null
        part.prepare(scratch)
        scratch.textBaseline = 'middle'
        scratch.textAlign = 'left'
        return { ctx: scratch, image: this.#scratch }
      },
    }
    return { sink, painted: () => ({ part, pixels }) }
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
