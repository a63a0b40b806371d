/** Counts those who hold it. */
class Hold {
  #held = 0

  get isActive(): boolean {
    return this.#held > 0
  }

  /** Returns the call that lets go. */
  acquire(): () => void {
    let isHeld = true
    this.#held++
    return () => {
      if (isHeld) this.#held--
      isHeld = false
    }
  }
}

const renderJobs = new Hold()
const singleFrames = new Hold()

/** Long renders hold a job, so that the preview leaves them the machine. Returns the call that ends it. */
export const acquireRenderJob = (): (() => void) => renderJobs.acquire()

export const isRenderJobActive = (): boolean => renderJobs.isActive

/** While somebody waits for a single frame, the preview draws none ahead. Returns the call that ends it. */
export const acquireSingleFrame = (): (() => void) => singleFrames.acquire()

export const isSingleFrameWanted = (): boolean => singleFrames.isActive
