import { setTimeout as wait } from 'node:timers/promises'
import type { DesktopWindow } from '../platform/desktop-platform.ts'
import { HangWatch } from './hang-watch.ts'
import type { SessionServices } from './open-editor-window.ts'

/** A page that takes so long to answer while the application must end is hanging. */
const TURN_MS = 1500
/** For the page to store its session; and how many of them it may be silent. */
const MOST_TURNS = 10
const MOST_SILENT_TURNS = 4

/** What the page reports of its work. */
export interface PageWork {
  readonly isDirty?: boolean
  readonly isRendering?: boolean
}

/** Sees to it that the editor's page is never left with work that nobody was asked about, or that isn't stored. */
export class PageClosing {
  private work: PageWork = {}
  private mayClose = false
  private hangWatch: HangWatch | null = null
  /** Aborted when the window that is to end has closed. */
  private ending: AbortController | null = null

  private readonly services: SessionServices
  private readonly leave: () => void

  /** `leave` is called when nothing stands against it any more. */
  constructor(services: SessionServices, leave: () => void) {
    this.services = services
    this.leave = leave
  }

  get isDirty(): boolean {
    return this.work.isDirty ?? false
  }

  get isRendering(): boolean {
    return this.work.isRendering ?? false
  }

  get isWorkAtStake(): boolean {
    return Boolean(this.work.isDirty || this.work.isRendering) && !this.mayClose
  }

  /** Another page has taken the place of the one before, or that one has been asked already. */
  forgetPage(mayClose = false) {
    this.work = {}
    this.mayClose = mayClose
  }

  setWork(work: PageWork) {
    this.work = { ...this.work, ...work }
    if (work.isDirty || work.isRendering) this.services.link.window?.countAsUsed()
  }

  /** Has the page ask first when work would be lost. */
  request() {
    this.hangWatch?.hurry()
    if (this.mayLeave()) this.leave()
  }

  /** Whether the page can go without a question; otherwise it asks it now. */
  mayLeave(): boolean {
    if (this.isWorkAtStake) this.services.link.currentPage?.send('menu:command', 'close-request')
    return !this.isWorkAtStake
  }

  confirm() {
    this.mayClose = true
    this.request()
  }

  /** Leaves without asking, once the page has stored its unsaved work as the last session. */
  endNow() {
    if (this.ending) return
    const { window } = this.services.link
    if (!window || !this.isWorkAtStake) return this.leave()
    this.ending = new AbortController()
    void this.awaitLastWrite(window, this.ending.signal)
  }

  /** The page confirms once it has stored its work. It can begin to hang at any moment until then. */
  private async awaitLastWrite(window: DesktopWindow, closed: AbortSignal) {
    const ask = () => this.services.link.currentPage?.send('menu:command', 'end-request')
    ask()
    let silentTurns = 0
    for (let turn = 0; turn < MOST_TURNS && silentTurns < MOST_SILENT_TURNS; turn++) {
      let hasAnswered = false
      void window.ping().then(() => (hasAnswered = true))
      await wait(TURN_MS)
      if (closed.aborted) return
      silentTurns = hasAnswered ? 0 : silentTurns + 1
      if (hasAnswered) continue
      // Once its script is broken off, the page can mostly go on. That may have been the one that was to store the work.
      void window.interrupt()
      ask()
    }
    this.leave()
  }

  /** Offers to end a page that hangs. */
  watch(window: DesktopWindow, onEnd: () => void) {
    this.hangWatch = new HangWatch(window, this.services.platform, () => {
      void this.services.log.append('the page hangs and is ended')
      onEnd()
    })
  }

  windowClosed() {
    this.hangWatch?.stop()
    this.ending?.abort()
    this.ending = null
  }
}
