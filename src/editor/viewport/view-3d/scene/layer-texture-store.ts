import { CanvasTexture } from 'three'
import type { CenteredRect } from '../../../../document/layers/layer-planes.ts'
import type { Affine2D } from '../../../../document/records/geometry-types.ts'
import { type PictureRequest, pictureKey } from './isolated-layer.ts'
import type { PaintedLayer, Painter } from './layer-painter.ts'

/** Before each new try at a picture whose media weren't ready. After the last, only their arrival brings another. */
const RETRY_DELAYS_MS = [150, 300, 600, 1200, 2000, 2000, 2000, 2000]

export interface LayerPicture {
  texture: CanvasTexture<OffscreenCanvas>
  /** From the layer's pixels to the texture, whose sides have a length of 1. */
  toPicture: Affine2D
  /** Round the content that it shows. */
  box: CenteredRect
}

interface Entry {
  id: string
  /** The newest, and its key. */
  request: PictureRequest
  key: readonly unknown[]
  picture: LayerPicture | null
  /** How often in a row this key has given an incomplete picture. */
  failures: number
  retry?: ReturnType<typeof setTimeout>
}

interface TextureStoreOptions {
  createPainter: (onSourceReady: () => void) => Painter
  /** A layer has a new picture. */
  onUpdate: () => void
  /** Settles when there is time for the next picture, told how long the last one took. */
  nextTurn: (lastMs: number, signal: AbortSignal) => Promise<void>
}

/** The pictures of layers, made one after the other in the background. An old one serves until the new one is there. */
export class LayerTextureStore {
  readonly #options: TextureStoreOptions
  readonly #painter: Painter
  readonly #entries = new Map<string, Entry>()
  /** Oldest first. */
  readonly #wanted = new Set<Entry>()
  readonly #life = new AbortController()
  #draining: Promise<void> | null = null
  #lastMs = 0

  constructor(options: TextureStoreOptions) {
    this.#options = options
    this.#painter = options.createPainter(() => {
      for (const entry of this.#entries.values()) if (entry.failures > 0) this.#enqueue(entry)
    })
  }

  /** Null until the first picture under this id is made. */
  request(id: string, request: PictureRequest): LayerPicture | null {
    const key = pictureKey(request)
    let entry = this.#entries.get(id)
    if (!entry) this.#entries.set(id, (entry = { id, request, key: [], picture: null, failures: 0 }))
    const known = entry.key
    entry.request = request
    if (key.length !== known.length || key.some((part, index) => part !== known[index])) {
      entry.key = key
      entry.failures = 0
      this.#enqueue(entry)
    }
    return entry.picture
  }

  /** Frees all other pictures. */
  retain(ids: ReadonlySet<string>): void {
    for (const [id, entry] of this.#entries) {
      if (ids.has(id)) continue
      clearTimeout(entry.retry)
      entry.picture?.texture.dispose()
      this.#wanted.delete(entry)
      this.#entries.delete(id)
    }
  }

  dispose(): void {
    this.#life.abort()
    this.retain(new Set())
    // A frame that is stopped still tidies up after itself.
    if (this.#draining) void this.#draining.then(() => this.#painter.dispose())
    else this.#painter.dispose()
  }

  #enqueue(entry: Entry) {
    clearTimeout(entry.retry)
    this.#wanted.add(entry)
    this.#draining ??= this.#drain()
  }

  async #drain() {
    const { signal } = this.#life
    do {
      await this.#options.nextTurn(this.#lastMs, signal)
      const [entry] = this.#wanted
      if (!entry) break
      this.#wanted.delete(entry)
      const start = performance.now()
      // What fails is tried again when the layer changes. The composition's own view reports the failure.
      await this.#paint(entry, signal).catch(() => {})
      this.#lastMs = performance.now() - start
    } while (this.#wanted.size > 0)
    this.#draining = null
  }

  async #paint(entry: Entry, signal: AbortSignal) {
    const { request } = entry
    const painted = await this.#painter.paint(request, signal)
    if (!painted || this.#entries.get(entry.id) !== entry) return
    entry.picture = copyPicture(painted, request.box, entry.picture)
    const delay = painted.isComplete ? undefined : RETRY_DELAYS_MS[entry.failures]
    entry.failures = painted.isComplete ? 0 : entry.failures + 1
    if (delay !== undefined && !this.#wanted.has(entry)) entry.retry = setTimeout(() => this.#enqueue(entry), delay)
    this.#options.onUpdate()
  }
}

function copyPicture(
  { source, toPicture }: PaintedLayer,
  box: CenteredRect,
  earlier: LayerPicture | null,
): LayerPicture {
  const { width, height } = source
  const texture =
    earlier?.texture ??
    Object.assign(new CanvasTexture(new OffscreenCanvas(width, height)), {
      flipY: false,
      premultiplyAlpha: true,
      anisotropy: 4,
    })
  const canvas = texture.image
  if (canvas.width !== width || canvas.height !== height) {
    // Its storage on the GPU has a fixed size, and is made anew with the next use.
    texture.dispose()
    Object.assign(canvas, { width, height })
  }
  const context = canvas.getContext('2d')
  context?.clearRect(0, 0, width, height)
  context?.drawImage(source, 0, 0)
  texture.needsUpdate = true
  return { texture, toPicture, box }
}
