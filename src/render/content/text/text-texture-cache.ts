import { createLinearTexture } from '../../compositor/gpu/render-target.ts'
import { TextureRetention } from '../../compositor/gpu/texture-retention.ts'
import { uploadImageTexture } from '../../compositor/gpu/texture-uploads.ts'
import { MIN_RASTER_SCALE, snapRasterScale } from '../../compositor/raster/raster-scale.ts'
import { registerBuiltinFonts } from '../fonts/builtin-fonts.ts'
import { fontChanges } from '../fonts/font-registry.ts'
import { pendingFaceAnswers } from '../fonts/instanced-faces.ts'
import { drawTextLayout } from './draw-text-layout.ts'
import type { TextLayoutInput, TextRasterSink } from './text-types.ts'

/** Pixels of a raster on one side. */
const MAX_RASTER_SIZE = 4096

/** Letters are small and many: the processor draws them in a fraction of the time, and the same on every machine. */
const SOFTWARE_CANVAS = { willReadFrequently: true }

export interface TextTextureEntry {
  /** In premultiplied colour. */
  texture: WebGLTexture
  /** In layer pixels; the layer's origin lies in the middle. */
  width: number
  height: number
  key: string
  /** False while a font is still loading: the frame has to be drawn again. */
  isExact: boolean
}

interface CachedText extends TextTextureEntry {
  fontChange: number
}

/** The pictures of an engine's text layers, one for each key. */
export class TextTextureCache {
  readonly #gl: WebGL2RenderingContext
  readonly #entries = new Map<string, CachedText>()
  readonly #retention: TextureRetention
  readonly #canvas = new OffscreenCanvas(1, 1)
  #scratch: OffscreenCanvas | undefined

  constructor(gl: WebGL2RenderingContext) {
    this.#gl = gl
    this.#retention = new TextureRetention(gl, (key) => this.evict(key))
    registerBuiltinFonts()
  }

  /** `rasterScale`: pixels of the buffer per layer pixel. Null when there is no canvas to draw on. */
  get(layerKey: string, input: TextLayoutInput, rasterScale = 1): TextTextureEntry | null {
    const scale = snapRasterScale(rasterScale)
    const key = `${JSON.stringify(input)}|${scale}`
    const entry = this.#entries.get(layerKey)
    if (entry?.key === key && entry.fontChange === currentFontChange(entry.isExact)) {
      this.#retention.touch(layerKey)
      return entry
    }
    const ctx = this.#canvas.getContext('2d', SOFTWARE_CANVAS)
    if (!ctx) return null
    const pendingBefore = pendingFaceAnswers()
    const size = drawTextLayout(input, this.#sink(ctx, scale))
    const isExact = pendingFaceAnswers() === pendingBefore
    const texture = entry?.texture ?? createLinearTexture(this.#gl)
    const drawn = { texture, ...size, key, isExact, fontChange: currentFontChange(isExact) }
    this.#entries.set(layerKey, drawn)
    uploadImageTexture(this.#gl, texture, this.#canvas)
    this.#retention.touch(layerKey, this.#canvas.width * this.#canvas.height * 4)
    return drawn
  }

  #sink(ctx: OffscreenCanvasRenderingContext2D, wantedScale: number): TextRasterSink {
    let scale = wantedScale
    return {
      ctx,
      resize: (width, height) => {
        scale = Math.max(MIN_RASTER_SCALE, Math.min(wantedScale, MAX_RASTER_SIZE / width, MAX_RASTER_SIZE / height))
        resizeCanvas(ctx, width, height, scale)
        return scale
      },
      scratch: (width, height) => {
        this.#scratch ??= new OffscreenCanvas(1, 1)
        const scratch = this.#scratch.getContext('2d', SOFTWARE_CANVAS)
        if (!scratch) return null
        resizeCanvas(scratch, width, height, scale)
        return { ctx: scratch, image: this.#scratch }
      },
    }
  }

  evict(layerKey: string): void {
    const entry = this.#entries.get(layerKey)
    this.#retention.forget(layerKey)
    if (!entry) return
    this.#gl.deleteTexture(entry.texture)
    this.#entries.delete(layerKey)
  }

  /** Deletes every texture; the cache stays usable. */
  clear(): void {
    for (const key of [...this.#entries.keys()]) this.evict(key)
  }

  destroy(): void {
    this.clear()
    this.#retention.clear()
  }
}

/** Text in exactly the right faces changes only with the fonts' files; stand-ins give way to every new face. */
function currentFontChange(isExact: boolean): number {
  return isExact ? fontChanges().sources : fontChanges().all
}

/** Empties the canvas and makes it count in layer pixels. */
function resizeCanvas(ctx: OffscreenCanvasRenderingContext2D, width: number, height: number, scale: number): void {
  const w = Math.max(1, Math.round(width * scale))
  const h = Math.max(1, Math.round(height * scale))
  if (ctx.canvas.width === w && ctx.canvas.height === h) ctx.reset()
  else Object.assign(ctx.canvas, { width: w, height: h })
  ctx.setTransform(scale, 0, 0, scale, 0, 0)
  ctx.textBaseline = 'middle'
  ctx.textAlign = 'left'
}
