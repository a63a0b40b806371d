import { isSameValue } from '../../base/same-value.ts'
import { getEffectDefinition } from '../../document/effects/effect-definitions.ts'
import type { Composition, Project } from '../../document/records/document-types.ts'
import type { Layer } from '../../document/records/layer-types.ts'
import type { Color } from '../../document/records/value-types.ts'
import { canvasColorSpace, type DisplayedColors } from '../../render/compositor/color/displayed-colors.ts'
import { RenderEngine, type RenderJob } from '../../render/compositor/engine/render-engine.ts'
import { isCalculatingParticles } from '../../render/content/particles/particle-statuses.ts'
import { createGpuContext } from '../../render/gpu/gpu-context.ts'
import { GpuMemoryError } from '../../render/gpu/gpu-memory-error.ts'
import type { OutsideTarget, CompositePicture } from '../../render/gpu/gpu-types.ts'
import { waitForGpu } from '../../render/gpu/gpu-work.ts'
import { allPixels } from '../../render/gpu/pixel-rect.ts'
import { createLinearTexture, createRenderTarget, type GpuRenderTarget } from '../../render/gpu/render-target.ts'
import { isAnalysingSound } from '../../sound/audio-analysis.ts'
import type { FrameCacheReader } from '../cache/frame-cache-access.ts'
import { drawRenderGuides, type RenderGuideOptions } from './render-guides.ts'
import { VideoPlaneReader } from './video-planes.ts'

type PictureSize = Pick<Composition, 'width' | 'height'>

interface ExportFrameOptions extends PictureSize {
  project: Project
  comp: Composition
  hasTransparency: boolean
  /** Of the frames' own pixels. */
  colors: DisplayedColors
  disableEffects: boolean
  guides: RenderGuideOptions | null
  /** Frames that the preview has drawn; null as soon as they may differ. */
  cache: () => FrameCacheReader | null
  signal: AbortSignal
}

const FIRST_FRAME_MS = 30_000
const NEXT_FRAME_MS = 5_000
const RETRY_MS = 30

export class RenderCanceled extends Error {
  /** Frames in place of earlier ones, which stay. */
  readonly replacedFrames: number

  constructor(replacedFrames = 0) {
    super('Render canceled')
    this.replacedFrames = replacedFrames
  }
}

/**
 * Draws again while media are still on their way. Answers whether the frame is complete. The time counts from the end of
 * the first drawing, which may take long itself, and not while `isCalculating`: what is being calculated comes for certain.
 */
export async function renderUntilComplete(
  engine: RenderEngine,
  job: RenderJob & { signal: AbortSignal },
  timeoutMs: number,
  isCalculating = () => false,
): Promise<boolean> {
  let deadline: number | null = null
  while (true) {
    const wasCalculating = isCalculating()
    await engine.render(job)
    if (!engine.frameIncomplete) return true
    // What ended meanwhile may have come too late for this very drawing.
    if (deadline === null || wasCalculating || isCalculating()) deadline = performance.now() + timeoutMs
    else if (performance.now() > deadline) return false
    await new Promise((resolve) => setTimeout(resolve, RETRY_MS))
  }
}

const isCalculating = () => isCalculatingParticles() || isAnalysingSound()

/** The frames of one export, on a GPU context of their own. */
export class ExportFrames {
  readonly #options: ExportFrameOptions
  /** Of the frames as they are drawn. */
  readonly #size: PictureSize
  readonly #comp: Composition
  readonly #compositions: readonly Composition[]
  readonly #surface: OffscreenCanvas
  readonly #gl: WebGL2RenderingContext
  readonly #engine: RenderEngine
  readonly #canvasSpace: PredefinedColorSpace
  /** Where frames go that only an encoder sees, when they can't be turned into planes as they were drawn. */
  readonly #target: GpuRenderTarget | null
  readonly #planes: VideoPlaneReader | null
  #canvas: OffscreenCanvas | null = null
  #withGuides: GpuRenderTarget | null = null
  #upload: WebGLTexture | null = null
  #isFirst = true
  #drawnTime: number | null = null
  /** Of the frame drawn last, if nothing in it moves. */
  #stillLook: unknown = null
  /** Frames that were written with something missing. */
  incompleteFrames = 0
  /** The names of what they lack, where it is known. */
  readonly lackingMedia = new Set<string>()
  #isDrawnWhole = true

  constructor(options: ExportFrameOptions, forEncoder: boolean) {
    const { comp, project, disableEffects } = options
    this.#options = options
    this.#surface = new OffscreenCanvas(1, 1)
    const gl = createGpuContext(this.#surface, { preserveDrawingBuffer: true })
    if (!gl) throw new Error('Rendering needs WebGL 2, which is not available.')
    this.#gl = gl
    const usesPlanes = forEncoder && VideoPlaneReader.fits(gl, options.height)
    this.#size = usesPlanes ? sizeWithoutPadding(options) : options
    const { width, height } = this.#size
    const isDrawnAside = usesPlanes && !options.guides
    if (!this.#hasRoom(isDrawnAside)) {
      gl.getExtension('WEBGL_lose_context')?.loseContext()
      throw new Error('These dimensions exceed this device’s graphics limits. Choose a smaller resolution.')
    }
    const opaque = { ...comp, bgColor: { ...comp.bgColor, a: options.hasTransparency ? comp.bgColor.a : 1 } }
    const compositions = project.compositions.map((other) => (other.id === comp.id ? opaque : other))
    this.#compositions = disableEffects ? compositions.map(withoutEffects) : compositions
    this.#comp = this.#compositions.find(({ id }) => id === comp.id) ?? opaque
    this.#engine = new RenderEngine(gl)
    this.#engine.colorManagement = project.colorManagement
    // The canvases say it of each other's pixels, or these would be converted on the way.
    this.#canvasSpace = canvasColorSpace(options.colors)
    gl.drawingBufferColorSpace = this.#canvasSpace
    this.#target = isDrawnAside ? createRenderTarget(gl, width, height) : null
    this.#planes = usesPlanes ? new VideoPlaneReader(gl, options.width, options.height, options.colors) : null
  }

  /** Whether frames are read as planes; otherwise they are drawn on a canvas. */
  get hasPlanes(): boolean {
    return this.#planes !== null
  }

  async draw(time: number): Promise<void> {
    const isThere =
      time === this.#drawnTime || (this.#stillLook !== null && isSameValue(this.#stillLook, this.#lookAt(time)))
    if (!isThere) await this.#drawAnew(time)
    if (!this.#isDrawnWhole) this.incompleteFrames++
  }

  async #drawAnew(time: number) {
    this.#isDrawnWhole = true
    const { signal } = this.#options
    const { width, height } = this.#size
    const pixels = await this.#cachedPixels(time)
    signal.throwIfAborted()
    const target: OutsideTarget = this.#target
      ? { fbo: this.#target.fbo, width, height }
      : { fbo: null, width, height, flipY: true }
    let isTaken = false
    const takePicture = (picture: CompositePicture, background: Color) => {
      this.#planes!.convert(picture, background)
      isTaken = true
    }
    if (pixels) this.#present(pixels, target)
    else await this.#render({ time, target, ...(this.#target && { takePicture }) })
    signal.throwIfAborted()
    this.#drawnTime = time
    // Guides may show the time, and frames from the cache don't come from this engine.
    this.#stillLook = pixels || this.#options.guides || !this.#isDrawnWhole ? null : this.#lookAt(time)
    if (!this.#target) await this.#drawOnCanvas(time)
    else if (!isTaken)
      takePicture({ target: this.#target, shown: allPixels(this.#target), isPremultiplied: true }, this.#comp.bgColor)
  }

  /** The frame drawn last, for an encoder; times are seconds. The next one may be drawn before the answer comes. */
  readPlanes(times: { timestamp: number; duration: number }): Promise<VideoFrame> {
    return this.#planes!.read(times)
  }

  /** The frame drawn last, when frames have no planes. */
  picture(): OffscreenCanvas {
    return this.#canvas!
  }

  destroy(): void {
    this.#planes?.destroy()
    this.#target?.delete()
    this.#withGuides?.delete()
    this.#engine.destroy()
    this.#gl.getExtension('WEBGL_lose_context')?.loseContext()
  }

  /** Makes the surface as large as the frames, unless these are drawn aside. */
  #hasRoom(isDrawnAside: boolean): boolean {
    const { width, height } = this.#size
    const [maxWidth, maxHeight] = largestSurface(this.#gl)
    if (width > maxWidth || height > maxHeight) return false
    if (isDrawnAside) return true
    Object.assign(this.#surface, { width, height })
    // A browser short of memory makes it smaller without a word, and frames would be cut.
    return this.#gl.drawingBufferWidth === width && this.#gl.drawingBufferHeight === height
  }

  async #cachedPixels(time: number): Promise<Uint8Array<ArrayBuffer> | null> {
    const { comp, disableEffects, cache } = this.#options
    const { width, height } = this.#size
    const reader = cache()
    const frame = Math.round(time * comp.fps)
    const isWhole = Math.abs(time - frame / comp.fps) < 1e-6
    const isOpaque = comp.bgColor.a === 1
    if (!reader || disableEffects || !isWhole || !isOpaque) return null
    return reader.readFrame(comp.id, frame, width, height).catch(() => null)
  }

  get #document() {
    return { comp: this.#comp, compositions: this.#compositions, assets: this.#options.project.assets }
  }

  #lookAt(time: number): unknown {
    return this.#engine.stillLook(this.#document, time)
  }

  async #render(frame: Pick<RenderJob, 'time' | 'target' | 'takePicture'>) {
    const job = {
      ...frame,
      ...this.#document,
      mode: 'export' as const,
      signal: this.#options.signal,
    }
    const timeout = this.#isFirst ? FIRST_FRAME_MS : NEXT_FRAME_MS
    const drawing = renderUntilComplete(this.#engine, job, timeout, isCalculating)
    const isComplete = await drawing.catch((error: unknown) => {
      // Whatever comes next on a lost context fails first, with an error of its own.
      throw this.#gl.isContextLost() ? new GpuMemoryError('GPU context lost during rendering.') : error
    })
    this.#isFirst = false
    const { lackingMedia } = this.#engine
    for (const name of lackingMedia) this.lackingMedia.add(name)
    this.#isDrawnWhole = isComplete && lackingMedia.length === 0
  }

  #present(pixels: Uint8Array, target: OutsideTarget) {
    const gl = this.#gl
    const { width, height } = this.#size
    if (!this.#upload) {
      this.#upload = createLinearTexture(gl)
      gl.texImage2D(gl.TEXTURE_2D, 0, gl.RGBA, width, height, 0, gl.RGBA, gl.UNSIGNED_BYTE, null)
    }
    gl.bindTexture(gl.TEXTURE_2D, this.#upload)
    gl.texSubImage2D(gl.TEXTURE_2D, 0, 0, 0, width, height, gl.RGBA, gl.UNSIGNED_BYTE, pixels)
    this.#engine.presentTexture(this.#upload, target)
  }

  async #drawOnCanvas(time: number) {
    const { hasTransparency, guides, comp, project } = this.#options
    const { width, height } = this.#size
    await waitForGpu(this.#gl, undefined, true)
    this.#canvas ??= new OffscreenCanvas(width, height)
    const context = this.#canvas.getContext('2d', { alpha: hasTransparency, colorSpace: this.#canvasSpace })
    if (!context) throw new Error('2D canvas is not available')
    if (hasTransparency) context.clearRect(0, 0, width, height)
    context.drawImage(this.#surface, 0, 0)
    if (guides) drawRenderGuides(context, guides, { comp, project, time, width, height })
    if (this.#planes) this.#convertCanvas(this.#planes, this.#canvas)
  }

  /** Guides are drawn on a canvas, but their video is to have the same range and colour tags as any other. */
  #convertCanvas(planes: VideoPlaneReader, canvas: OffscreenCanvas) {
    const gl = this.#gl
    const target = (this.#withGuides ??= createRenderTarget(gl, canvas.width, canvas.height))
    gl.bindTexture(gl.TEXTURE_2D, target.texture)
    gl.unpackColorSpace = this.#canvasSpace
    gl.texSubImage2D(gl.TEXTURE_2D, 0, 0, 0, gl.RGBA, gl.UNSIGNED_BYTE, canvas)
    gl.unpackColorSpace = 'srgb'
    planes.convert({ target, shown: allPixels(target), isPremultiplied: true }, this.#comp.bgColor)
  }
}

/**
 * Video has even sides. A composition with an odd one is drawn as it is, and its last column or row goes on for a pixel:
 * stretched, all that is thin would blur.
 */
function sizeWithoutPadding({ comp, width, height }: ExportFrameOptions): PictureSize {
  const isPadded = [width - comp.width, height - comp.height].every((more) => more === 0 || more === 1)
  return isPadded ? comp : { width, height }
}

function largestSurface(gl: WebGL2RenderingContext): [number, number] {
  const side = Math.min(
    gl.getParameter(gl.MAX_TEXTURE_SIZE) as number,
    gl.getParameter(gl.MAX_RENDERBUFFER_SIZE) as number,
  )
  const [width, height] = gl.getParameter(gl.MAX_VIEWPORT_DIMS) as Int32Array
  return [Math.min(side, width!), Math.min(side, height!)]
}

/** Masks, puppet pins and the like are no effects to the user, and stay. */
export function withoutEffects(comp: Composition): Composition {
  const isShown = (effect: Layer['effects'][number]) => effect.enabled && !getEffectDefinition(effect)?.hidden
  const plain = (layer: Layer): Layer => {
    if (!layer.effects.some(isShown)) return layer
    return {
      ...layer,
      effects: layer.effects.map((effect) => (isShown(effect) ? { ...effect, enabled: false } : effect)),
    }
  }
  return { ...comp, layers: comp.layers.map(plain) }
}
