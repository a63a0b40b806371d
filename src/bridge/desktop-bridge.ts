/** A project file read by the host. */
export interface OpenedProjectFile {
  path: string
  /** Base name of the path. */
  name: string
  contents: Uint8Array<ArrayBuffer>
}

export interface RecentProject {
  path: string
  name: string
}

/** What the splash shows. */
export interface SplashStatus {
  label: string
  /** From 0 to 1, or null while the total is unknown. */
  progress: number | null
}

/** The menus are the page's own: only the window sends commands. */
export type MenuCommand =
  /** The window was asked to close and the user's answer is needed. */
  | 'close-request'
  /** The application ends in a moment, unasked. The page stores its session, then confirms the close. */
  | 'end-request'

export type WindowControlAction = 'minimize' | 'maximize' | 'close'

/** Answer of the channels that write render output; they never reject. */
export interface RenderOutputResult {
  ok: boolean
  path?: string
  /** Names an open stream. */
  id?: number
  /** A system error code such as "EBUSY", or "ENOSTREAM", "EINVAL", "UNKNOWN". */
  code?: string
  error?: string
}

export interface OpenPathResult {
  ok: boolean
  /** True when the file could not be opened and was shown in its folder instead. */
  revealed?: boolean
}

export interface SaveDialog {
  title: string
  defaultName: string
  /** The kind of file, and what its names end with, without the dot. */
  filter: { name: string; extension: string }
}

export interface DiagnosticReportResult {
  ok: boolean
  path: string
  error?: string
}

export interface FontFileEntry {
  path: string
  /** In bytes. */
  size: number
}

export interface PresetFileEntry {
  /** Path below the presets folder, with "/" on every platform. */
  relPath: string
  /** The file's text, not parsed. */
  contents: string
}

export type OpticalFlowBackend = 'gpu' | 'cpu' | 'unavailable'

export interface OpticalFlowStatus {
  available: boolean
  backend: OpticalFlowBackend
  /** Grows whenever the helper's memory of earlier frame pairs is gone. */
  generation: number
  error?: string
}

export interface OpticalFlowRequest {
  /** Names one pair of neighbouring frames. */
  key: string
  width: number
  height: number
  /** Position between the left frame (0) and the right one (1), both excluded. */
  time: number
  /** Packed RGB, width × height × 3 bytes; both or neither. */
  left?: Uint8Array
  right?: Uint8Array
}

export interface OpticalFlowFrame {
  /** Packed RGB, width × height × 3 bytes. */
  pixels: Uint8Array<ArrayBuffer>
  width: number
  height: number
  backend: OpticalFlowBackend
  generation: number
  restarted: boolean
}

/** The helper doesn't know the pair: repeat the request with both frames. */
export interface OpticalFlowMissingPair {
  missingPair: true
  generation: number
  backend: OpticalFlowBackend
}

export interface McpStatus {
  enabled: boolean
  readOnly: boolean
  /** The endpoint is listening. */
  running: boolean
  port: number
  url: string
  token: string
  error: string | null
}

export interface McpPageRequest {
  id: string
  method: string
  params: Record<string, unknown>
}

type McpPageAnswer = { result: unknown } | { error: string }
export type McpPageReply = { id: string } & McpPageAnswer

/** Removes exactly the listener it was returned for; calling it again does nothing. */
export type RemoveListener = () => void

/**
 * Everything the editor page can ask of the host, as the global `quorvel` of the editor window. The object does not
 * exist when the page runs in an ordinary browser. Members that return a promise reject when the host's handler fails.
 */
export interface DesktopBridge {
  /** "win32", "darwin", "linux" or the system's own name. */
  readonly platform: string

  opticalFlowStatus(): Promise<OpticalFlowStatus>
  onOpticalFlowChanged(callback: (status: OpticalFlowStatus) => void): RemoveListener
  opticalFlowInfer(request: OpticalFlowRequest): Promise<OpticalFlowFrame | OpticalFlowMissingPair>
  opticalFlowRelease(prefix: string): Promise<void>

  /** GiB, unrounded; NaN when unknown. */
  readonly systemRamGb: number
  getGpuVramGb(): Promise<number | null>
  readonly softwareRendering: boolean
  restartInSoftware(): Promise<boolean>
  claimGpuRecovery(): Promise<boolean>

  openFile(): Promise<OpenedProjectFile | null>
  listRecentProjects(): Promise<RecentProject[]>
  openRecentProject(filePath: string): Promise<boolean>
  clearRecentProjects(): Promise<void>
  onRecentProjectsChanged(callback: (projects: RecentProject[]) => void): RemoveListener
  projectLoaded(filePath: string): Promise<void>
  /** Answers the path written, or null when the save dialog was cancelled. */
  saveFile(defaultName: string, contents: Uint8Array, existingPath: string | null): Promise<string | null>
  /** Whether somebody else has written a project since it was opened or saved here. */
  isFileOvertaken(filePath: string): Promise<boolean>
  /** The size and a hash of files, taken as one. Fails when one of them can't be read. */
  hashFiles(paths: readonly string[]): Promise<string>

  saveBinaryFile(dirPath: string, fileName: string, data: Uint8Array): Promise<RenderOutputResult>
  openFileStream(dirPath: string, fileName: string): Promise<RenderOutputResult>
  writeFileStream(id: number, position: number, data: Uint8Array): Promise<RenderOutputResult>
  closeFileStream(id: number): Promise<RenderOutputResult>
  abortFileStream(id: number): Promise<RenderOutputResult>

  chooseDirectory(defaultPath?: string | null): Promise<string | null>
  openPath(filePath: string): Promise<OpenPathResult>
  /**
   * The disk path of a file that came from a picker or a drop, once the host has found it; null before that and for
   * files made in memory. `findPathForFile` waits for the answer.
   */
  getPathForFile(file: File): string | null
  /** The whole file as bytes. Use `openMediaFile` for anything that may be large. */
  readMediaFile(filePath: string): Promise<Uint8Array<ArrayBuffer> | null>

  listFontFiles(): Promise<FontFileEntry[]>
  readFontFile(filePath: string): Promise<Uint8Array<ArrayBuffer> | null>
  listPresets(dirPath: string): Promise<PresetFileEntry[]>
  savePreset(dirPath: string, relPath: string, contents: string): Promise<string | null>
  watchPresets(dirPath: string): Promise<boolean>
  onPresetsChanged(callback: () => void): RemoveListener

  onOpenProject(callback: (file: OpenedProjectFile) => void): RemoveListener
  onMenuCommand(callback: (command: MenuCommand) => void): RemoveListener
  rendererReady(): void
  bootDone(): void
  splashShow(): void
  splashStatus(label?: string, progress?: number | null): void

  setDirty(dirty: boolean): void
  setRendering(rendering: boolean): void
  setCanSaveIncrement(enabled: boolean): void
  setTitle(fileName: string | null, filePath: string | null): void
  confirmClose(): void
  openProjectInNewInstance(): Promise<boolean>
  cancelClose(): void
  windowControl(action: WindowControlAction): void
  isWindowMaximized(): Promise<boolean>
  onWindowMaximizedChange(callback: (maximized: boolean) => void): RemoveListener

  notifyRenderComplete(fileName: string, filePath?: string | null): void
  fileExists(dirPath: string, fileName: string): Promise<boolean>
  dirValid(dirPath: string): Promise<boolean>
  openExternal(url: string): Promise<boolean>

  mcpStatus(): Promise<McpStatus>
  mcpSetEnabled(enabled: boolean): Promise<McpStatus>
  mcpSetPort(port: number): Promise<McpStatus>
  mcpSetReadOnly(readOnly: boolean): Promise<McpStatus>
  mcpRegenerateToken(): Promise<McpStatus>
  onMcpStatusChanged(callback: (status: McpStatus) => void): RemoveListener
  onMcpRequest(callback: (request: McpPageRequest) => void): RemoveListener
  mcpRespond(id: string | number, reply: McpPageAnswer): void
  mcpAttach(): void
  mcpDetach(): void

  saveDiagnosticReport(report: string): Promise<DiagnosticReportResult>
  diagnosticLogPath(): Promise<string>

  // Beyond the members that every host offers:

  /** The user's own folder, for which "~" stands. */
  readonly homeFolder: string
  /** A `File` backed by the disk, of any size and at once: bytes are read when they are asked for. Null when missing. */
  openMediaFile(filePath: string): Promise<File | null>
  /** Like `getPathForFile`, but asks the host when the path isn't known yet. */
  findPathForFile(file: File): Promise<string | null>
  /** Asks where a file is to be saved. Null when the dialog was cancelled. */
  chooseSavePath(dialog: SaveDialog): Promise<string | null>
  /**
   * Takes back what `saveBinaryFile` has just written into a folder. Files that were there before stay as they are now;
   * answers how many these are.
   */
  discardFiles(dirPath: string, fileNames: readonly string[]): Promise<number>
}

/** The global `zoomBridge` of the editor window. */
export interface ZoomBridge {
  /** 1 is 100 %; neither clamped nor stepped. */
  setZoomFactor(factor: number): void
}

/** The global `quorvelSplash` of the splash page. */
interface SplashBridge {
  onStatus(callback: (status: SplashStatus) => void): void
}

declare global {
  var quorvel: DesktopBridge | undefined
  var zoomBridge: ZoomBridge | undefined
  var quorvelSplash: SplashBridge | undefined
}
