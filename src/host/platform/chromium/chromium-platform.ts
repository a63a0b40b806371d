/*
 * Opens the editor's window in a separate browser process and shows the system's dialogs on its
 * behalf. A start frees the profile, launches the process and attaches a window to its debugging
 * pipe. The window is kept only once all of that has worked; until then dialogs are shown without
 * an owner. File dialogs, whether the host or the page asks for them, share one loop that admits a
 * single dialog at a time and can show it anew.
 */
import { setTimeout as wait } from 'node:timers/promises'
import type { DesktopPlatform, FileDialog, Question, WindowOptions } from '../desktop-platform.ts'
import { type BrowserProcess, launchBrowser } from './browser-process.ts'
import { ChromiumWindow } from './chromium-window.ts'
import { canFallBehind, replacesPickers } from './dialog-programs.ts'
import { type DialogKind, showFileDialog } from './file-dialogs.ts'
import { showErrorBox, showQuestion } from './message-boxes.ts'
import { freeProfile } from './profile-lock.ts'
import { openInBrowser, openPath, showInFolder } from './system-opener.ts'

/** Between the last word of a browser and its exit. */
const EXIT_BUDGET_MS = 1000

interface ChromiumOptions {
  readonly executable: string
  /** Folder in which the browser keeps what the pages store. */
  readonly profile: string
  readonly extraSwitches: readonly string[]
}

interface StartedBrowser {
  readonly browser: BrowserProcess
  readonly window: ChromiumWindow
}

/** Windows are those of an installed Chromium, Chrome or Edge; dialogs and the rest are the system's own. */
export class ChromiumPlatform implements DesktopPlatform {
  private gpuInfo: Promise<unknown> = Promise.resolve(null)
  private window: ChromiumWindow | null = null
  /** Takes the open file dialog away, to be shown anew. */
  private shownDialog: AbortController | null = null

  private readonly options: ChromiumOptions

  constructor(options: ChromiumOptions) {
    this.options = options
  }

  async openWindow(options: WindowOptions) {
    const { browser, window } = await this.startBrowser(options)
    // Kept as a promise, so that opening the window doesn't wait for it; a failure turns into
    // null.
    this.gpuInfo = browser.pipe.send('SystemInfo.getInfo').catch(() => null)
    if (replacesPickers()) {
      // The page gets null for a failure, as for a cancelled dialog, without waiting for the error
      // box to be closed.
      await window.answerPickers((kind, dialog) =>
        this.choose(kind, dialog).catch((error: Error) => {
          void this.showError('Could not choose files', error.message)
          return null
        }),
      )
    }
    return (this.window = window)
  }

  readonly chooseFile = (dialog: FileDialog) => this.choose('open', dialog)
  readonly chooseSavePath = (dialog: FileDialog) => this.choose('save', dialog)
  readonly chooseFolder = (dialog: FileDialog) => this.choose('folder', dialog)
  readonly showError = async (title: string, message: string) =>
    showErrorBox(title, message, await this.window?.asDialogOwner())
  readonly ask = async (question: Question, signal: AbortSignal) =>
    showQuestion(question, { ...(await this.window?.asDialogOwner()), signal })
  readonly openPath = openPath
  readonly showInFolder = showInFolder
  readonly openInBrowser = openInBrowser
  readonly gpuReport = () => this.gpuInfo

  private async startBrowser(options: WindowOptions, isLastTry = false): Promise<StartedBrowser> {
    const { executable, profile } = this.options
    await freeProfile(profile)
    const browser = launchBrowser({ ...this.options, ...options })
    const window = new ChromiumWindow(browser, options)
    try {
      await window.attach()
      return { browser, window }
    } catch {
      // Gives the exit code, null for a browser that was killed or never started, or undefined
      // when the time runs out. Only a plain 0 from a browser that never spoke leads to the second
      // and last try.
      const code = await Promise.race([browser.exited, wait(EXIT_BUDGET_MS)])
      // An update that was waiting has been put into place.
      if (code === 0 && !browser.pipe.hasAnswered && !isLastTry) return this.startBrowser(options, true)
      browser.process.kill()
      const advice = 'Start Quorvel from another terminal, or name another browser in CHROMIUM.'
      throw new Error(`No window could be opened with the browser ${executable}. ${advice}`)
    }
  }

  /** No other program's window can be raised from here, but a new one opens in front. */
  raiseDialog() {
    if (canFallBehind()) this.shownDialog?.abort()
  }

  private async choose(kind: DialogKind, dialog: FileDialog): Promise<string | null> {
    if (this.shownDialog) return null
    const { window } = this
    window?.ignoreInput(true)
    try {
      for (;;) {
        // A new controller for each round, as one that was aborted stays so and would end the next
        // dialog at once.
        const { signal: raised } = (this.shownDialog = new AbortController())
        const owner = await window?.asDialogOwner()
        const signal = AbortSignal.any(owner?.signal ? [raised, owner.signal] : [raised])
        const chosen = await showFileDialog(kind, dialog, { ...owner, signal })
        // Null has three causes: the user cancelled, the window closed, or the dialog was raised.
        // Only the last has aborted `raised` and goes round again; a path chosen just before the
        // abort is still returned.
        if (chosen !== null || !raised.aborted) return chosen
      }
    } finally {
      // Also needed after an error: a controller left here would make each later call return null
      // at once.
      this.shownDialog = null
      window?.ignoreInput(false)
    }
  }
}
