/*
 * Runs one preview renderer, in a worker or on the page's thread, from its start until it fails or
 * is destroyed. A tick at each display refresh, or sooner after an edit while paused, hands over
 * the surface once, compares the editor's state with what was last seen, moves the playhead,
 * adjusts the sound and dispatches a render. Reports come back through the link, and the arrival
 * of the latest frame leads straight to another tick. Nothing is rendered before the ready report.
 * A failure destroys the instance before its owner is told, so going on takes a new instance.
 */
import type { Composition, Project } from '../../document/records/document-types.ts'
import { onAssetMediaReplaced } from '../../media/asset-store/asset-media.ts'
import { isRenderJobActive } from '../../media/shared/render-jobs.ts'
import { otherContextsGpuBytes } from '../../render/compositor/gpu/gpu-footprint.ts'
import type { RenderEngine } from '../../render/compositor/engine/render-engine.ts'
import { activeCompOf } from '../active-composition.ts'
import { invalidateCacheForChange, keepsPictures } from '../cache/cache-invalidation.ts'
import { setFrameCache } from '../cache/frame-cache-access.ts'
import { FrameCacheMirror } from '../cache/frame-cache-mirror.ts'
import { getFrameCacheBudget, learnFrameCacheCap } from '../memory-budgets.ts'
import { ADAPTIVE_PREVIEW_CHANGED_EVENT } from '../performance-settings.ts'
import type { PreviewWorkerReport } from '../preview-protocol.ts'
import { FontSender } from './font-sender.ts'
import { IdlePacer } from './idle-pacer.ts'
import { followInput } from './input-activity.ts'
import { GPU_OOM_EVENT } from './gpu-events.ts'
import { InteractionTracker } from './interaction-tracker.ts'
import { layerAlphaHook } from './layer-alpha-hook.ts'
import type { PreviewEditor, PreviewEditorState, PreviewSound } from './preview-editor.ts'
import { PreviewMediaServer } from './preview-media-server.ts'
import { type RenderThread, setAdaptiveResolution, setPreviewLoading } from './preview-renderer-store.ts'
import { RenderDispatch } from './render-dispatch.ts'
import { PlaybackClock } from './playback-clock.ts'
import { WorkerLink } from './worker-link.ts'
import { WorkerQueries } from './worker-queries.ts'

export type PreviewFailure = 'transfer' | 'unsupported' | 'context-lost' | 'crash'

export interface PreviewInstanceOptions {
  editor: PreviewEditor
  thread: RenderThread
  surface: HTMLCanvasElement
  /** The surface shows the present state, or is hidden and the worker ready. May be told again. */
  onUp(): void
  /** Told once, when the instance has already cleaned up. */
  onFail(reason: PreviewFailure): void
}

export const OPTICAL_FLOW_CHANGED_EVENT = 'quorvel:optical-flow-changed'
/**
 * The least pace that the sound is given while playback starts, even if the picture is slower.
 */
export const FULL_PACE = 0.97
/**
 * A longer gap between two refreshes counts as this much: after a stall of 2 s the clock is told
 * 0.1 s.
 */
const MAX_TICK_SECONDS = 0.1
const BUDGET_CHECK_MS = 250
/**
 * 16 MiB. A smaller drift of the available budget doesn't cause it to be enforced again.
 */
const BUDGET_STEP = 16 * 2 ** 20
const LOADING_MS = 120
/**
 * So many failed ticks without a successful dispatch between them end the instance.
 */
const MAX_DISPATCH_ERRORS = 5
const DISPATCH_RETRY_MS = 250

/** The bytes that a worker's frames may take beside what the page's own contexts use. Within the page the cache sees them. */
function availableBudget(thread: RenderThread): number {
  return Math.max(0, getFrameCacheBudget() - (thread === 'worker' ? otherContextsGpuBytes(null) : 0))
}

/** One start of the preview: it draws what the editor holds, and playback keeps to what is shown. */
export class PreviewInstance {
  readonly #options: PreviewInstanceOptions
  readonly #editor: PreviewEditor
  readonly #clock = new PlaybackClock()
  readonly #interaction = new InteractionTracker()
  readonly #pacer: IdlePacer | null
  readonly #link: WorkerLink
  readonly #mirror: FrameCacheMirror
  readonly #media: PreviewMediaServer
  readonly #fonts: FontSender
  readonly #sound: PreviewSound
  readonly #dispatch: RenderDispatch
  readonly #queries: WorkerQueries
  readonly #cleanUps: (() => void)[] = []
  #isHandedOver = false
  /**
   * Set by the ready report. Until then no frame is dispatched and no sound plays.
   */
  #isReady = false
  /**
   * A whole and current frame has arrived at least once. Until then a visible preview counts as
   * loading.
   */
  #hasShown = false
  #isDestroyed = false
  #refresh = 0
  #isTickQueued = false
  /**
   * Null makes the next refresh count as no time passed.
   */
  #lastRefresh: number | null = null
  #dispatchErrors = 0
  #project: Project | null = null
  #compId: string | null = null
  /** Where the playhead was at the last tick. */
  #time: number | null = null
  /**
   * The budget last given out, kept to measure how far the available one has drifted from it.
   */
  #sentBudget = 0
  #budgetCheckedAt = 0

  /** Throws when no worker can be started. */
  constructor(options: PreviewInstanceOptions) {
    this.#options = options
    const { editor, thread } = options
    this.#editor = editor
    this.#pacer = thread === 'main' ? new IdlePacer() : null
    this.#link = new WorkerLink(thread, {
      onReport: (report) => this.#receive(report),
      onUnreadable: () => this.#sendAllAgain(),
      onDead: () => this.#fail('crash'),
      // Before the instance is ready the first half decides alone, so #dispatch, which is created
      // further down, isn't touched too early.
      isWaiting: () => !this.#isReady || this.#dispatch.isInFlight,
    })
    const link = this.#link
    this.#media = new PreviewMediaServer((call, transfer) => link.post(call, transfer))
    this.#fonts = new FontSender((call) => link.post(call, [call.buffer]))
    this.#sound = editor.createSound()
    // Whoever asks for the budget also records the answer, so #followBudget compares with what was
    // really handed out.
    const budget = () => (this.#sentBudget = availableBudget(thread))
    this.#mirror = new FrameCacheMirror({
      send: (command, revision) => {
        link.post({ type: 'cache', command, revision })
        // A budget command asks for no new render. It also returns before #dispatch is touched, so
        // it can be sent while the constructor is still at work.
        if (command.kind === 'budget') return
        this.#dispatch.idle.clear()
        this.#dispatch.want()
      },
      read: (...frame) => this.#queries.readCachedFrame(...frame),
      budget,
    })
    this.#dispatch = new RenderDispatch({
      editor,
      clock: this.#clock,
      interaction: this.#interaction,
      mirror: this.#mirror,
      pacer: this.#pacer,
      budget,
      post: (call) => link.post(call),
    })
    const isReady = () => this.#isReady && !this.#isDestroyed
    this.#queries = new WorkerQueries({ editor, link, dispatch: this.#dispatch, isReady })
    this.#install()
    // The start is watched like a render; the ready report stops the heartbeat.
    link.heartbeat.arm()
    this.#refresh = requestAnimationFrame(this.#onRefresh)
  }

  get engine(): RenderEngine | null {
    return this.#link.port.engine
  }

  destroy(): void {
    if (this.#isDestroyed) return
    // Set before the cleaning up, so that ticks and reports set off by it are ignored. A second
    // call does nothing.
    this.#isDestroyed = true
    cancelAnimationFrame(this.#refresh)
    for (const cleanUp of this.#cleanUps) cleanUp()
    this.#mirror.destroy()
    this.#media.destroy()
    this.#fonts.destroy()
    this.#sound.destroy()
    this.#link.close()
    setAdaptiveResolution(1, 1)
  }

  #install() {
    const { editor, surface } = this.#options
    // These three hooks serve the rest of the page, and the first three clean-ups below take them
    // out again.
    setFrameCache(this.#mirror)
    editor.setColorSampler((x, y) => this.#queries.sampleColor(surface, x, y))
    layerAlphaHook.set((...wanted) => this.#queries.snapshotAlpha(...wanted))
    const onWindow = (type: string, listener: () => void) => {
      window.addEventListener(type, listener)
      return () => window.removeEventListener(type, listener)
    }
    // Each entry undoes one registration. The subscribing calls run right here and return their
    // own undoing.
    this.#cleanUps.push(
      () => setFrameCache(null),
      () => editor.setColorSampler(null),
      () => layerAlphaHook.set(null),
      editor.subscribe((state, previous) => this.#onEditorChange(state, previous)),
      editor.onVisibilityChange((isVisible) => this.#onVisibility(isVisible)),
      editor.onProjectAssetsSet((assetIds) => this.#onProjectComing(assetIds)),
      onAssetMediaReplaced((assetId) => {
        // The new media comes under the same asset id, so the page and the worker both drop what
        // they hold for it, and cached frames that may show it are purged.
        this.#media.evict(assetId)
        this.#link.post({ type: 'evict', assetId })
        this.#mirror.purge()
      }),
      onWindow(OPTICAL_FLOW_CHANGED_EVENT, () => this.#mirror.purge()),
      onWindow(ADAPTIVE_PREVIEW_CHANGED_EVENT, () => {
        this.#interaction.readSettings()
        this.#dispatch.want()
        this.#mirror.enforceBudget()
      }),
      followInput(this.#interaction, this.#pacer, (event) => editor.isViewNavigation(event)),
    )
  }

  readonly #onRefresh = (now: number) => {
    if (this.#isDestroyed) return
    const elapsed = this.#lastRefresh === null ? 0 : Math.min(MAX_TICK_SECONDS, (now - this.#lastRefresh) / 1000)
    this.#lastRefresh = now
    this.#tick(elapsed)
    // The tick may have failed and destroyed the instance. A refresh asked for after that would no
    // longer be cancelled.
    if (!this.#isDestroyed) this.#refresh = requestAnimationFrame(this.#onRefresh)
  }

  /** Between display refreshes, as soon as the present change is complete. */
  #queueTick() {
    // Several changes made in one go share a single tick, which sees them all.
    if (this.#isTickQueued) return
    this.#isTickQueued = true
    queueMicrotask(() => {
      this.#isTickQueued = false
      // No elapsed time is passed, since the display refreshes alone account for it.
      if (!this.#isDestroyed) this.#tick(0)
    })
  }

  #tick(elapsed: number) {
    // The surface is handed over in the first tick and not in the constructor, so the owner
    // already holds the instance if this fails.
    if (!this.#isHandedOver && !this.#handOver()) return
    try {
      this.#follow(elapsed)
    } catch (error) {
      console.error('[preview] dispatch failed:', error)
      // After an error it is uncertain what has been sent, so the project counts as unsent. The
      // fifth error ends the instance unless a successful dispatch has set the count back to 0.
      this.#dispatch.forgetSentProject()
      this.#dispatch.want(DISPATCH_RETRY_MS)
      if (++this.#dispatchErrors >= MAX_DISPATCH_ERRORS) return this.#fail('crash')
    }
    this.#showLoading()
  }

  #handOver(): boolean {
    try {
      const { surface, thread } = this.#options
      if (thread === 'main') this.#link.post({ type: 'init', canvas: surface })
      else {
        // A canvas can give up its control just once, and not after it got a drawing context, so
        // each start in a worker needs a fresh surface.
        const canvas = surface.transferControlToOffscreen()
        this.#link.post({ type: 'init', canvas }, [canvas])
      }
    } catch (error) {
      console.error('[preview] the surface could not be handed over:', error)
      this.#fail('transfer')
      return false
    }
    this.#isHandedOver = true
    // Visibility isn't reported before the handover, so a preview that is already hidden has to
    // say so now.
    if (!this.#editor.isVisible()) this.#sendVisibility(false)
    return true
  }

  #follow(elapsed: number) {
    const now = performance.now()
    const comp = activeCompOf(this.#editor.getState().project)
    // The order matters. Changes of composition and project come first, because they reset state
    // that the later steps read; the clock runs before sound and dispatch, so both use the
    // playhead's new place.
    if (comp?.id !== this.#compId) this.#onCompChange(comp)
    this.#followDocument(now)
    // Without a composition the project has still been followed, which keeps fonts and cache up to
    // date.
    if (!comp) return
    this.#followInteraction(comp, now)
    this.#followBudget(now)
    // While a render job runs, the playhead stands still, the sound is silent and no frame is
    // dispatched.
    const isBusy = isRenderJobActive()
    if (!isBusy) this.#advanceClock(comp, elapsed, now)
    this.#playSound(comp, now, isBusy)
    if (isBusy || !this.#isReady || !this.#editor.isVisible()) return
    // Read before dispatch() can change it: the heartbeat is armed here only if no earlier render
    // was already being watched.
    const wasInFlight = this.#dispatch.isInFlight
    if (!this.#dispatch.dispatch(comp, now)) return
    this.#dispatchErrors = 0
    if (!wasInFlight) this.#link.heartbeat.arm()
  }

  #onCompChange(comp: Composition | null) {
    this.#compId = comp?.id ?? null
    // Forgotten so that the other composition's playhead isn't taken for a scrub.
    this.#time = null
    this.#clock.forgetPlace()
    this.#dispatch.idle.clear()
    this.#interaction.reset()
  }

  #followDocument(now: number) {
    const { project } = this.#editor.getState()
    const previous = this.#project
    // Compared by identity: an edit is noticed only if it arrives as a new project object.
    if (project === previous) return
    this.#project = project
    this.#fonts.follow(project)
    // For the first project there is no earlier one to compare with, and a change that keeps the
    // pictures leaves the cache alone.
    if (!previous || keepsPictures(previous, project)) return
    this.#interaction.noteActivity(now)
    // The same id means an edit, so the difference decides what the cache loses. Another id means
    // another document, and everything kept for the old one goes.
    if (previous.id === project.id) return invalidateCacheForChange(this.#mirror, previous, project)
    this.#media.release()
    this.#forgetDocument()
  }

  #forgetDocument() {
    this.#sound.releaseDocumentMedia()
    this.#mirror.purge()
    this.#time = null
    this.#clock.forgetPlace()
    this.#dispatch.costs.clear()
    this.#dispatch.forgetCosts()
    this.#interaction.reset()
  }

  #followInteraction(comp: Composition, now: number) {
    const { project, currentTime, isPlaying } = this.#editor.getState()
    // With 2 s stored, a paused playhead found at 2.5 s counts as a scrub. With null stored, the
    // first place seen doesn't.
    const hasScrubbed = !isPlaying && this.#time !== null && currentTime !== this.#time
    this.#time = currentTime
    if (hasScrubbed) this.#interaction.noteScrub(now)
    const isInteractive = this.#dispatch.isEdited(project) || (hasScrubbed && this.#interaction.isScrubbing)
    this.#interaction.update(now, isPlaying, isInteractive, (limit) => this.#dispatch.costs.exceeds(comp.id, limit))
  }

  #followBudget(now: number) {
    if (now - this.#budgetCheckedAt < BUDGET_CHECK_MS) return
    this.#budgetCheckedAt = now
    // With 512 MiB handed out, 500 MiB available changes nothing, while 496 MiB reaches the step
    // and is enforced.
    if (Math.abs(availableBudget(this.#options.thread) - this.#sentBudget) >= BUDGET_STEP) this.#mirror.enforceBudget()
  }

  #advanceClock(comp: Composition, elapsed: number, now: number) {
    const { isPlaying, currentTime, workAreas } = this.#editor.getState()
    if (!isPlaying) return this.#clock.stop()
    const isVisible = this.#editor.isVisible()
    const tick = { comp, workArea: workAreas[comp.id], currentTime, elapsed, now, isVisible }
    const { time, hasJumped } = this.#clock.advance(tick)
    if (hasJumped) this.#dispatch.want()
    if (time !== currentTime) this.#editor.setTime(time)
    // The clock's own move is remembered, or it would look like a scrub once playback stops.
    this.#time = time
  }

  #playSound(comp: Composition, now: number, isBusy: boolean) {
    const { project, currentTime, isPlaying } = this.#editor.getState()
    const { pace } = this.#clock
    // Nothing is drawn while hidden, so the picture's pace must not slow the sound.
    const shownPace = this.#editor.isVisible() ? pace : 1
    // A pace of 0.6 is heard as 0.97 while playback starts and as 0.6 afterwards.
    const heardPace = this.#clock.isStarting(now) ? Math.max(FULL_PACE, shownPace) : shownPace
    this.#sound.sync(project, comp, currentTime, this.#isReady && isPlaying && !isBusy, heardPace)
  }

  #showLoading() {
    const { isHeld, presentingSince } = this.#dispatch
    // Short renders don't make the loading sign flicker: a single frame has to take 120 ms before
    // it counts as late.
    const isLate = presentingSince !== null && performance.now() - presentingSince >= LOADING_MS
    setPreviewLoading(this.#editor.isVisible() && (!this.#hasShown || isHeld || isLate))
  }

  #onEditorChange(state: PreviewEditorState, previous: PreviewEditorState) {
    if (state.isPlaying !== previous.isPlaying) this.#dispatch.lastPlayChange = performance.now()
    // During playback the next refresh is soon enough. Stopping is itself a listed change, so the
    // frame where playback halts is handled at once.
    if (this.#isReady && !state.isPlaying && TICKING_MEMBERS.some((key) => state[key] !== previous[key])) {
      this.#queueTick()
    }
  }

  #onVisibility(isVisible: boolean) {
    this.#sendVisibility(isVisible)
    if (!isVisible) {
      // Renders under way are given up and the watch over them ends, so that a hidden worker isn't
      // taken for a dead one. An owner still waiting for a picture is told now, as none will come
      // while hidden.
      this.#dispatch.forgetRenders()
      this.#link.heartbeat.stop()
      if (this.#isReady) this.#options.onUp()
    }
    // From here on hiding and showing are treated alike. Costs and places from before no longer
    // hold, and without #lastRefresh the time spent hidden isn't counted as elapsed.
    this.#dispatch.isHeld = false
    this.#dispatch.want()
    this.#dispatch.forgetCosts()
    this.#clock.forgetPlace()
    this.#time = null
    this.#lastRefresh = null
    this.#interaction.isDegraded = false
    this.#interaction.noteActivity(performance.now())
  }

  #sendVisibility(active: boolean) {
    // The id is that of the newest render asked for before this change.
    if (this.#isHandedOver) this.#link.post({ type: 'visibility', active, throughId: this.#dispatch.lastId })
  }

  /** Before another project is installed, or the same one anew. */
  #onProjectComing(assetIds: ReadonlySet<string>) {
    // A project installed anew keeps its id, and #followDocument would take it for an edit. So
    // media, frames and costs are dropped here, and the worker learns which assets to keep.
    this.#media.release()
    this.#link.post({ type: 'release', keepAssetIds: [...assetIds] })
    this.#dispatch.forgetSentProject()
    this.#dispatch.forgetPresented()
    this.#forgetDocument()
  }

  #receive(report: PreviewWorkerReport) {
    // Reports can still arrive after the end, when the parts that would handle them are closed.
    if (this.#isDestroyed) return
    const { heartbeat } = this.#link
    if (report.type === 'media') void this.#media.handle(report.id, report.request)
    else if (report.type === 'frame') this.#onFrame(report)
    else if (report.type === 'render-cost') this.#dispatch.noteCost(report.id, report.renderMs)
    else if (report.type === 'cache-state') {
      this.#mirror.receive(report.cache)
      const compId = this.#compId
      if (compId) this.#dispatch.idle.noteCached((frame) => this.#mirror.has(compId, frame))
    } else if (report.type === 'invalidate') {
      this.#dispatch.idle.clear()
      this.#dispatch.want()
    } else if (report.type === 'frame-cancelled') {
      if (this.#dispatch.noteCancelled(report.id)) heartbeat.stop()
    } else if (report.type === 'frame-failed') {
      const isLatest = this.#dispatch.noteFailed(report.id)
      // Null leaves the report without effect. False means that this wasn't the latest render, so
      // the heartbeat goes on.
      if (isLatest === null) return
      console.error('[preview] frame render failed:', report.message)
      heartbeat.noteProgress()
      if (isLatest) heartbeat.stop()
    } else if (report.type === 'ready') {
      heartbeat.stop()
      heartbeat.noteProgress()
      this.#isReady = true
      // A hidden preview has no frame to wait for, so being ready is enough for the owner.
      if (!this.#editor.isVisible()) this.#options.onUp()
    } else if (report.type === 'error') this.#onWorkerStopped(report)
  }

  #onFrame(report: Extract<PreviewWorkerReport, { type: 'frame' }>) {
    const outcome = this.#dispatch.noteFrame(report)
    if (!outcome) return
    this.#link.heartbeat.noteProgress()
    // A later render is still awaited, and the watch begins anew for it.
    if (outcome.isLatest) this.#link.heartbeat.stop()
    else this.#link.heartbeat.arm()
    // An incomplete or outdated frame doesn't count as the preview being up, and the owner hears
    // of the first good one only.
    if (outcome.isWholeAndCurrent && !this.#hasShown) {
      this.#hasShown = true
      this.#options.onUp()
    }
    // The next frame can be dispatched now instead of at the next display refresh.
    if (outcome.isLatest) this.#tick(0)
  }

  #onWorkerStopped({ message, reason, cacheBytes }: Extract<PreviewWorkerReport, { type: 'error' }>) {
    if (reason === 'context-lost') {
      // The cache's size when the GPU was lost teaches its limit. A report of 0 bytes falls back
      // to the mirror's count, which has to be read before #fail destroys the mirror.
      learnFrameCacheCap(cacheBytes || this.#mirror.gpuUsedBytes)
      window.dispatchEvent(new Event(GPU_OOM_EVENT))
    }
    console.error('[preview] worker stopped:', message)
    this.#fail(reason)
  }

  #sendAllAgain() {
    // The message that got lost may have carried the project, so the next dispatch has to send it
    // again.
    this.#dispatch.forgetSentProject()
    this.#dispatch.want()
  }

  #fail(reason: PreviewFailure) {
    if (this.#isDestroyed) return
    // The owner is told last because it may start another instance in answer; cleaning up after
    // that would remove the hooks the new one has just set, such as the frame cache.
    this.destroy()
    this.#options.onFail(reason)
  }
}

/** A change of these is shown at once while paused, without waiting for the next display refresh. */
const TICKING_MEMBERS = [
  'project',
  'currentTime',
  'previewResolution',
  'activeTool',
  'selectedLayerIds',
  'textEditLayerId',
  'textEditSelection',
  'workAreas',
  'isPlaying',
] as const
