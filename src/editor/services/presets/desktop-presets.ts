import type { PresetFileEntry } from '../../../bridge/desktop-bridge.ts'

// The presets folder through the host. None of these fails: without a host, or when it refuses, there is nothing.

export async function desktopListPresets(folder: string): Promise<PresetFileEntry[]> {
  return (folder ? await globalThis.quorvel?.listPresets(folder).catch(() => null) : null) ?? []
}

/** Answers the path that was written. */
export async function desktopSavePreset(folder: string, relPath: string, contents: string): Promise<string | null> {
  return (folder ? await globalThis.quorvel?.savePreset(folder, relPath, contents).catch(() => null) : null) ?? null
}

/** Takes the place of the watch before; an empty folder only ends that. */
export async function desktopWatchPresets(folder: string): Promise<boolean> {
  return (await globalThis.quorvel?.watchPresets(folder).catch(() => false)) ?? false
}

export function onDesktopPresetsChanged(callback: () => void): () => void {
  return globalThis.quorvel?.onPresetsChanged(callback) ?? (() => {})
}

/** Whether presets are files; otherwise the page keeps them. */
export function hasDesktopPresets(): boolean {
  return globalThis.quorvel !== undefined
}
