import { errorMessage } from '../../base/error-message.ts'
import type { Project } from '../../document/records/document-types.ts'
import { RenderEngine } from '../../render/compositor/engine/render-engine.ts'
import { loadFontFamilyBytes } from '../../render/content/fonts/font-bytes.ts'
import { loadFontFace, removeFontFace } from '../../render/content/fonts/font-platform.ts'
import {
  FONT_LOADER_PRIORITY,
  fontChanges,
  registerFontLoader,
  setFamilyAxes,
  subscribeFontRegistry,
} from '../../render/content/fonts/font-registry.ts'
import { briefErrorMessage } from '../../render/compositor/color/ocio-module.ts'
import { listParticleStatuses, subscribeParticleStatuses } from '../../render/content/particles/particle-statuses.ts'
import { type AnyCanvas, createGpuContext } from '../../render/gpu/gpu-context.ts'
import { GpuMemoryError, isGpuMemoryError } from '../../render/gpu/gpu-memory-error.ts'
import { forgetAudioAnalysis, onAudioAnalysisReady, pruneAudioAnalysis } from '../../sound/audio-analysis.ts'
import { FrameCacheVersionStore } from '../cache/frame-cache-access.ts'
import { FrameCache } from '../cache/frame-cache.ts'
import { renderLayerAlpha, sampleCompositionColor } from '../composition-pixels.ts'
import { getEditFramePacing } from '../performance-settings.ts'
import type { CacheCommand, PreviewWorkerCall, PreviewWorkerReport, ProjectUpdate } from '../preview-protocol.ts'
import { applyStructuralPatch } from '../structural-patch.ts'
import { CacheStateReporter } from './cache-state-reporter.ts'
import { FrameRenderer } from './frame-renderer.ts'
import { GpuFrameQueue } from './gpu-frame-queue.ts'
import { MediaRequestClient } from './media-request-client.ts'
import { installWorkerMedia } from './worker-media.ts'

type Call<Type extends PreviewWorkerCall['type']> = Extract<PreviewWorkerCall, { type: Type }>
type PostReport = (report: PreviewWorkerReport, transfer?: Transferable[]) => void

const FIRST_BUDGET = 64 * 2 ** 20

/** What exists once the page has handed over its surface. */
interface Drawing {
  gl: WebGL2RenderingContext
  engine: RenderEngine
  cache: FrameCache
  queue: GpuFrameQueue
  frames: FrameRenderer
  reporter: CacheStateReporter
}

/** While the user edits on the thread that draws, every state may be shown, or only the latest. */
const framesInFlight = () => (getEditFramePacing() === 'every' ? 8 : 2)

const assetIdsOf = ({ assets }: Project) => new Set(assets.map(({ id }) => id))

interface PreviewWorkerOptions {
  /** Whether it has the thread for itself. On the page's thread it uses the page's media, fonts and settings. */
  ownsThread: boolean
}

/** Draws a viewport's frames. Messages are handled one after another. */
export class PreviewWorker {
  readonly #post: PostReport
  readonly #ownsThread: boolean
  readonly #cleanUps: (() => void)[] = []
  readonly #media: MediaRequestClient
  readonly #faces = new Map<string, FontFace>()
  #drawing: Drawing | null = null
  #project: Project | null = null
  #chain: Promise<void> = Promise.resolve()
  #isStopped = false
  #isActive = true
  /** Renders that are shown count only from this id on. */
  #cancelThrough = 0
  #running: AbortController | null = null
  #fontSources = 0

  constructor(post: PostReport, { ownsThread }: PreviewWorkerOptions) {
    this.#post = post
    this.#ownsThread = ownsThread
    this.#media = new MediaRequestClient((id, request) => post({ type: 'media', id, request }))
    if (!ownsThread) return
    installWorkerMedia(this.#media, () => this.#project)
    subscribeParticleStatuses(() => post({ type: 'particle-status', statuses: listParticleStatuses() }))
  }

  get engine(): RenderEngine | null {
    return this.#drawing?.engine ?? null
  }

  /** Frees all it holds, once the frame that is being drawn has ended. */
  destroy(): Promise<void> {
    this.#isStopped = true
    this.#running?.abort()
    for (const cleanUp of this.#cleanUps) cleanUp()
    const drawing = this.#drawing
    this.#drawing = null
    return this.#chain.then(() => {
      drawing?.queue.destroy()
      drawing?.cache.destroy()
      drawing?.engine.destroy()
    })
  }

  receive(call: PreviewWorkerCall): void {
    if (call.type === 'ping') return this.#post({ type: 'pong', id: call.id })
    if (call.type === 'media-result') return this.#media.receive(call.id, call.result, call.error)
    if (call.type === 'visibility') {
      this.#isActive = call.active
      if (!call.active) this.#cancelBefore(call.throughId + 1)
    }
    if (call.type === 'render' && call.present !== false) this.#cancelBefore(call.id)
    this.#chain = this.#chain.then(() => this.#take(call)).catch((error: unknown) => this.#stop(error))
  }

  #cancelBefore(id: number) {
    if (id <= this.#cancelThrough) return
    this.#cancelThrough = id
    this.#running?.abort()
  }

  async #take(call: PreviewWorkerCall) {
    if (this.#isStopped) return
    try {
      await this.#handle(call)
    } catch (error) {
      if (!this.#isStopped) this.#answerFailure(call, error)
    }
  }

  async #handle(call: PreviewWorkerCall): Promise<void> {
    if (call.type === 'init') return this.#init(call.canvas)
    const drawing = this.#drawing
    if (!drawing) throw new Error('Preview worker is not ready.')
    if (call.type === 'render') return this.#render(call, drawing)
    if (call.type === 'visibility') return call.active ? undefined : drawing.frames.rest()
    if (call.type === 'font') return this.#addFont(call)
    if (call.type === 'cache') return this.#commandCache(call.command, call.revision, drawing)
    if (call.type === 'cached-frame') return this.#readCachedFrame(call, drawing)
    if (call.type === 'evict') return this.#evict(call.assetId, drawing)
    if (call.type === 'sample') return this.#sample(call, drawing)
    if (call.type === 'alpha') return this.#snapshotAlpha(call, drawing)
  }

  #answerFailure(call: PreviewWorkerCall, error: unknown) {
    const drawing = this.#drawing
    const isFatal = call.type === 'init' || !drawing || isGpuMemoryError(error) || drawing.gl.isContextLost()
    if (isFatal) return this.#stop(error)
    const message = briefErrorMessage(error)
    console.error('[preview worker]', call.type, 'failed:', error)
    if (call.type === 'render') this.#post({ type: 'frame-failed', id: call.id, message })
    if (call.type === 'sample') this.#post({ type: 'sample-result', id: call.id, color: null })
    if (call.type === 'alpha') this.#post({ type: 'alpha-result', id: call.id, snapshot: null })
    if (call.type === 'cached-frame') this.#post({ type: 'cached-frame-result', id: call.id, pixels: null })
  }

  #stop(error: unknown, reason: 'crash' | 'unsupported' = 'crash') {
    if (this.#isStopped) return
    this.#isStopped = true
    const drawing = this.#drawing
    const isLost = isGpuMemoryError(error) || drawing?.gl.isContextLost()
    this.#post({
      type: 'error',
      message: errorMessage(error),
      reason: isLost ? 'context-lost' : reason,
      cacheBytes: drawing?.cache.gpuUsedBytes ?? 0,
    })
  }

  async #init(canvas: AnyCanvas) {
    const onLost = (event: Event) => {
      event.preventDefault()
      this.#stop(new GpuMemoryError('GPU context lost in preview worker.'))
    }
    canvas.addEventListener('webglcontextlost', onLost)
    this.#cleanUps.push(() => canvas.removeEventListener('webglcontextlost', onLost))
    const gl = createGpuContext(canvas)
    if (!gl) return this.#stop(new Error('The preview worker has no WebGL2 context.'), 'unsupported')
    const engine = new RenderEngine(gl)
    const cache = new FrameCache(gl, { budget: FIRST_BUDGET })
    const queue = new GpuFrameQueue(gl, (error) => this.#stop(error), framesInFlight)
    const frames = new FrameRenderer({ gl, canvas, engine, cache })
    const reporter = new CacheStateReporter(
      cache,
      () => this.#project,
      (state) => this.#post({ type: 'cache-state', cache: state }),
    )
    this.#drawing = { gl, engine, cache, queue, frames, reporter }
    // Frames without these media were incomplete, and not kept.
    engine.onSourceReady = () => this.#post({ type: 'invalidate' })
    this.#fontSources = fontChanges().sources
    this.#cleanUps.push(
      onAudioAnalysisReady(() => this.#post({ type: 'invalidate' })),
      subscribeFontRegistry(() => this.#onFontsChanged()),
      FrameCacheVersionStore.subscribe(() => reporter.report()),
    )
    if (this.#ownsThread) await (globalThis as unknown as { fonts?: FontFaceSet }).fonts?.ready
    this.#post({ type: 'ready' })
  }

  /** What was drawn may be wrong now. */
  #invalidate() {
    this.#drawing?.cache.purge()
    this.#post({ type: 'invalidate' })
    this.#drawing?.reporter.report()
  }

  #onFontsChanged() {
    const { sources } = fontChanges()
    // One more face of a font spoils no frame that had its own: those without were incomplete.
    if (sources === this.#fontSources) return this.#post({ type: 'invalidate' })
    this.#fontSources = sources
    this.#invalidate()
  }

  async #addFont({ family, buffer, axes, continuous }: Call<'font'>) {
    if (!this.#ownsThread) return
    const weight = axes.find(({ tag }) => tag === 'wght')
    const earlier = this.#faces.get(family)
    if (earlier) removeFontFace(earlier)
    const face = await loadFontFace(family, buffer, { weight: weight ? `${weight.min} ${weight.max}` : 'normal' })
    this.#faces.set(family, face)
    setFamilyAxes(family, axes)
    const priority = continuous ? FONT_LOADER_PRIORITY.variableFile : FONT_LOADER_PRIORITY.instanced
    // The page has chosen the file: when it finds a better one, the preview follows as the export does.
    registerFontLoader(family, async () => buffer, { priority, continuous, isReplacement: earlier !== undefined })
    await loadFontFamilyBytes(family)
    this.#invalidate()
  }

  #commandCache(command: CacheCommand, revision: number, { cache, frames, reporter }: Drawing) {
    reporter.revision = revision
    if (command.kind === 'budget') frames.setBudget(command.bytes)
    else if (command.kind === 'purge') cache.purge()
    else cache.invalidateFrames(command.compId, command.from, command.to)
    reporter.report()
  }

  async #readCachedFrame(call: Call<'cached-frame'>, { cache, reporter }: Drawing) {
    const isCurrent = () => call.revision === reporter.revision
    const read = isCurrent() ? await cache.readFrame(call.compId, call.frame, call.width, call.height) : null
    const pixels = isCurrent() ? read : null
    this.#post({ type: 'cached-frame-result', id: call.id, pixels }, pixels ? [pixels.buffer] : [])
  }

  #evict(assetId: string, { engine }: Drawing) {
    engine.evictMedia(assetId)
    forgetAudioAnalysis(assetId)
    const others = this.#project ? assetIdsOf(this.#project) : new Set<string>()
    others.delete(assetId)
    this.#keepAnalyses(others)
    this.#invalidate()
  }

  #release(keptAssetIds: ReadonlySet<string>, { engine, cache, frames, reporter }: Drawing) {
    engine.releaseDocumentCaches(keptAssetIds)
    this.#keepAnalyses(keptAssetIds)
    cache.resetForNewDocument()
    frames.rest()
    reporter.report()
  }

  /** The page's own analyses also draw its timeline. */
  #keepAnalyses(assetIds: ReadonlySet<string>) {
    if (this.#ownsThread) pruneAudioAnalysis(assetIds)
  }

  async #sample(call: Call<'sample'>, { engine, gl }: Drawing) {
    engine.getTextSelection = null
    const source = { engine, gl, project: this.#updated(call) }
    const color = await sampleCompositionColor(source, call.time, call.resolution, call.x, call.y)
    this.#post({ type: 'sample-result', id: call.id, color })
  }

  async #snapshotAlpha(call: Call<'alpha'>, { engine, gl }: Drawing) {
    engine.getTextSelection = null
    const source = { engine, gl, project: this.#updated(call) }
    const snapshot = await renderLayerAlpha(source, call.layerId, call.time, call.compId)
    this.#post({ type: 'alpha-result', id: call.id, snapshot }, snapshot ? [snapshot.alpha.buffer] : [])
  }

  /** The page's project: as it came, or the one that is known with what changed. */
  #updated({ project, projectPatch }: ProjectUpdate): Project {
    const known = project ?? this.#project
    if (!known) throw new Error('Worker project patch has no base snapshot.')
    return projectPatch ? (applyStructuralPatch(known, projectPatch) as Project) : known
  }

  async #render(call: Call<'render'>, drawing: Drawing) {
    const { frames, queue, reporter } = drawing
    // Applied also for renders that are out of date: later patches build on it.
    if (call.project && this.#project && call.project.id !== this.#project.id) {
      this.#release(assetIdsOf(call.project), drawing)
    }
    const project = this.#updated(call)
    // What undo brings back, the page still has.
    if (project.assets !== this.#project?.assets) this.#keepAnalyses(assetIdsOf(project))
    this.#project = project
    const running = new AbortController()
    const { signal } = running
    const isCancelled = () => !this.#isActive || call.id < this.#cancelThrough || signal.aborted
    this.#running = running
    frames.hasStarted = false
    try {
      if (isCancelled()) return this.#post({ type: 'frame-cancelled', id: call.id })
      await queue.acquire(signal)
      if (isCancelled()) return this.#post({ type: 'frame-cancelled', id: call.id })
      const { startedAt, ...rendered } = await frames.render(call, project, signal)
      queue.submit(startedAt, (renderMs) => this.#post({ type: 'render-cost', id: call.id, renderMs }))
      reporter.report()
      this.#post({ type: 'frame', id: call.id, renderMs: null, ...rendered })
    } catch (error) {
      // What was drawn before still keeps the GPU busy.
      if (frames.hasStarted && !isGpuMemoryError(error)) queue.submit(null)
      if (!signal.aborted) throw error
      this.#post({ type: 'frame-cancelled', id: call.id })
    } finally {
      if (this.#running === running) this.#running = null
    }
  }
}
