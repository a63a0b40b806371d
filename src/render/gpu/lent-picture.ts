import type { Rect } from '../../document/records/value-types.ts'
import type { RenderTarget } from './gpu-types.ts'
import { allPixels, containsPixels } from './pixel-rect.ts'

interface LentPictureJob {
  /** An opaque picture of somebody else. */
  source: WebGLTexture
  /** Where it lies in the buffer, pixel for pixel. */
  region: Rect
  buffer: { width: number; height: number }
  /** Draws it on a target that holds as long as this object is used. */
  draw: () => RenderTarget
}

/**
 * Stands for a target that would only hold a copy of a picture. That is drawn when somebody reads it who needs all of the
 * buffer; nothing can be drawn on it.
 */
export class LentPicture implements RenderTarget {
  readonly source: WebGLTexture
  readonly width: number
  readonly height: number
  readonly drawn: Rect
  readonly opaque: Rect
  readonly #draw: () => RenderTarget
  #copy: RenderTarget | null = null

  constructor({ source, region, buffer, draw }: LentPictureJob) {
    this.source = source
    this.width = buffer.width
    this.height = buffer.height
    this.drawn = region
    this.opaque = region
    this.#draw = draw
  }

  get fillsBuffer(): boolean {
    return containsPixels(this.opaque, allPixels(this))
  }

  get texture(): WebGLTexture {
    return this.fillsBuffer ? this.source : this.copy().texture
  }

  get drawnTexture(): WebGLTexture {
    return this.fillsBuffer ? this.source : this.copy().drawnTexture
  }

  get fbo(): never {
    throw new Error('Nothing can be drawn on a lent picture.')
  }

  copy(): RenderTarget {
    return (this.#copy ??= this.#draw())
  }

  copyRegion(): never {
    return this.fbo
  }

  fill(): never {
    return this.fbo
  }
}
