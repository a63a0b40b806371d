import type { ZoomBridge } from '../../bridge/desktop-bridge.ts'
import type { HostConnection } from './host-connection.ts'

/** How often a zoomed page looks whether its window has changed: the browser doesn't tell it then. */
const WATCH_MS = 250

/** Zooms the page as browsers do, so that positions of the pointer and of elements stay in the same pixels. */
export function createZoomBridge(connection: HostConnection): ZoomBridge {
  let factor = 1
  let watch: ReturnType<typeof setInterval> | undefined
  let windowSize = ''
  const apply = () => connection.send({ kind: 'zoom', factor })
  function followWindow() {
    const size = `${outerWidth}×${outerHeight}`
    // Applied again when the window rests.
    if (size === windowSize) return
    windowSize = size
    apply()
  }
  return Object.freeze({
    setZoomFactor(newFactor: number) {
      if (!(newFactor > 0) || newFactor === factor) return
      factor = newFactor
      windowSize = `${outerWidth}×${outerHeight}`
      clearInterval(watch)
      if (factor !== 1) watch = setInterval(followWindow, WATCH_MS)
      apply()
    },
  })
}
