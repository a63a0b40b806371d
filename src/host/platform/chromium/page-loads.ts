import type { ProtocolEvent } from './debugging-pipe.ts'

interface NavigationAnswer {
  readonly loaderId?: string
  readonly errorText?: string
}
interface Frame {
  readonly id: string
  readonly parentId?: string
  readonly loaderId: string
}
interface Visit {
  loaderId?: string
  end(hasLoaded: boolean): void
}

/**
 * Tells whether a page that the window was sent to has come. To the browser, Escape means "stop loading", and nothing but a
 * missing load event shows that it did.
 */
export class PageLoads {
  /** The document that the window shows. */
  private shown: Frame | null = null
  /** The last that was complete or was broken off. */
  private outcome = { loaderId: '', hasLoaded: false }
  private visit: Visit | null = null
  private hasArrived = false

  private readonly onBrokenOff: () => void

  /** `onBrokenOff` hears when a page has begun again by itself, which nobody follows, and was stopped. */
  constructor(onBrokenOff: () => void) {
    this.onBrokenOff = onBrokenOff
  }

  /** Settles when the page has loaded or won't; after the patience also when it hasn't begun to show. */
  follow(navigation: Promise<NavigationAnswer>, patienceMs: number): Promise<boolean> {
    this.end(false)
    return new Promise((resolve) => {
      const visit: Visit = { end: resolve }
      this.visit = visit
      const end = (hasLoaded: boolean) => this.visit === visit && this.end(hasLoaded)
      setTimeout(() => this.shown?.loaderId !== visit.loaderId && end(false), patienceMs).unref()
      navigation.then(
        ({ loaderId, errorText }) => {
          visit.loaderId = loaderId
          if (errorText) end(false)
          else if (loaderId === this.outcome.loaderId) end(this.outcome.hasLoaded)
        },
        () => end(false),
      )
    })
  }

  /** The window has closed, or its page has crashed. */
  end(hasLoaded = false) {
    this.hasArrived = hasLoaded
    this.visit?.end(hasLoaded)
    this.visit = null
  }

  handle({ method, params }: ProtocolEvent) {
    const frame = params['frame'] as Frame | undefined
    if (method === 'Page.frameNavigated' && frame && !frame.parentId) this.show(frame)
    else if (!this.shown || params['frameId'] !== this.shown.id) return
    else if (method === 'Page.lifecycleEvent' && params['name'] === 'load')
      this.settle(String(params['loaderId']), true)
    else if (method === 'Page.frameStoppedLoading') this.settle(this.shown.loaderId, false)
  }

  private show(frame: Frame) {
    // The page has begun again by itself, before it was complete.
    if (this.visit && this.visit.loaderId === this.shown?.loaderId) this.visit.loaderId = frame.loaderId
    this.shown = frame
  }

  private settle(loaderId: string, hasLoaded: boolean) {
    // Loading also stops once all is there.
    if (loaderId === this.outcome.loaderId) return
    this.outcome = { loaderId, hasLoaded }
    if (this.visit?.loaderId === loaderId) this.end(hasLoaded)
    else if (this.hasArrived && !hasLoaded) this.onBrokenOff()
  }
}
