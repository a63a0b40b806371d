import type { DesktopPlatform, FileDialog, WindowOptions } from '../desktop-platform.ts'
import { launchBrowser } from './browser-process.ts'
import { ChromiumWindow } from './chromium-window.ts'
import { showErrorBox, showFileDialog } from './file-dialogs.ts'
import { freeProfile } from './profile-lock.ts'
import { openInBrowser, openPath, showInFolder } from './system-opener.ts'

export interface ChromiumOptions {
  readonly executable: string
  /** Folder in which the browser keeps what the pages store. */
  readonly profile: string
  readonly extraSwitches: readonly string[]
}

/** Windows are those of an installed Chromium, Chrome or Edge; dialogs and the rest are the system's own. */
export class ChromiumPlatform implements DesktopPlatform {
  private gpuInfo: Promise<unknown> = Promise.resolve(null)

  private readonly options: ChromiumOptions

  constructor(options: ChromiumOptions) {
    this.options = options
  }

  async openWindow(options: WindowOptions) {
    await freeProfile(this.options.profile)
    const browser = launchBrowser({ ...this.options, ...options })
    const window = new ChromiumWindow(browser, options)
    try {
      await window.attach()
    } catch {
      browser.process.kill()
      throw new Error(`No window could be opened with the browser ${this.options.executable}.`)
    }
    this.gpuInfo = browser.pipe.send('SystemInfo.getInfo').catch(() => null)
    return window
  }

  readonly chooseFile = (dialog: FileDialog) => showFileDialog('open', dialog)
  readonly chooseSavePath = (dialog: FileDialog) => showFileDialog('save', dialog)
  readonly chooseFolder = (dialog: FileDialog) => showFileDialog('folder', dialog)
  readonly showError = showErrorBox
  readonly openPath = openPath
  readonly showInFolder = showInFolder
  readonly openInBrowser = openInBrowser
  readonly gpuReport = () => this.gpuInfo
}
