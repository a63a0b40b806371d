import type { BlendMode } from '../../../document/records/layer-types.ts'
import type { Rect } from '../../../document/records/value-types.ts'
import { containsPixels } from '../gpu/pixel-rect.ts'
import { runComposite } from '../passes/composite-pass.ts'
import { type Drawing, runDrawing, stackDrawing } from '../passes/drawing.ts'
import { pictureDrawing, runMergeStack } from '../passes/stack-passes.ts'
import type { EngineContext, FrameTargets } from './engine-context.ts'
import type { RenderTarget } from './frame-types.ts'

export interface LayerOnTop {
  picture: RenderTarget
  opacity: number
  mode: BlendMode
  /** The caller needs the picture again. */
  isKept?: boolean
}

/**
 * Layers drawn over each other from the bottom up. Those in normal mode are gathered on a target of their own, one
 * pass each, and put over the rest together: that is the same picture with a fraction of the work. Only the pixels
 * that a layer covers are touched. All pictures given are used up, except those that are kept.
 */
export class LayerStack {
  readonly #engine: EngineContext
  readonly #own: FrameTargets
  readonly #canGather: boolean
  /** In straight alpha. */
  #below: RenderTarget
  /** Normal layers over it, premultiplied. */
  #gathered: RenderTarget | null = null
  /** A normal layer that isn't gathered as long as it is the only one. */
  #single: { picture: RenderTarget; opacity: number } | null = null

  constructor(engine: EngineContext, own: FrameTargets) {
    this.#engine = engine
    this.#own = own
    this.#below = own.next()
    this.#canGather = !engine.frame.isFloat || engine.gl.getExtension('EXT_float_blend') !== null
  }

  /** Content that is one pass away, in normal mode. */
  addDrawing(drawing: Drawing, opacity: number): void {
    const { pass } = this.#engine
    if (this.#isEmpty()) runDrawing(pass, this.#below, drawing, opacity)
    else if (this.#canGather) stackDrawing(pass, this.#gather(), drawing, opacity)
    else {
      const picture = this.#own.next()
      runDrawing(pass, picture, drawing)
      this.add({ picture, opacity, mode: 'normal' })
    }
  }

  add({ picture, opacity, mode, isKept = false }: LayerOnTop): void {
    if (!picture.drawn || opacity <= 0) this.#finish(picture, isKept)
    else if (mode !== 'normal' || !this.#canGather) {
      this.flatten()
      this.#blend(picture, opacity, mode)
      this.#finish(picture, isKept)
    } else if (this.#isEmpty() && opacity >= 1 && !isKept) {
      this.#below = this.#own.replace(this.#below, picture)
    } else if (!this.#gathered && !this.#single && !isKept) {
      this.#single = { picture, opacity }
    } else {
      this.#stack(this.#gather(), picture, opacity)
      this.#finish(picture, isKept)
    }
  }

  /** Everything so far as one picture, which still belongs to the stack. */
  flatten(): RenderTarget {
    if (this.#single) {
      const { picture, opacity } = this.#single
      this.#single = null
      this.#blend(picture, opacity, 'normal')
      this.#own.release(picture)
    }
    if (this.#gathered) {
      this.#merge(this.#gathered)
      this.#own.release(this.#gathered)
      this.#gathered = null
    }
    return this.#below
  }

  /** Goes on from what an adjustment made of the flattened picture. */
  replace(picture: RenderTarget): void {
    this.#below = this.#own.replace(this.#below, picture)
  }

  #isEmpty(): boolean {
    return !this.#below.drawn && !this.#gathered && !this.#single
  }

  #gather(): RenderTarget {
    if (this.#gathered) return this.#gathered
    const gathered = this.#own.next()
    this.#gathered = gathered
    if (this.#single) {
      this.#stack(gathered, this.#single.picture, this.#single.opacity)
      this.#own.release(this.#single.picture)
      this.#single = null
    }
    return gathered
  }

  #stack(gathered: RenderTarget, picture: RenderTarget, opacity: number) {
    const drawing = pictureDrawing(picture)
    if (drawing) stackDrawing(this.#engine.pass, gathered, drawing, opacity)
  }

  #merge(gathered: RenderTarget) {
    const { pass } = this.#engine
    if (!this.#below.drawn) runMergeStack(pass, gathered, null, this.#below)
    else this.#drawOnBelow(gathered.drawn, (backdrop, output) => runMergeStack(pass, gathered, backdrop, output))
  }

  #blend(picture: RenderTarget, opacity: number, mode: BlendMode) {
    const { pass } = this.#engine
    // Over nothing, every mode but dissolve shows the layer as it is.
    const alone = !this.#below.drawn && mode !== 'dissolve' ? pictureDrawing(picture) : null
    if (alone) {
      runDrawing(pass, this.#below, alone, opacity)
      return
    }
    this.#drawOnBelow(picture.drawn, (backdrop, output) =>
      runComposite(pass, { layer: picture, backdrop, output, opacity, mode }),
    )
  }

  /** No pass can read what it draws on: that is copied aside, unless all of it is drawn anew. */
  #drawOnBelow(region: Rect | null, draw: (backdrop: WebGLTexture, output: RenderTarget) => void) {
    const below = this.#below
    if (!region) return
    if (containsPixels(region, below.drawn)) {
      const output = this.#own.next()
      draw(below.texture, output)
      this.#below = this.#own.replace(below, output)
      return
    }
    const copy = this.#own.next()
    draw(copy.copyRegion(below, region), below)
    this.#own.release(copy)
  }

  #finish(picture: RenderTarget, isKept: boolean) {
    if (!isKept) this.#own.release(picture)
  }
}
