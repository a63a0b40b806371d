export type WindowState = 'normal' | 'minimized' | 'maximized' | 'fullscreen'

/** What a window tells the host. */
export interface WindowListener {
  /** Text that the page script sent. */
  messageReceived(text: string): void
  /** A document has loaded, with all that it names, and shows. */
  pageLoaded(address: string): void
  pageFailed(reason: string): void
  /** The page's process has ended; the window shows nothing until something is loaded. */
  pageGone(reason: string, exitCode: number): void
  /** The page objects to being closed or left. Answers whether it must go all the same. */
  mayLeavePage(): boolean
  windowClosed(): void
}

export interface WindowOptions {
  readonly address: string
  /** The only origin whose pages the window shows and whose pages get permissions. */
  readonly origin: string
  /** Runs in each document before its own scripts. */
  readonly pageScript: string
  /** Global functions by which page script and host reach each other. */
  readonly sendBinding: string
  readonly receiver: string
  readonly softwareRendering: boolean
  /** The port on this machine where the origin is served. */
  readonly port: number
  readonly listener: WindowListener
}

export interface DesktopWindow {
  /**
   * True once the page has loaded. False when it won't: somebody has stopped it, another took its place, the window has
   * closed, or the browser didn't set out within the patience.
   */
  load(address: string, patienceMs: number): Promise<boolean>
  /** Hands text to the page script's receiver. Lost when no page listens. */
  post(text: string): void
  /** Puts `File` objects of these paths into the page's file input of that number. */
  fillFileInput(input: number, paths: readonly string[]): Promise<void>
  /** Paths of the files that wait in the page under that number; null for those made in memory. */
  pathsOfFiles(key: number): Promise<(string | null)[]>
  getState(): Promise<WindowState>
  setState(state: WindowState): Promise<void>
  /** False when the window is closing. */
  focus(): Promise<boolean>
  /** Enlarges the whole page, as a browser's zoom does. To be called again when the window changes its size. */
  setZoom(factor: number): Promise<void>
  /** Browsers ask a page before closing it only once someone has used it; from here on this one counts as used. */
  countAsUsed(): void
  /** Settles when the page has a moment for it: never while it hangs. */
  ping(): Promise<void>
  /** Breaks off the script that the page is running. */
  interrupt(): Promise<void>
  /** Enlarges the window where it was made smaller than the editor needs. */
  keepSmallestSize(): Promise<void>
  /** Ends window and browser, whatever the page says. */
  close(): Promise<void>
}

export interface FileDialog {
  readonly title: string
  /** Folder to start in, or for saving a proposed name or path. */
  readonly start?: string | null
  readonly filter?: { readonly name: string; readonly extension: string }
}

export interface Question {
  readonly title: string
  readonly message: string
  /** Labels of the two answers. */
  readonly yes: string
  readonly no: string
}

/**
 * The desktop as the host sees it. File dialogs answer null when they are cancelled, and when another is open; the editor
 * takes no input meanwhile.
 */
export interface DesktopPlatform {
  openWindow(options: WindowOptions): Promise<DesktopWindow>
  chooseFile(dialog: FileDialog): Promise<string | null>
  chooseSavePath(dialog: FileDialog): Promise<string | null>
  chooseFolder(dialog: FileDialog): Promise<string | null>
  /** Brings the open file dialog back, where it can get behind the window. */
  raiseDialog(): void
  showError(title: string, message: string): Promise<void>
  /** True when the user agrees. The signal takes the question back. */
  ask(question: Question, signal: AbortSignal): Promise<boolean>
  /** Opens a file with its application. False when the system has none for it. */
  openPath(filePath: string): Promise<boolean>
  showInFolder(filePath: string): Promise<void>
  openInBrowser(address: string): Promise<void>
  /** All that the system tells about its graphics processors. */
  gpuReport(): Promise<unknown>
}
