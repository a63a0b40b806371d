import { RenderEngine, type RenderJob } from '../../render/compositor/engine/render-engine.ts'

export type Picture = Pick<RenderJob, 'comp' | 'time' | 'compositions' | 'assets'>

/** Draws on a canvas the newest picture that is asked for; one still being drawn gives way to it. */
export class CanvasPainter {
  readonly #gl: WebGL2RenderingContext
  readonly #engine: RenderEngine
  #wanted: Picture | null = null
  #running: AbortController | null = null
  #isClosed = false

  constructor(gl: WebGL2RenderingContext) {
    this.#gl = gl
    this.#engine = new RenderEngine(gl)
    this.#engine.onSourceReady = () => {
      if (this.#wanted) this.show(this.#wanted)
    }
  }

  show(picture: Picture): void {
    this.#wanted = picture
    if (this.#running) this.#running.abort()
    else void this.#draw()
  }

  close(): void {
    this.#isClosed = true
    if (this.#running) this.#running.abort()
    else this.#engine.destroy()
  }

  async #draw() {
    let drawn: Picture | null = null
    while (this.#wanted && drawn !== this.#wanted && !this.#isClosed) {
      const picture: Picture = this.#wanted
      const running = new AbortController()
      this.#running = running
      const { drawingBufferWidth: width, drawingBufferHeight: height } = this.#gl
      try {
        const target = { fbo: null, width, height, flipY: true }
        await this.#engine.render({ ...picture, target, signal: running.signal })
        drawn = picture
      } catch (error) {
        if (running.signal.aborted) continue
        console.error('[preview]', error)
        drawn = picture
      }
    }
    this.#running = null
    if (this.#isClosed) this.#engine.destroy()
  }
}
