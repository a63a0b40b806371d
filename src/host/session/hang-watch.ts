import { setTimeout as wait } from 'node:timers/promises'
import { APP_NAME } from '../../bridge/app-config.ts'
import type { DesktopPlatform, DesktopWindow } from '../platform/desktop-platform.ts'

/** How long a page may be silent: by itself, when it was asked to close, and after the user chose to wait. */
const PATIENCE_MS = { unasked: 10_000, closing: 3000, waiting: 20_000 }
const PING_EVERY_MS = 1000

const QUESTION = {
  title: `${APP_NAME} is not responding`,
  message: `The editor does not answer. Do you want to end it?\n\nAt the next start, File → Restore Last Session brings back the autosaved project.`,
  yes: `End ${APP_NAME}`,
  no: 'Wait',
}

/**
 * Offers to end an editor that hangs, and takes the offer back when it answers again. The browser doesn't tell when the
 * close button of such a page is pressed, so the page is watched all the time.
 */
export class HangWatch {
  private patienceMs = PATIENCE_MS.unasked
  private readonly stopped = new AbortController()
  private readonly platform: Pick<DesktopPlatform, 'ask'>

  constructor(window: Pick<DesktopWindow, 'ping'>, platform: Pick<DesktopPlatform, 'ask'>, onEnd: () => void) {
    this.platform = platform
    void this.watch(window).then((isToEnd) => isToEnd && onEnd())
  }

  /** Somebody waits for the page's answer. */
  hurry() {
    this.patienceMs = PATIENCE_MS.closing
  }

  stop() {
    this.stopped.abort()
  }

  private async watch(window: Pick<DesktopWindow, 'ping'>): Promise<boolean> {
    while (!this.stopped.signal.aborted) {
      const answered = new AbortController()
      void window.ping().then(() => answered.abort())
      if (await this.isGivenUp(AbortSignal.any([answered.signal, this.stopped.signal]))) return true
      this.patienceMs = PATIENCE_MS.unasked
    }
    return false
  }

  /** Counts turns instead of reading the clock, which also runs while the machine sleeps. */
  private async isGivenUp(answered: AbortSignal): Promise<boolean> {
    for (let silentMs = PING_EVERY_MS; ; silentMs += PING_EVERY_MS) {
      await wait(PING_EVERY_MS, undefined, { ref: false })
      if (answered.aborted) return false
      if (silentMs < this.patienceMs) continue
      if (await this.platform.ask(QUESTION, answered)) return true
      silentMs = 0
      this.patienceMs = PATIENCE_MS.waiting
    }
  }
}
