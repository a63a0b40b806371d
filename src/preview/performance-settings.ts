import { readJsonSetting, settingsStorage } from '../base/settings-storage.ts'

// What the user set for the preview's speed. Every value is read afresh, with its default and its limits.

export const ADAPTIVE_PREVIEW_CHANGED_EVENT = 'quorvel:adaptive-preview-changed'
export const PRESETS_DIR_CHANGED_EVENT = 'quorvel:presets-dir-changed'
export const GPU_MEMORY_DETECTED_EVENT = 'quorvel:gpu-memory-detected'

/** The scales that the preview may fall to while the user works. */
export const PREVIEW_FLOOR_SCALES = [
  { name: 'Half', scale: 0.5 },
  { name: 'Third', scale: 1 / 3 },
  { name: 'Quarter', scale: 0.25 },
  { name: 'Eighth', scale: 0.125 },
] as const

export const GPU_CACHE_PERCENT = { min: 10, max: 50, default: 25 } as const
export const MANUAL_VRAM_GB = { min: 1, max: 128 } as const
/** Milliseconds a frame. */
export const PREVIEW_SENSITIVITY = { min: 25, max: 400, default: 70 } as const
export const DISK_CACHE_GB = { min: 1, max: 500, default: 20 } as const
/** What is offered when the GPU's memory is set by hand and none was detected. */
export const DEFAULT_MANUAL_VRAM_GB = 4

const KEYS = {
  cachePercent: 'quorvel-gpu-cache-percent',
  manualVram: 'quorvel-gpu-vram-manual-gb',
  adaptive: 'quorvel-adaptive-preview',
  floor: 'quorvel-adaptive-preview-floor',
  sensitivity: 'quorvel-adaptive-preview-sensitivity',
  pacing: 'quorvel-edit-frame-pacing',
  diskEnabled: 'quorvel-disk-cache-enabled',
  diskGb: 'quorvel-disk-cache-gb',
  renderDir: 'quorvel-render-dir',
  presetsDir: 'quorvel-presets-dir',
  snapshotDir: 'quorvel-snapshot-dir',
} as const

interface Limits {
  min: number
  max: number
  default?: number
}

/** Rounded and within the limits. What is no number becomes the default, or the least. */
function clampTo({ min, max, default: fallback = min }: Limits, value: number): number {
  return Number.isFinite(value) ? Math.min(max, Math.max(min, Math.round(value))) : fallback
}

const clampGpuCachePercent = (percent: number): number => clampTo(GPU_CACHE_PERCENT, percent)
const clampManualVramGb = (gb: number): number => clampTo(MANUAL_VRAM_GB, gb)
const clampPreviewSensitivity = (ms: number): number => clampTo(PREVIEW_SENSITIVITY, ms)
const clampDiskCacheGb = (gb: number): number => clampTo(DISK_CACHE_GB, gb)

/** The nearest of the offered scales; between two, the larger. */
function nearestPreviewFloor(value: number): number {
  if (!Number.isFinite(value)) return 0.25
  const distance = (scale: number) => Math.abs(scale - value)
  return PREVIEW_FLOOR_SCALES.reduce<number>(
    (best, { scale }) => (distance(scale) < distance(best) ? scale : best),
    PREVIEW_FLOOR_SCALES[0].scale,
  )
}

/** NaN when the setting is missing or no number. */
function readNumber(key: string): number {
  const text = settingsStorage.get(key)
  return text?.trim() ? Number(text) : Number.NaN
}

/** Undefined unless the setting is a number above 0. */
export function readPositive(key: string): number | undefined {
  const value = readNumber(key)
  return Number.isFinite(value) && value > 0 ? value : undefined
}

export function announce(event: string, detail?: unknown): void {
  globalThis.dispatchEvent?.(new CustomEvent(event, { detail }))
}

function writePreviewSetting(key: string, text: string) {
  settingsStorage.set(key, text)
  announce(ADAPTIVE_PREVIEW_CHANGED_EVENT)
}

export const getGpuCachePercent = (): number => clampGpuCachePercent(readNumber(KEYS.cachePercent))

export function setGpuCachePercent(percent: number): void {
  settingsStorage.set(KEYS.cachePercent, String(clampGpuCachePercent(percent)))
}

/** The GPU's memory as the user gave it, if so. */
export function getManualVramGb(): number | null {
  const gb = readPositive(KEYS.manualVram)
  return gb === undefined ? null : clampManualVramGb(gb)
}

/** Call `setManualVramGb`, which also forgets what failures taught. */
export function storeManualVramGb(gb: number | null): void {
  if (gb === null) settingsStorage.remove(KEYS.manualVram)
  else settingsStorage.set(KEYS.manualVram, String(clampManualVramGb(gb)))
}

export const isAdaptivePreviewEnabled = (): boolean => settingsStorage.get(KEYS.adaptive) !== '0'
export const setAdaptivePreviewEnabled = (isOn: boolean): void => writePreviewSetting(KEYS.adaptive, isOn ? '1' : '0')

export const getAdaptivePreviewFloor = (): number => nearestPreviewFloor(readNumber(KEYS.floor))

export function setAdaptivePreviewFloor(scale: number): void {
  writePreviewSetting(KEYS.floor, String(nearestPreviewFloor(scale)))
}

/** Milliseconds that a frame may take before the preview lowers its resolution. */
export const getAdaptivePreviewSensitivity = (): number => clampPreviewSensitivity(readNumber(KEYS.sensitivity))

export function setAdaptivePreviewSensitivity(ms: number): void {
  writePreviewSetting(KEYS.sensitivity, String(clampPreviewSensitivity(ms)))
}

/** While the user edits: show only the latest state, or every one. */
export type EditFramePacing = 'latest' | 'every'

export const getEditFramePacing = (): EditFramePacing =>
  settingsStorage.get(KEYS.pacing) === 'every' ? 'every' : 'latest'
export const setEditFramePacing = (pacing: EditFramePacing): void => writePreviewSetting(KEYS.pacing, pacing)

export const isDiskCacheEnabled = (): boolean => settingsStorage.get(KEYS.diskEnabled) !== '0'
export const setDiskCacheEnabled = (isOn: boolean): void => writePreviewSetting(KEYS.diskEnabled, isOn ? '1' : '0')
export const getDiskCacheGb = (): number => clampDiskCacheGb(readNumber(KEYS.diskGb))
export const setDiskCacheGb = (gb: number): void => writePreviewSetting(KEYS.diskGb, String(clampDiskCacheGb(gb)))

function writeFolder(key: string, path: string) {
  const trimmed = path.trim()
  if (trimmed) settingsStorage.set(key, trimmed)
  else settingsStorage.remove(key)
}

export const getRenderDir = (): string => settingsStorage.get(KEYS.renderDir) ?? ''
export const setRenderDir = (path: string): void => writeFolder(KEYS.renderDir, path)
export const getPresetsDir = (): string => settingsStorage.get(KEYS.presetsDir) ?? ''
export function setPresetsDir(path: string): void {
  writeFolder(KEYS.presetsDir, path)
  announce(PRESETS_DIR_CHANGED_EVENT)
}
export const getSnapshotDir = (): string => settingsStorage.get(KEYS.snapshotDir) ?? ''
export const setSnapshotDir = (path: string): void => writeFolder(KEYS.snapshotDir, path)

let snapshotDirHandle: FileSystemDirectoryHandle | null = null

/** The folder for saved frames that was picked in the page, where no host can name one by its path. */
export const getSnapshotDirHandle = (): FileSystemDirectoryHandle | null => snapshotDirHandle
export function setSnapshotDirHandle(handle: FileSystemDirectoryHandle | null): void {
  snapshotDirHandle = handle
}

/** The memory in GB that the user keeps free of the editor, if set. */
export function readReservedRamGb(): number | undefined {
  return readJsonSetting('quorvel-memory', (stored) => {
    const gb = (stored as { reservedGb?: unknown } | null | undefined)?.reservedGb
    return typeof gb === 'number' && Number.isFinite(gb) ? gb : undefined
  })
}
