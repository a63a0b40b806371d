import type { DesktopWindow } from '../platform/desktop-platform.ts'
import { HangWatch } from './hang-watch.ts'
import type { SessionServices } from './open-editor-window.ts'

/** For the page to store its session when the application must end. */
const LAST_WRITE_BUDGET_MS = 5000
/** A page that takes so long to notice this is hanging. */
const NOTICE_BUDGET_MS = 1500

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
  private timers: NodeJS.Timeout[] = []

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
    if (this.timers.length > 0) return
    const { currentPage: page, window } = this.services.link
    if (!page || !window || !this.isWorkAtStake) return this.leave()
    page.send('menu:command', 'end-request')
    // Once its script is broken off, a page that hangs can mostly still store its work.
    const breakOff = setTimeout(() => void window.interrupt(), NOTICE_BUDGET_MS)
    void window.ping().then(() => clearTimeout(breakOff))
    this.timers = [breakOff, setTimeout(this.leave, LAST_WRITE_BUDGET_MS)]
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
    this.timers.forEach(clearTimeout)
    this.timers = []
  }
}
