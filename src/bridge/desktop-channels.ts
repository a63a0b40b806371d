import type {
  DesktopBridge,
  DiagnosticReportResult,
  FontFileEntry,
  McpPageReply,
  McpPageRequest,
  McpStatus,
  MenuCommand,
  OpenedProjectFile,
  OpenPathResult,
  OpticalFlowFrame,
  OpticalFlowMissingPair,
  OpticalFlowRequest,
  OpticalFlowStatus,
  PresetFileEntry,
  RecentProject,
  RenderOutputResult,
  SaveDialog,
  SplashStatus,
  WindowControlAction,
} from './desktop-bridge.ts'

/** Requests of the page: payload and answer of each channel. */
export interface RequestChannels {
  'optical-flow:status'(): OpticalFlowStatus
  'optical-flow:infer'(request: OpticalFlowRequest): OpticalFlowFrame | OpticalFlowMissingPair
  'optical-flow:release'(prefix: string): void
  'system:gpu-memory-gb'(): number | null
  'system:restart-in-software'(): boolean
  'system:claim-gpu-recovery'(): boolean
  'file:open'(): OpenedProjectFile | null
  'project:recents-list'(): RecentProject[]
  'project:recents-open'(filePath: string): boolean
  'project:recents-clear'(): void
  'project:loaded'(filePath: string): void
  'project:open-in-new-instance'(): boolean
  'file:save'(file: { defaultName: string; contents: Uint8Array; existingPath: string | null }): string | null
  'file:is-overtaken'(filePath: string): boolean
  'file:hash'(paths: readonly string[]): string
  'file:save-binary'(file: { dirPath: string; fileName: string; data: Uint8Array }): RenderOutputResult
  'file:discard'(files: { dirPath: string; fileNames: readonly string[] }): number
  'file:stream-open'(file: { dirPath: string; fileName: string }): RenderOutputResult
  'file:stream-write'(part: { id: number; position: number; data: Uint8Array }): RenderOutputResult
  'file:stream-close'(stream: { id: number }): RenderOutputResult
  'file:stream-abort'(stream: { id: number }): RenderOutputResult
  'dialog:choose-save-path'(dialog: SaveDialog): string | null
  'dialog:choose-directory'(start: { defaultPath: string | null }): string | null
  'shell:open-path'(filePath: string): OpenPathResult
  'shell:open-external'(url: string): boolean
  'file:exists'(file: { dirPath: string; fileName: string }): boolean
  'dir:valid'(dirPath: string): boolean
  'fonts:list-files'(): FontFileEntry[]
  'fonts:read-file'(filePath: string): Uint8Array | null
  'presets:list'(dirPath: string): PresetFileEntry[]
  'presets:save'(preset: { dirPath: string; relPath: string; contents: string }): string | null
  'presets:watch'(dirPath: string): boolean
  'window:is-maximized'(): boolean
  'mcp:status'(): McpStatus
  'mcp:set-enabled'(enabled: boolean): McpStatus
  'mcp:set-port'(port: number): McpStatus
  'mcp:set-read-only'(readOnly: boolean): McpStatus
  'mcp:regenerate-token'(): McpStatus
  'diag:save-report'(report: string): DiagnosticReportResult
  'diag:log-path'(): string
}

/** One-way messages of the page, which the host never answers. */
export interface MessageChannels {
  'renderer:ready': undefined
  'boot:done': undefined
  'splash:show': undefined
  'splash:status': SplashStatus
  'document:dirty': boolean
  'document:rendering': boolean
  'document:can-save-increment': boolean
  'document:title': { fileName: string | null; filePath: string | null }
  'window:confirm-close': undefined
  'window:cancel-close': undefined
  'window:control': WindowControlAction
  'render:complete': { fileName: string; filePath: string | null }
  'mcp:response': McpPageReply
  'mcp:attach': undefined
  'mcp:detach': undefined
}

/** Events the host sends to the editor page. */
export interface EventChannels {
  'optical-flow:changed': OpticalFlowStatus
  'project:recents-changed': RecentProject[]
  'presets:changed': undefined
  'project:open': OpenedProjectFile
  'menu:command': MenuCommand
  'window:maximized': boolean
  'mcp:status-changed': McpStatus
  'mcp:request': McpPageRequest
}

export type RequestChannel = keyof RequestChannels
export type MessageChannel = keyof MessageChannels
export type EventChannel = keyof EventChannels

type BridgeChannel =
  | { readonly request: RequestChannel }
  | { readonly message: MessageChannel }
  | { readonly event: EventChannel }

/** Members that hold a value or are answered without a channel of their own. */
type LocalMember =
  | 'platform'
  | 'systemRamGb'
  | 'homeFolder'
  | 'softwareRendering'
  | 'getPathForFile'
  | 'readMediaFile'
  | 'openMediaFile'
  | 'findPathForFile'

/** The channel behind each member of the bridge: the page's object and the host's dispatch are both made from it. */
export const BRIDGE_CHANNELS = {
  opticalFlowStatus: { request: 'optical-flow:status' },
  onOpticalFlowChanged: { event: 'optical-flow:changed' },
  opticalFlowInfer: { request: 'optical-flow:infer' },
  opticalFlowRelease: { request: 'optical-flow:release' },
  getGpuVramGb: { request: 'system:gpu-memory-gb' },
  restartInSoftware: { request: 'system:restart-in-software' },
  claimGpuRecovery: { request: 'system:claim-gpu-recovery' },
  openFile: { request: 'file:open' },
  listRecentProjects: { request: 'project:recents-list' },
  openRecentProject: { request: 'project:recents-open' },
  clearRecentProjects: { request: 'project:recents-clear' },
  onRecentProjectsChanged: { event: 'project:recents-changed' },
  projectLoaded: { request: 'project:loaded' },
  saveFile: { request: 'file:save' },
  isFileOvertaken: { request: 'file:is-overtaken' },
  hashFiles: { request: 'file:hash' },
  saveBinaryFile: { request: 'file:save-binary' },
  discardFiles: { request: 'file:discard' },
  openFileStream: { request: 'file:stream-open' },
  writeFileStream: { request: 'file:stream-write' },
  closeFileStream: { request: 'file:stream-close' },
  abortFileStream: { request: 'file:stream-abort' },
  chooseSavePath: { request: 'dialog:choose-save-path' },
  chooseDirectory: { request: 'dialog:choose-directory' },
  openPath: { request: 'shell:open-path' },
  listFontFiles: { request: 'fonts:list-files' },
  readFontFile: { request: 'fonts:read-file' },
  listPresets: { request: 'presets:list' },
  savePreset: { request: 'presets:save' },
  watchPresets: { request: 'presets:watch' },
  onPresetsChanged: { event: 'presets:changed' },
  onOpenProject: { event: 'project:open' },
  onMenuCommand: { event: 'menu:command' },
  rendererReady: { message: 'renderer:ready' },
  bootDone: { message: 'boot:done' },
  splashShow: { message: 'splash:show' },
  splashStatus: { message: 'splash:status' },
  setDirty: { message: 'document:dirty' },
  setRendering: { message: 'document:rendering' },
  setCanSaveIncrement: { message: 'document:can-save-increment' },
  setTitle: { message: 'document:title' },
  confirmClose: { message: 'window:confirm-close' },
  openProjectInNewInstance: { request: 'project:open-in-new-instance' },
  cancelClose: { message: 'window:cancel-close' },
  windowControl: { message: 'window:control' },
  isWindowMaximized: { request: 'window:is-maximized' },
  onWindowMaximizedChange: { event: 'window:maximized' },
  notifyRenderComplete: { message: 'render:complete' },
  fileExists: { request: 'file:exists' },
  dirValid: { request: 'dir:valid' },
  openExternal: { request: 'shell:open-external' },
  mcpStatus: { request: 'mcp:status' },
  mcpSetEnabled: { request: 'mcp:set-enabled' },
  mcpSetPort: { request: 'mcp:set-port' },
  mcpSetReadOnly: { request: 'mcp:set-read-only' },
  mcpRegenerateToken: { request: 'mcp:regenerate-token' },
  onMcpStatusChanged: { event: 'mcp:status-changed' },
  onMcpRequest: { event: 'mcp:request' },
  mcpRespond: { message: 'mcp:response' },
  mcpAttach: { message: 'mcp:attach' },
  mcpDetach: { message: 'mcp:detach' },
  saveDiagnosticReport: { request: 'diag:save-report' },
  diagnosticLogPath: { request: 'diag:log-path' },
} as const satisfies Record<Exclude<keyof DesktopBridge, LocalMember>, BridgeChannel>

export type ChannelMember = keyof typeof BRIDGE_CHANNELS
