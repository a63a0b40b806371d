/*
 * Keeps one function each for the colour settings and the LUT files of the current thread, and
 * setting another replaces it.
 */
import type { ColorManagementSettings, LutFile } from '../../../document/records/document-types.ts'

let settingsProvider: (() => ColorManagementSettings | undefined) | undefined
let lutFilesProvider: (() => readonly LutFile[] | undefined) | undefined

/** The editor and each preview worker say here whose settings hold in their thread. */
export function setColorManagementProvider(provider: () => ColorManagementSettings | undefined): void {
  settingsProvider = provider
}

export function setLutFilesProvider(provider: () => readonly LutFile[] | undefined): void {
  lutFilesProvider = provider
}

/**
 * Asks the provider anew at each call, so nothing goes stale here; undefined until one is set.
 */
export const currentColorManagement = (): ColorManagementSettings | undefined => settingsProvider?.()

export const currentLutFiles = (): readonly LutFile[] | undefined => lutFilesProvider?.()
