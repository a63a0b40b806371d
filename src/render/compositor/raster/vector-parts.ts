import { isSameValue } from '../../../base/same-value.ts'
import { type Bounds, uniteBounds } from '../../../document/geometry/bounds.ts'
import { currentFrame } from '../../gpu/texture-retention.ts'
import { decodeVectorPart } from './image-decoding.ts'
import { FailedImages } from './failed-images.ts'
import { PaintedPart } from './painted-part.ts'
import { RasterStore } from './raster-store.ts'
import type { ContentRaster, VectorPartRequest } from './raster-types.ts'

/** All that one frame shows of a layer: with motion blur, it is seen in several places and sizes. */
interface FrameView {
  frame: number
  first: { seen: Bounds; scale: number }
  seen: Bounds
  scale: number
}

interface VectorPart extends ContentRaster {
  part: PaintedPart
  view: FrameView
  /** As it was asked for. */
  scale: number
}

/** A finer picture than is needed will do, up to here. */
const MOST_FINENESS = 1.25

/** What is seen of vector images, drawn in the size in which it is seen; one picture for each layer. */
export class VectorParts {
  readonly #gl: WebGL2RenderingContext
  readonly #onLoad: (load: Promise<void>) => void
  readonly #store: RasterStore<VectorPart>
  readonly #views = new Map<string, FrameView>()
  /** Under way. */
  readonly #loads = new Map<string, object>()
  readonly #failed = new FailedImages()

  constructor(gl: WebGL2RenderingContext, onLoad: (load: Promise<void>) => void) {
    this.#gl = gl
    this.#onLoad = onLoad
    this.#store = new RasterStore(gl)
  }

  /** Until the picture is there, the last one may do. */
  get(request: VectorPartRequest): { raster: ContentRaster | null; isExact: boolean } {
    const { key, url, scale, seen } = request
    const view = this.#viewOf(request)
    const known = this.#store.find(key, url)
    const isShown = known?.part.shows(seen) ?? false
    const isFine = known && known.scale >= scale && (known.view === view || known.scale <= MOST_FINENESS * scale)
    const isExact = (isShown && isFine) || this.#failed.has(key, url)
    if (!isExact && !this.#loads.has(key)) this.#onLoad(this.#load(request, view))
    return { raster: isShown ? known! : null, isExact }
  }

  /** The same one when a frame is drawn again, so that its picture in the end shows all of it. */
  #viewOf({ key, seen, scale }: VectorPartRequest): FrameView {
    const frame = currentFrame(this.#gl)
    const first = { seen, scale }
    let view = this.#views.get(key)
    if (!view || (view.frame !== frame && !isSameValue(view.first, first))) {
      view = { frame, first, seen, scale }
      this.#views.set(key, view)
    }
    view.frame = frame
    view.seen = uniteBounds(view.seen, seen)
    view.scale = Math.max(view.scale, scale)
    return view
  }

  async #load({ key, url, width, height, onReady }: VectorPartRequest, view: FrameView): Promise<void> {
    const load = {}
    this.#loads.set(key, load)
    const { scale } = view
    const part = new PaintedPart({ width, height, origin: { x: width / 2, y: height / 2 } }, view.seen, { scale })
    const isCurrent = () => this.#loads.get(key) === load
    try {
      const picture = await decodeVectorPart(url, part)
      try {
        const bytes = part.rect.w * part.rect.h * part.scale ** 2 * 4
        const upload = (texture: WebGLTexture) => {
          picture.upload(this.#gl, texture)
          return { texture, ...part.place, part, view, scale }
        }
        if (isCurrent()) this.#store.replace(key, url, bytes, upload)
      } finally {
        picture.close()
      }
    } catch (error) {
      if (!isCurrent()) return
      console.error('[engine] vector image could not be drawn', error)
      this.#failed.add(key, url)
    }
    if (!isCurrent()) return
    this.#loads.delete(key)
    onReady()
  }

  clear(): void {
    this.#store.clear()
    for (const entries of [this.#views, this.#loads, this.#failed]) entries.clear()
  }
}
