let held = 0

/** Long renders hold a job, so that the preview leaves them the machine. Returns the call that ends it. */
export function acquireRenderJob(): () => void {
  let isHeld = true
  held++
  return () => {
    if (isHeld) held--
    isHeld = false
  }
}

export const isRenderJobActive = (): boolean => held > 0
