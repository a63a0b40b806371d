/*
 * Redraws the active composition on display refreshes, but only when something the picture depends
 * on has changed or an incomplete frame is due again. A tick first lets the clock move the
 * editor's playhead, then reads the state anew, brings the sound to it and starts a render if
 * needed. Renders are asynchronous and run one at a time. The frame number of each one goes back
 * to the clock, which holds a visible playhead close to it, so slow rendering slows playback and
 * the sound with it.
 */
import type { Composition } from '../../document/records/document-types.ts'
import type { RenderEngine } from '../../render/compositor/engine/render-engine.ts'
import { MainThreadClock } from './main-thread-clock.ts'
import { activeCompOf } from '../active-composition.ts'
import type { PreviewEditor, PreviewEditorState, PreviewSound } from './preview-editor.ts'

/** Incomplete frames are drawn again this often. */
const RETRY_MS = 250
/**
 * The least pace that the sound is given while playback starts.
 */
const FULL_PACE = 0.97

export interface MainThreadLoopOptions {
  editor: PreviewEditor
  gl: WebGL2RenderingContext
  canvas: HTMLCanvasElement
  engine: RenderEngine
  /** The GPU was lost, or has no memory left. */
  onGpuLost: () => void
}

/** Draws the active composition at every display refresh on the editor's own thread, and moves the playhead. */
export class MainThreadRenderLoop {
  readonly #editor: PreviewEditor
  readonly #gl: WebGL2RenderingContext
  readonly #engine: RenderEngine
  readonly #sound: PreviewSound
  readonly #clock = new MainThreadClock()
  readonly #closing = new AbortController()
  #refresh = 0
  #lastTick: number | null = null
  #isRendering = false
  /**
   * Inputs of the last render begun, compared by identity. An empty list matches nothing, so it
   * forces a new drawing.
   */
  #shown: unknown[] = []
  #retryAt = Infinity

  constructor({ editor, gl, engine }: MainThreadLoopOptions) {
    this.#editor = editor
    this.#gl = gl
    this.#engine = engine
    this.#sound = editor.createSound()
    // A source that becomes ready changes the picture although no input did.
    engine.onSourceReady = () => {
      this.#shown = []
    }
    this.#refresh = requestAnimationFrame(this.#onRefresh)
  }

  destroy(): void {
    cancelAnimationFrame(this.#refresh)
    this.#closing.abort()
    this.#sound.destroy()
  }

  readonly #onRefresh = (now: number) => {
    // Asked for before the tick, so that an error within it doesn't end the loop.
    this.#refresh = requestAnimationFrame(this.#onRefresh)
    try {
      this.#tick(now)
    } catch (error) {
      console.error('[engine] tick failed:', error)
    }
  }

  #tick(now: number) {
    const comp = activeCompOf(this.#editor.getState().project)
    if (!comp) return
    this.#advanceClock(comp, now)
    this.#lastTick = now
    // Read again, because the clock may just have moved the playhead.
    const state = this.#editor.getState()
    const pace = this.#clock.isStarting(now) ? Math.max(FULL_PACE, this.#clock.pace) : this.#clock.pace
    this.#sound.sync(state.project, comp, state.currentTime, state.isPlaying, pace)
    // Returning before #shown is set lets the first tick after the render notice whatever changed
    // meanwhile.
    if (!this.#editor.isVisible() || this.#isRendering) return
    const wanted = [comp, state.project.compositions, state.project.assets, state.currentTime, state.previewResolution]
    if (now < this.#retryAt && wanted.every((part, index) => part === this.#shown[index])) return
    this.#shown = wanted
    void this.#render(comp, state)
  }

  #advanceClock(comp: Composition, now: number) {
    const { isPlaying, currentTime, workAreas } = this.#editor.getState()
    if (!isPlaying) return this.#clock.stop()
    const elapsed = this.#lastTick === null ? 0 : (now - this.#lastTick) / 1000
    const isVisible = this.#editor.isVisible()
    const time = this.#clock.advance({ comp, workArea: workAreas[comp.id], currentTime, elapsed, now, isVisible })
    if (time !== currentTime) this.#editor.setTime(time)
  }

  async #render(comp: Composition, { project, currentTime: time, previewResolution }: PreviewEditorState) {
    // A width of 1920 at a resolution of 0.25 gives 480; neither side goes below 2.
    const width = Math.max(2, Math.round(comp.width * previewResolution))
    const height = Math.max(2, Math.round(comp.height * previewResolution))
    const { canvas } = this.#gl
    // Setting a canvas size clears the canvas even if the size stays the same.
    if (canvas.width !== width || canvas.height !== height) Object.assign(canvas, { width, height })
    this.#isRendering = true
    try {
      const { compositions, assets } = project
      const target = { fbo: null, width, height, flipY: true }
      const { signal } = this.#closing
      await this.#engine.render({ comp, time, compositions, assets, target, signal })
      this.#retryAt = this.#engine.frameIncomplete ? performance.now() + RETRY_MS : Infinity
    } catch (error) {
      if (!this.#closing.signal.aborted) console.error('[engine] frame render failed:', error)
    } finally {
      this.#isRendering = false
      // Noted after a failure too, or the clock would hold the playhead at this frame.
      this.#clock.noteRendered(Math.round(time * comp.fps))
    }
  }
}
