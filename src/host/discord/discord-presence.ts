/*
 * Keeps an activity shown in Discord while it runs. The paths are tried one after the other, and
 * after the last the search rests and starts again. A change marks the activity dirty and queues
 * it; it's sent only over a ready connection that owes no answer, and each acknowledgement queues
 * again what changed meanwhile. One timer serves both reconnecting and delayed sending, since the
 * first happens without a connection and the second needs one.
 */
import { APP_NAME } from '../../bridge/app-config.ts'
import { DiscordConnection } from './discord-connection.ts'
import { ipcPaths } from './discord-frames.ts'

const RECONNECT_MS = 15_000
const CHANGE_DELAY_MS = 1000
const SEND_INTERVAL_MS = 5000
const IMAGE_KEY = 'quorvel'

interface PresenceSettings {
  /** Of the Discord application; without one there is no presence. */
  clientId: string
  paths?: readonly string[]
  onLog: (message: string) => void
}

/** Shows in the user's Discord that an animation is being made, or rendered. Nobody is told when that fails. */
export class DiscordPresence {
  private readonly clientId: string
  private readonly paths: readonly string[]
  private readonly onLog: (message: string) => void
  /**
   * In seconds and taken once, so that the time shown runs on after a reconnect.
   */
  private readonly startedAt = Math.floor(Date.now() / 1000)
  private connection: DiscordConnection | null = null
  private isRunning = false
  private timer: NodeJS.Timeout | undefined
  private isRendering = false
  private isDirty = true
  /**
   * Makes the first `sinceLast` infinite, so that only the short delay would count.
   */
  private lastSent = -Infinity
  /**
   * Stands until a connection has ended and left its own reason.
   */
  private lastFailure = 'Discord desktop is not running'
  private lastLogged = ''

  constructor({ clientId, paths = ipcPaths(process.platform, process.env), onLog }: PresenceSettings) {
    this.clientId = clientId
    this.paths = paths
    this.onLog = onLog
  }

  start(): void {
    if (!this.clientId) return this.log('Discord Rich Presence is disabled: no application ID configured.')
    if (this.isRunning) return
    this.isRunning = true
    this.tryPath(0)
  }

  setRendering(isRendering: boolean): void {
    if (isRendering === this.isRendering) return
    this.isRendering = isRendering
    this.isDirty = true
    this.queueActivity()
  }

  stop(): void {
    this.isRunning = false
    clearTimeout(this.timer)
    // A closed connection doesn't call `onEnd`, so no new search starts.
    this.connection?.close()
    this.connection = null
  }

  private log(message: string) {
    // A search that fails the same way every 15 seconds is logged once, not each time.
    if (message === this.lastLogged) return
    this.lastLogged = message
    this.onLog(message)
  }

  private later(ms: number, task: () => void) {
    clearTimeout(this.timer)
    this.timer = setTimeout(task, ms).unref()
  }

  private tryPath(index: number) {
    const path = this.paths[index]
    if (path === undefined) {
      this.log(`Discord Rich Presence unavailable: ${this.lastFailure}. Retrying in 15 seconds.`)
      return this.later(RECONNECT_MS, () => this.tryPath(0))
    }
    this.connection = new DiscordConnection(path, this.clientId, {
      onReady: () => {
        this.log('Connected to Discord IPC; publishing Rich Presence.')
        // Sent even when nothing has changed, as a new connection has shown nothing yet.
        this.pushActivity()
      },
      onAccepted: () => {
        this.log('Discord accepted Rich Presence.')
        this.queueActivity()
      },
      onEnd: (reason, stage) => {
        this.lastFailure = reason
        this.connection = null
        // A path that never connected isn't logged by itself; the last such reason appears when
        // the list is exhausted.
        if (stage !== 'unconnected') this.log(reason)
        // A connection that had worked is sought again from the first path after a pause;
        // otherwise the next path follows at once.
        if (stage === 'ready') this.later(RECONNECT_MS, () => this.tryPath(0))
        else this.tryPath(index + 1)
      },
    })
  }

  private pushActivity() {
    if (!this.connection?.isReady || this.connection.isAwaitingAnswer) return
    // Cleared before sending, so that a change made while the answer is awaited marks it again.
    this.isDirty = false
    this.lastSent = performance.now()
    this.connection.setActivity({
      type: 0,
      details: this.isRendering ? 'Rendering a masterpiece' : 'Cooking an animation',
      timestamps: { start: this.startedAt },
      instance: false,
      assets: { large_image: IMAGE_KEY, large_text: APP_NAME },
    })
  }

  /** Soon, but never so often that Discord refuses it. */
  private queueActivity() {
    if (!this.isDirty || !this.connection?.isReady || this.connection.isAwaitingAnswer) return
    const sinceLast = performance.now() - this.lastSent
    // 1.5 s after the last sending it waits 3.5 s, after 10 s only 1 s. The text is chosen when
    // the timer fires, so quick changes end in one message with the latest state.
    this.later(Math.max(CHANGE_DELAY_MS, SEND_INTERVAL_MS - sinceLast), () => this.pushActivity())
  }
}
