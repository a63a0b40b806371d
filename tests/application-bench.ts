import { spawn } from 'node:child_process'
import { existsSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { type Browser, chromium, type Page } from 'playwright'
import { PATIENCE_MS } from '../tools/patience.ts'

/** The first start of a test run builds the application. */
const START_BUDGET_MS = 240_000

/**
 * Starts the real application (host, browser and editor) with a user folder of its own, and stands beside it as the
 * person who uses it. Close it after the test.
 */
export class ApplicationBench {
  /** For the files of the test; the user folder lies in it too. */
  readonly folder = mkdtempSync(path.join(os.tmpdir(), 'quorvel-'))
  private browser: Browser | null = null
  private window: Page | null = null
  private running: Promise<number | null> | null = null
  private hostProcess: number | undefined
  private lastPort = ''

  /** Added to the application's environment. */
  readonly environment: NodeJS.ProcessEnv = {}

  get userData() {
    return path.join(this.folder, 'config/Quorvel')
  }

  get page(): Page {
    if (!this.window) throw new Error('The application does not run.')
    return this.window
  }

  start(...args: string[]): Promise<Page> {
    this.lastPort = ''
    rmSync(this.portFile, { force: true })
    this.running = this.launch(args).finally(() => (this.hostProcess = undefined))
    return this.nextWindow()
  }

  /** The editor's page in a browser that the application has just opened, once it can be used. */
  async nextWindow(): Promise<Page> {
    const port = await this.nextPort()
    this.browser = await chromium.connectOverCDP(`http://127.0.0.1:${port}`)
    const [context] = this.browser.contexts()
    // On a busy machine the browser answers before it has a page.
    const page = context!.pages()[0] ?? (await context!.waitForEvent('page', { timeout: START_BUDGET_MS }))
    this.window = page
    page.setDefaultTimeout(PATIENCE_MS)
    // The application answers the browser's questions itself.
    page.on('dialog', () => {})
    await page.waitForURL('http://quorvel.localhost/', { timeout: START_BUDGET_MS })
    await page.locator('header').waitFor({ timeout: START_BUDGET_MS })
    // Until then a covered editor takes no keys.
    const hasStarted = () => performance.getEntriesByName('quorvel:startup').length > 0
    await page.waitForFunction(hasStarted, undefined, { timeout: START_BUDGET_MS })
    return page
  }

  /** Starts the application once more beside the running one, and answers its exit code. */
  startAgain(...args: string[]): Promise<number | null> {
    return this.launch(args)
  }

  /** The next file dialog ends with these paths; without an answer it's cancelled. */
  answerDialog(...paths: string[]) {
    writeFileSync(path.join(this.folder, 'answer--file-selection'), paths.map((file) => `${file}\n`).join(''))
  }

  /** The system's next question is answered with yes; otherwise with no. */
  agreeToQuestion() {
    writeFileSync(path.join(this.folder, 'answer--question'), '')
  }

  /** Dialogs stay open until the answered function is called. */
  holdDialogs(): () => void {
    writeFileSync(path.join(this.folder, 'dialog-hold'), '')
    return () => rmSync(path.join(this.folder, 'dialog-hold'))
  }

  /** The arguments of each dialog that the system was asked for. */
  get dialogs(): string[] {
    const notes = path.join(this.folder, 'dialogs')
    return existsSync(notes) ? readFileSync(notes, 'utf8').split('\n').slice(0, -1) : []
  }

  get log(): string {
    return readFileSync(path.join(this.userData, 'logs/diagnostics.txt'), 'utf8')
  }

  /** Waits until the application has ended by itself, and answers its exit code. */
  async ended(): Promise<number | null> {
    const code = await this.running
    await this.browser?.close().catch(() => {})
    this.browser = this.window = this.running = null
    return code
  }

  /** Ends the application as the system does at log-out. */
  async stop() {
    if (!this.running) return
    this.signal('SIGTERM')
    await this.ended()
  }

  signal(name: NodeJS.Signals) {
    if (this.hostProcess) process.kill(this.hostProcess, name)
  }

  async close() {
    await this.stop()
    rmSync(this.folder, { recursive: true, force: true, maxRetries: 10, retryDelay: 100 })
  }

  private get portFile() {
    return path.join(this.userData, 'browser/DevToolsActivePort')
  }

  private async nextPort(): Promise<string> {
    const limit = Date.now() + START_BUDGET_MS
    for (;;) {
      const [port = '', rest] = existsSync(this.portFile) ? readFileSync(this.portFile, 'utf8').split('\n') : []
      if (rest !== undefined && port !== this.lastPort) return (this.lastPort = port)
      if (!this.hostProcess || Date.now() > limit) throw new Error('The application did not open its browser.')
      await wait(20)
    }
  }

  private launch(args: readonly string[]): Promise<number | null> {
    const display = this.environment['DISPLAY'] ?? process.env['DISPLAY']
    const switches = ['--remote-debugging-port=0', ...(display ? [] : ['--headless=new'])]
    const child = spawn(process.execPath, ['scripts/start.cjs', ...args], {
      stdio: ['ignore', 'ignore', 'inherit'],
      env: {
        ...process.env,
        INIT_CWD: this.folder,
        BENCH_FOLDER: this.folder,
        QUORVEL_USER_FOLDER: this.userData,
        // For what the browser keeps beside its profile.
        XDG_CONFIG_HOME: path.join(this.folder, 'config'),
        QUORVEL_DIALOG_SCRIPT: path.resolve('tests/dialog-script.mjs'),
        QUORVEL_BROWSER_SWITCHES: switches.join(' '),
        ...this.environment,
      },
    })
    this.hostProcess ??= child.pid
    return new Promise((resolve, reject) => {
      child.once('error', reject)
      child.once('exit', resolve)
    })
  }
}
