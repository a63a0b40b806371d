import { nextTask } from '../../../../base/cooperative-tasks.ts'
import { getActiveComp } from '../../../state/document-lookups.ts'
import { editorStore } from '../../../state/editor-store.ts'

/** During playback, pictures take at most a third of the time. */
const REST_FACTOR = 2
/** Playback lags when a frame stays this many times longer than it should. */
const LAG_FACTOR = 2.5
/** No display shows more. */
const FASTEST_FPS = 60

const nextFrame = () => new Promise<number>((resolve) => requestAnimationFrame(resolve))

/** Gives the pictures of layers their turns. Playback comes first: one a display frame at most, and none while it lags. */
export class PicturePacing {
  readonly dispose: () => void
  #lastStepAt = 0
  #lastStepMs = 0

  constructor() {
    this.dispose = editorStore.subscribe(({ currentTime }, previous) => {
      if (currentTime === previous.currentTime) return
      const now = performance.now()
      this.#lastStepMs = now - this.#lastStepAt
      this.#lastStepAt = now
    })
  }

  readonly nextTurn = async (lastMs: number, signal: AbortSignal): Promise<void> => {
    const restedAt = performance.now() + REST_FACTOR * lastMs
    await nextTask()
    while (!signal.aborted && editorStore.getState().isPlaying) {
      const now = await nextFrame()
      if (now >= restedAt && !this.#isLagging(now)) return nextTask()
    }
  }

  #isLagging(now: number): boolean {
    const fps = Math.min(getActiveComp(editorStore.getState().project)?.fps ?? FASTEST_FPS, FASTEST_FPS)
    return Math.max(this.#lastStepMs, now - this.#lastStepAt) > (LAG_FACTOR * 1000) / fps
  }
}
