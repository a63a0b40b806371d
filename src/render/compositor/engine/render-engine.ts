import { abortableWait, runSteps, runStepsSync, type Steps } from '../../../base/cooperative-tasks.ts'
import { isSameValue } from '../../../base/same-value.ts'
import { EffectRegistry } from '../../../document/effects/effect-registry.ts'
import { evaluationStatus } from '../../../document/evaluation/evaluation-context.ts'
import { installSpatialEvaluation } from '../../../document/layers/spatial-evaluation.ts'
import type { Asset, ColorManagementSettings, Composition } from '../../../document/records/document-types.ts'
import type { Color, Rect } from '../../../document/records/value-types.ts'
import type { TextSelection } from '../../../document/text/text-selection.ts'
import { installFormulas } from '../../../formulas/install-formulas.ts'
import { installAudioAnalysis } from '../../../sound/audio-analysis.ts'
import { installTextFrames } from '../../content/text/text-frame.ts'
import { installEffectCatalogue } from '../../effects/catalogue/builtin-effects.ts'
import { OCIO_EFFECT_IDS } from '../../effects/catalogue/lut-and-ocio.ts'
import { registerGpuFootprint } from '../../gpu/gpu-footprint.ts'
import type { OutsideTarget, CompositePicture } from '../../gpu/gpu-types.ts'
import { beginDeferredAllocations, waitForGpu } from '../../gpu/gpu-work.ts'
import { confirmAllocations } from '../../gpu/render-target.ts'
import { evictRetainedTextures } from '../../gpu/texture-retention.ts'
import { currentColorManagement } from '../color/color-providers.ts'
import { presentFrame, presentPremultiplied, presentAsDrawn } from '../passes/present-passes.ts'
import { createEngineContext, setUpFrame } from './create-engine-context.ts'
import { type EngineContext, type RenderMode, withTargets, type FrameTargets } from './engine-context.ts'
import type { EnginePart } from './engine-parts.ts'
import { evaluatedIn, evaluateIn } from './evaluation-steps.ts'
import { stillComposition } from './layer-looks.ts'
import { ProgramWarming } from './program-warming.ts'
import { reachableDocument, type ReachableDocument } from './reachable-document.ts'

const IMAGE_PATIENCE_MS = 3000
const TRANSPARENT: Color = { r: 0, g: 0, b: 0, a: 0 }

export interface RenderJob {
  comp: Composition
  time: number
  target: OutsideTarget
  assets: readonly Asset[]
  /** Every composition that nested layers may name; only `comp` by default. */
  compositions?: readonly Composition[]
  /** What the target shows, in the composition's pixels; it may reach beyond the frame, which it is by default. */
  region?: Rect
  /** 'scrub' by default. */
  mode?: RenderMode
  hasTransparentBackground?: boolean
  /** Gives a colour-managed frame in the colours that a person would type, not as its display and view show them. */
  hasTypedColors?: boolean
  /**
   * Gets the frame in place of the target when only the background is missing, for those who make a pass over it anyway.
   * The picture holds during the call.
   */
  takePicture?: (picture: CompositePicture, background: Color) => void
  /** Optical flow shows only what was computed before. */
  flowCacheOnly?: boolean
  /** Makes the frame a sequence of steps: other work runs between them, and it can be stopped. */
  signal?: AbortSignal
}

/** Draws compositions on one GPU context, one frame at a time. */
export class RenderEngine {
  /** In place of the settings that this thread's provider gives. */
  colorManagement: ColorManagementSettings | undefined
  readonly #context: EngineContext
  readonly #unregisterFootprint: () => void
  readonly #warming: ProgramWarming
  /** What the colours of the last frame were made with. */
  #colors: unknown = null
  /** Settles when the frame asked for last has ended, however it did. */
  #lastFrame: Promise<void> = Promise.resolve()

  constructor(gl: WebGL2RenderingContext) {
    installSpatialEvaluation()
    installTextFrames()
    installFormulas()
    installAudioAnalysis()
    if (EffectRegistry.size === 0) installEffectCatalogue()
    this.#context = createEngineContext(gl)
    this.#warming = new ProgramWarming(this.#context.programs)
    this.#unregisterFootprint = registerGpuFootprint(gl, () => this.mediaTextureBytes())
  }

  /** Whether something was left out of the last frame that drawing it again later can add. */
  get frameIncomplete(): boolean {
    return this.#context.frameIncomplete
  }

  /** The names of the media that the last frame lacks for good: missing files, and pictures that can't be decoded. */
  get lackingMedia(): string[] {
    return [...new Set(this.#context.lackingMedia)]
  }

  /** Called when a picture that was still loading can be drawn. */
  set onSourceReady(listener: (() => void) | null) {
    this.#context.onSourceReady = listener
  }

  set getTextSelection(reader: ((layerId: string) => TextSelection | null) | null) {
    this.#context.getTextSelection = reader
  }

  /** Whether frames give away the deformed meshes that the editor shows over them. */
  set publishesMeshes(isWanted: boolean) {
    this.#context.publishesMeshes = isWanted
  }

  /**
   * Draws a frame into the target, once the frames asked for earlier have ended. Rejects with the signal's reason when
   * it is stopped.
   */
  render(job: RenderJob): Promise<void> {
    const earlier = this.#lastFrame
    const frame = abortableWait(earlier, job.signal).then(() => this.#render(job))
    const ended = Promise.allSettled([earlier, frame]).then(() => {})
    this.#lastFrame = ended
    void ended.then(() => this.#warming.continueWhile(() => this.#lastFrame === ended))
    return frame
  }

  async #render(job: RenderJob): Promise<void> {
    const { comp, time, signal, compositions = [comp], flowCacheOnly = false } = job
    const context = this.#context
    signal?.throwIfAborted()
    const reachable = reachableDocument(comp, compositions, job.assets)
    const isColorManaged = await this.#prepareColor(job.assets, reachable)
    signal?.throwIfAborted()
    const { mode = 'scrub', target, region } = job
    const draw = () => {
      context.parts.images.keepOnly(reachable.assets)
      const { width, height } = target
      setUpFrame(context, { comp, document: reachable, width, height, region, mode, isColorManaged })
      this.#warming.begin(reachable.effectIds, context.frame.isFloat)
      return this.#drawFrame(job, compositions, async () => {
        await context.parts.videos.seek(comp, time, { flowCacheOnly }, signal)
        signal?.throwIfAborted()
      })
    }
    await draw()
    if (!confirmAllocations(context.gl, () => this.releaseDocumentCaches())) await draw()
  }

  /**
   * What the composition drawn last shows at a time, for comparing with `isSameValue`: the same look gives the same frame.
   * Null when something in it moves.
   */
  stillLook({ comp, compositions = [comp], assets }: Omit<RenderJob, 'time' | 'target'>, time: number): unknown {
    return evaluateIn({ compositions, assets }, () => stillComposition(this.#context, comp, time, 0))
  }

  /** Shows a frame that was drawn before and kept, in premultiplied colour. */
  presentTexture(texture: WebGLTexture, target: OutsideTarget): void {
    presentPremultiplied(this.#context.pass, texture, target)
    this.#unbind()
  }

  /** Forgets the pictures of an asset that has changed or gone. */
  evictMedia(assetId: string): void {
    this.#context.parts.images.evict(assetId)
    this.#context.parts.videos.evict(assetId)
    this.#context.parts.stills.releaseDocument()
  }

  /** Frees what belongs to the document, except the media of the given assets. */
  releaseDocumentCaches(keptAssetIds: Iterable<string> = []): void {
    const kept = new Set(keptAssetIds)
    const { parts, targets } = this.#context
    for (const part of this.#parts()) part.releaseDocument?.(kept)
    for (const cache of [parts.shapes, parts.gradientShapes, parts.masks]) cache.clear()
    parts.images.keepOnly(kept)
    targets.destroy()
  }

  mediaTextureBytes(): number {
    return this.#context.parts.images.residentBytes() + this.#context.parts.videos.textureBytes()
  }

  destroy(): void {
    // Ends the work between frames.
    this.#lastFrame = Promise.resolve()
    this.#unregisterFootprint()
    this.releaseDocumentCaches()
    for (const part of this.#parts()) part.destroy?.()
    this.#context.programs.destroy()
  }

  #parts(): readonly EnginePart[] {
    return Object.values(this.#context.parts) as EnginePart[]
  }

  async #prepareColor(assets: readonly Asset[], { effectIds }: ReachableDocument): Promise<boolean> {
    const { color, stills } = this.#context.parts
    const settings = this.colorManagement ?? currentColorManagement()
    const isActive = await color.prepare(settings, assets)
    this.#context.gl.drawingBufferColorSpace = color.canvasSpace
    if (!isSameValue(this.#colors, [settings, isActive])) stills.releaseDocument()
    this.#colors = [settings, isActive]
    await color.prepareEffects(
      settings,
      [...effectIds].some((id) => OCIO_EFFECT_IDS.has(id)),
    )
    return isActive
  }

  async #drawFrame(job: RenderJob, compositions: readonly Composition[], prepareMedia: () => Promise<void>) {
    const { gl, programs, targets } = this.#context
    const { signal } = job
    const closeScope = signal ? beginDeferredAllocations(gl) : null
    for (const part of this.#parts()) part.beginFrame?.()
    try {
      await prepareMedia()
      const steps = evaluatedIn({ compositions, assets: job.assets }, this.#frameSteps(job))
      if (signal)
        await runSteps(
          steps,
          signal,
          () => programs.waitForAwaited() ?? this.#waitForImages(signal) ?? waitForGpu(gl, signal),
        )
      else runStepsSync(steps)
    } finally {
      closeScope?.()
      this.#unbind()
      for (const part of this.#parts()) part.endFrame?.()
      targets.endFrame()
      evictRetainedTextures(gl)
    }
  }

  *#frameSteps(job: RenderJob): Steps<void> {
    evaluationStatus.pendingAudio = false
    yield* withTargets(this.#context, (own) => this.#drawAndPresent(own, job))
    if (evaluationStatus.pendingAudio) this.#context.frameIncomplete = true
  }

  *#drawAndPresent(own: FrameTargets, job: RenderJob): Steps<null> {
    const { parts, frame, pass, scope } = this.#context
    const { comp, time, target, takePicture } = job
    const background = job.hasTransparentBackground ? TRANSPARENT : comp.bgColor
    if (!frame.isColorManaged && scope.width === target.width && scope.height === target.height) {
      const picture = yield* parts.compositing.compositeAsDrawn(own, comp, time)
      if (takePicture) takePicture(picture, background)
      else presentAsDrawn(pass, picture, target, background)
      return null
    }
    const { texture } = own.take(yield* parts.compositing.composite(comp, time))
    if (frame.isColorManaged) {
      parts.color.runDisplay(texture, target, parts.color.toWorking(background), job.hasTypedColors)
    } else presentFrame(pass, texture, target, background)
    return null
  }

  /** A render has no use for a frame without its images. Should they take long, it is drawn and found incomplete. */
  #waitForImages(signal: AbortSignal): Promise<unknown> | undefined {
    const { frame, parts } = this.#context
    const loads = frame.mode === 'export' ? parts.images.newLoads() : undefined
    if (!loads) return undefined
    let timer: ReturnType<typeof setTimeout> | undefined
    const patience = new Promise((resolve) => (timer = setTimeout(resolve, IMAGE_PATIENCE_MS)))
    return abortableWait(Promise.race([loads, patience]), signal).finally(() => clearTimeout(timer))
  }

  #unbind() {
    const { gl } = this.#context
    gl.bindFramebuffer(gl.FRAMEBUFFER, null)
  }
}
