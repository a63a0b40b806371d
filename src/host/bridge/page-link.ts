/*
 * Joins a desktop window to the page inside it. Text from the page enters through `receive`, which
 * drops what doesn't come from the current page and hands the rest to the channels, the transfers,
 * the window or a callback. Requests pass through `settle`, which sends back an answer or a
 * failure under the same id. Everything outbound leaves as JSON through `post`, and is dropped
 * while `window` is null. The current page, click callbacks and silent folders last for one page:
 * `endPage` clears them, and a 'started' message begins the next.
 */
import { errorMessage } from '../../base/error-message.ts'
import type { SplashStatus } from '../../bridge/desktop-bridge.ts'
import { existingFiles } from '../files/regular-files.ts'
import { FACTS_GLOBAL, type HostMessage, type PageFacts, type PageMessage } from '../page/bridge-messages.ts'
import pageScriptText from '../page/page-script.ts?script-text'
import type { DesktopWindow } from '../platform/desktop-platform.ts'
import type { ByteTransfers } from '../web/byte-transfers.ts'
import type { ChannelRegistry, EditorPage } from './channel-registry.ts'

/** The script that gives each page its bridge, with the facts it needs. */
export function pageScript(facts: PageFacts): string {
  // JSON stands in the script as a JavaScript literal. It comes first, so that the page script
  // finds the global already set.
  return `globalThis.${FACTS_GLOBAL} = ${JSON.stringify(facts)};\n${pageScriptText}`
}

/** The host's end of the bridge: knows which page is loaded, and carries requests, messages and events. */
export class PageLink {
  window: DesktopWindow | null = null
  onPageStarted: () => void = () => {}
  onResized: () => void = () => {}
  onVeilPressed: () => void = () => {}
  /** Media were looked for in a folder that doesn't answer. Told once for each page. */
  onFolderSilent: (folder: string) => void = () => {}
  private readonly silentFolders = new Set<string>()
  private page: LoadedPage | null = null
  /**
   * Counts on from page to page, so that a late click can't reach the callback of a newer
   * notification.
   */
  private lastNotification = 0
  private readonly notifications = new Map<number, () => void>()

  private readonly channels: ChannelRegistry
  private readonly transfers: ByteTransfers

  constructor(channels: ChannelRegistry, transfers: ByteTransfers) {
    this.channels = channels
    this.transfers = transfers
  }

  get currentPage(): EditorPage | null {
    return this.page
  }

  receive(text: string) {
    const message = JSON.parse(text) as PageMessage
    // Before the page is read below: a 'started' message makes its own page the current one, and
    // so passes the check on the id.
    if (message.kind === 'started') this.startPage(message.page)
    const page = this.page
    // What an earlier page still sent has nobody to be answered to.
    if (page?.id !== message.page) return
    if (message.kind === 'message') this.channels.dispatchMessage(message.channel, message.value, page)
    else if (message.kind === 'request') {
      // Unpacking is part of the work, so that its failure is also answered as one.
      const request = async () =>
        this.channels.dispatchRequest(message.channel, await this.transfers.unpack(message), page)
      this.settle(page, message.id, request)
    } else if (message.kind === 'open-files') {
      this.settle(page, message.id, () => this.openFiles(message.id, message.paths))
    } else if (message.kind === 'find-paths') {
      this.settle(page, message.id, async () => this.window?.pathsOfFiles(message.id))
    } else if (message.kind === 'find-scratch') {
      this.settle(page, message.id, () => this.transfers.scratch.find(message.names))
    } else if (message.kind === 'resized') this.onResized()
    else if (message.kind === 'veil-pressed') this.onVeilPressed()
    else if (message.kind === 'zoom') void this.window?.setZoom(message.factor).catch(() => {})
    else if (message.kind === 'notification-clicked') this.notifications.get(message.id)?.()
  }

  /** The page that was loaded has gone: closed, crashed or about to be replaced. */
  endPage() {
    // Runs while `page` is still set, so what a `whenGone` callback sends at once is still posted.
    this.page?.end()
    this.page = null
    this.notifications.clear()
    this.silentFolders.clear()
  }

  /** The splash page listens to this alone. */
  sendSplashStatus(status: SplashStatus) {
    this.post({ kind: 'event', channel: 'splash:status', value: status })
  }

  setTitle(title: string) {
    this.post({ kind: 'title', title })
  }

  /** Shows a notification of the desktop. */
  notify(title: string, body: string, onClick?: () => void) {
    const id = ++this.lastNotification
    if (onClick) this.notifications.set(id, onClick)
    this.post({ kind: 'notify', id, title, body })
  }

  private startPage(id: string) {
    this.endPage()
    // No page is current during this call: the old one has ended and the new one isn't made yet.
    this.onPageStarted()
    this.page = new LoadedPage(id, (channel, payload) => {
      // A `send` kept from an earlier page does nothing, and its payload isn't packed.
      if (this.page?.id === id) this.post({ kind: 'event', channel, ...this.transfers.pack(payload) })
    })
  }

  private settle(page: EditorPage, id: number, work: () => Promise<unknown>) {
    // Work may outlast its page; the answer is then dropped.
    const answer = (message: HostMessage) => this.page === page && this.post(message)
    // Calling `work` inside the promise turns an error thrown at once into a failure message too.
    new Promise((resolve) => resolve(work())).then(
      (value) => answer({ kind: 'answer', id, ...this.transfers.pack(value) }),
      (error: unknown) => answer({ kind: 'failure', id, message: errorMessage(error) }),
    )
  }

  private async openFiles(input: number, paths: readonly string[]): Promise<boolean[]> {
    const found = await existingFiles(paths, { onSilent: (folder) => this.reportSilence(folder) })
    // `found` runs parallel to `paths`: for true, false, true the window gets the first and third
    // path, the page all three flags.
    const existing = paths.filter((_, index) => found[index])
    // Waited for, so that the input is filled before the page gets its answer.
    if (existing.length) await this.window?.fillFileInput(input, existing)
    return found
  }

  private reportSilence(folder: string) {
    if (this.silentFolders.has(folder)) return
    this.silentFolders.add(folder)
    this.onFolderSilent(folder)
  }

  private post(message: HostMessage) {
    this.window?.post(JSON.stringify(message))
  }
}

class LoadedPage implements EditorPage {
  private isGone = false
  private readonly callbacks = new Set<() => void>()

  readonly id: string
  readonly send: (channel: string, payload?: unknown) => void

  constructor(id: string, send: (channel: string, payload?: unknown) => void) {
    this.id = id
    this.send = send
  }

  whenGone(callback: () => void) {
    // Whoever registers too late is called at once instead of never.
    if (this.isGone) callback()
    else this.callbacks.add(callback)
  }

  end() {
    // Set before the callbacks run, so that one registered by a callback is called at once and
    // doesn't join the set being walked.
    this.isGone = true
    for (const callback of this.callbacks) callback()
    this.callbacks.clear()
  }
}
