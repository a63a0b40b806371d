import { EDITOR_WINDOW } from '../../../bridge/app-config.ts'
import type { DesktopWindow, WindowOptions, WindowState } from '../desktop-platform.ts'
import { isEditorUrl } from '../../web/editor-url.ts'
import type { HostMessage } from '../../page/bridge-messages.ts'
import { allowsDevTools } from '../../dev-tools.ts'
import type { BrowserProcess } from './browser-process.ts'
import type { ProtocolEvent } from './debugging-pipe.ts'
import { type DialogOwner, findWindowOf } from './dialog-programs.ts'
import { type ChooseFiles, createPickerAnswer } from './page-pickers.ts'
import { PageLoads } from './page-loads.ts'
import { passStrayPage } from './system-opener.ts'

interface RemoteValue {
  readonly result: { readonly value?: unknown; readonly objectId?: string }
}
interface WindowBounds {
  readonly windowState: WindowState
  readonly width: number
  readonly height: number
}
interface TargetInfo {
  readonly targetId: string
  readonly type: string
  readonly url: string
  readonly openerId?: string
}

/** What the editor's pages may use without a question; the browser refuses everything else. */
const permissions = [
  'localFonts',
  'clipboardReadWrite',
  'clipboardSanitizedWrite',
  'durableStorage',
  'notifications',
  'pointerLock',
]
/** Settles with the page's address after its first picture. */
const PAINTED =
  'new Promise((resolve) => requestAnimationFrame(() => requestAnimationFrame(() => resolve(location.href))))'
/** Time that the browser has to write its stored data before it's ended. */
const CLOSE_BUDGET_MS = 10_000

/** The application's one window, in a browser of its own. */
export class ChromiumWindow implements DesktopWindow {
  private sessionId = ''
  private targetId = ''
  private windowId = 0
  private zooming = Promise.resolve()
  /** The size from which the window was last enlarged. */
  private tooSmall = ''
  private desktopId: string | null = null
  private answerPicker: ((backendNodeId: unknown) => Promise<void>) | null = null
  private readonly closed = new AbortController()
  private readonly loads = new PageLoads(() => void this.send('Page.reload').catch(() => {}))

  private readonly browser: BrowserProcess
  private readonly options: WindowOptions

  constructor(browser: BrowserProcess, options: WindowOptions) {
    this.browser = browser
    this.options = options
  }

  /** Takes hold of the window that the browser opened at its start. */
  async attach(): Promise<void> {
    const { pipe } = this.browser
    const found = new Promise<string>((resolve) => {
      pipe.listen((event) => {
        const info = event.params['targetInfo'] as TargetInfo | undefined
        if (event.method === 'Target.targetCreated' && info) {
          if (info.type === 'page' && !this.targetId) resolve((this.targetId = info.targetId))
          else if (info.type === 'page' && info.targetId !== this.targetId) this.refuseWindow(info)
        } else this.handle(event)
      })
    })
    await pipe.send('Target.setDiscoverTargets', { discover: true })
    const targetId = await Promise.race([found, this.browser.exited])
    if (typeof targetId !== 'string') throw new Error('The browser ended before it opened a window.')
    await this.prepare(targetId)
    void this.browser.exited.then(() => {
      this.closed.abort()
      this.loads.end()
      this.options.listener.windowClosed()
    })
  }

  async load(address: string, patienceMs: number) {
    return this.loads.follow(this.send('Page.navigate', { url: address }), patienceMs)
  }

  post(text: string) {
    const expression = `globalThis.${this.options.receiver}?.(${JSON.stringify(text)})`
    this.send('Runtime.evaluate', { expression }).catch(() => {})
  }

  async fillFileInput(input: number, paths: readonly string[]) {
    const { result } = await this.evaluate(`${this.options.receiver}Files.inputs.get(${input})`)
    await this.send('DOM.setFileInputFiles', { files: paths, objectId: result.objectId })
    await this.release(result.objectId)
  }

  async pathsOfFiles(key: number) {
    const files = `${this.options.receiver}Files.unknown.get(${key})`
    const count = Number((await this.evaluate(`${files}?.length ?? 0`)).result.value)
    return Promise.all(
      Array.from({ length: count }, async (_, index) => {
        const { result } = await this.evaluate(`${files}[${index}]`)
        const info = await this.send<{ path?: string }>('DOM.getFileInfo', { objectId: result.objectId }).catch(
          () => null,
        )
        await this.release(result.objectId)
        return info?.path || null
      }),
    )
  }

  async getState() {
    return (await this.getBounds()).windowState
  }

  async keepSmallestSize() {
    const { windowState, width, height } = await this.getBounds()
    const bounds = { width: Math.max(width, EDITOR_WINDOW.minWidth), height: Math.max(height, EDITOR_WINDOW.minHeight) }
    if (windowState !== 'normal' || (bounds.width === width && bounds.height === height)) return
    // A desktop that insists on its size, as those do that tile their windows, has its way.
    if (this.tooSmall === `${width}×${height}`) return
    this.tooSmall = `${width}×${height}`
    await this.browser.pipe.send('Browser.setWindowBounds', { windowId: this.windowId, bounds })
  }

  async setState(windowState: WindowState) {
    const change = (state: WindowState) =>
      this.browser.pipe.send('Browser.setWindowBounds', { windowId: this.windowId, bounds: { windowState: state } })
    // The browser goes from one special state to another only by way of the normal one.
    if (windowState !== 'normal' && (await this.getState()) !== 'normal') await change('normal')
    await change(windowState)
  }

  async focus() {
    try {
      if ((await this.getState()) === 'minimized') await this.setState('normal')
    } catch {
      return false
    }
    await this.send('Page.bringToFront').catch(() => {})
    return true
  }

  /** One after the other, as each measures the page at its own size first. */
  setZoom(factor: number) {
    return (this.zooming = this.zooming.catch(() => {}).then(() => this.applyZoom(factor)))
  }

  private async applyZoom(factor: number) {
    await this.send('Emulation.clearDeviceMetricsOverride')
    if (factor === 1) return
    const { result } = await this.evaluate('[innerWidth, innerHeight, devicePixelRatio].join()')
    const [width = 0, height = 0, pixelRatio = 1] = String(result.value).split(',').map(Number)
    // The protocol has no zoom: a smaller page with finer pixels, enlarged to the window, is the same.
    await this.send('Emulation.setDeviceMetricsOverride', {
      width: Math.round(width / factor),
      height: Math.round(height / factor),
      deviceScaleFactor: pixelRatio * factor,
      scale: factor,
      mobile: false,
      dontSetVisibleSize: true,
    })
  }

  countAsUsed() {
    this.send('Runtime.evaluate', { expression: '0', userGesture: true }).catch(() => {})
  }

  async ping() {
    await this.evaluate('0').catch(() => {})
  }

  async interrupt() {
    await this.send('Runtime.terminateExecution').catch(() => {})
  }

  /** Left to the page: a browser that is told to ignore input also misses that its window has the focus again. */
  ignoreInput(isIgnored: boolean) {
    this.post(JSON.stringify({ kind: 'veil', isShown: isIgnored } satisfies HostMessage))
  }

  /** Its dialogs stay in front of it, and end with it. */
  async asDialogOwner(): Promise<DialogOwner> {
    this.desktopId ??= await findWindowOf(this.browser.process.pid)
    return { windowId: this.desktopId, signal: this.closed.signal }
  }

  /** From here on, the page's file inputs open the system's dialog instead of the browser's. */
  async answerPickers(choose: ChooseFiles) {
    this.answerPicker = createPickerAnswer((method, params) => this.send(method, params), choose)
    await this.send('Page.setInterceptFileChooserDialog', { enabled: true })
  }

  async close() {
    const timer = setTimeout(() => this.browser.process.kill('SIGKILL'), CLOSE_BUDGET_MS)
    // Closing the browser writes what the page has stored; it ends without asking the page again.
    await this.browser.pipe.send('Browser.close').catch(() => {})
    await this.browser.exited
    clearTimeout(timer)
  }

  private async getBounds(): Promise<WindowBounds> {
    const { pipe } = this.browser
    return (await pipe.send<{ bounds: WindowBounds }>('Browser.getWindowBounds', { windowId: this.windowId })).bounds
  }

  private async prepare(targetId: string) {
    const { pipe } = this.browser
    const { origin, pageScript, sendBinding } = this.options
    const attached = await pipe.send<{ sessionId: string }>('Target.attachToTarget', { targetId, flatten: true })
    this.sessionId = attached.sessionId
    // In one go: the protocol keeps their order, and the first page is already on its way.
    const [bounds] = await Promise.all([
      pipe.send<{ windowId: number }>('Browser.getWindowForTarget', { targetId }),
      this.send('Runtime.enable'),
      this.send('Runtime.addBinding', { name: sendBinding }),
      this.send('Page.enable'),
      this.send('Page.setLifecycleEventsEnabled', { enabled: true }),
      this.send('Page.addScriptToEvaluateOnNewDocument', { source: pageScript }),
      this.send('Emulation.setDefaultBackgroundColorOverride', { color: { r: 17, g: 17, b: 19, a: 1 } }),
      this.send('Fetch.enable', { patterns: [{ resourceType: 'Document' }] }),
      pipe.send('Browser.grantPermissions', { origin, permissions }),
    ])
    this.windowId = bounds.windowId
  }

  private handle({ method, params, sessionId }: ProtocolEvent) {
    const { listener } = this.options
    // The browser may outlive its last window.
    if (method === 'Target.targetDestroyed' && params['targetId'] === this.targetId) void this.close()
    else if (method === 'Target.targetCrashed' && params['targetId'] === this.targetId)
      listener.pageGone(String(params['status']), Number(params['errorCode']))
    if (sessionId !== this.sessionId) return
    this.loads.handle({ method, params })
    if (method === 'Runtime.bindingCalled') listener.messageReceived(String(params['payload']))
    else if (method === 'Fetch.requestPaused')
      this.judgeNavigation(params['requestId'], (params['request'] as { url: string }).url)
    else if (method === 'Page.fileChooserOpened') void this.answerPicker?.(params['backendNodeId'])
    else if (method === 'Page.loadEventFired') void this.tellLoaded().catch(() => {})
    else if (method === 'Page.javascriptDialogOpening' && params['type'] === 'beforeunload')
      void this.send('Page.handleJavaScriptDialog', { accept: listener.mayLeavePage() }).catch(() => {})
  }

  private async tellLoaded() {
    const { result } = await this.send<RemoteValue>('Runtime.evaluate', { expression: PAINTED, awaitPromise: true })
    const address = String(result.value)
    // Otherwise a mouse's back button would lead from the editor to the splash.
    await this.send('Page.resetNavigationHistory')
    if (address.startsWith(this.options.origin)) this.options.listener.pageLoaded(address)
    else this.options.listener.pageFailed(address)
  }

  private send<Result = Record<string, unknown>>(method: string, params: object = {}): Promise<Result> {
    return this.browser.pipe.send<Result>(method, params, this.sessionId)
  }

  private evaluate(expression: string): Promise<RemoteValue> {
    return this.send('Runtime.evaluate', { expression })
  }

  private release(objectId: string | undefined) {
    return this.send('Runtime.releaseObject', { objectId }).catch(() => {})
  }

  /** Whatever opens a further window or tab: the application has just one. */
  private refuseWindow({ targetId, url, openerId }: TargetInfo) {
    if (allowsDevTools() && url.startsWith('devtools:')) return
    if (!openerId && !isEditorUrl(url, this.options.origin)) passStrayPage(url, this.browser.process.spawnfile)
    this.browser.pipe.send('Target.closeTarget', { targetId }).catch(() => {})
  }

  /** Documents come from the editor's origin alone; a link that leads elsewhere leaves the page as it is. */
  private judgeNavigation(requestId: unknown, address: string) {
    const isOwn = isEditorUrl(address, this.options.origin)
    const verdict = isOwn ? 'Fetch.continueRequest' : 'Fetch.failRequest'
    this.send(verdict, { requestId, ...(!isOwn && { errorReason: 'Aborted' }) }).catch(() => {})
  }
}
