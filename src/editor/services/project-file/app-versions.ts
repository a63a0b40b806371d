import { APP_VERSION } from '../../../bridge/app-config.ts'

/**
 * Of the newest files that this program shows rightly. Only those that need such a reader say so, and those from when the
 * program itself was called 1.3.0.
 */
export const READER_VERSION = '1.3.0'

/** The numbers of "v1.3.0-beta"; null when they aren't numbers. */
function parseAppVersion(text: string): number[] | null {
  const version = text.trim().replace(/^v/i, '').split(/[-+]/, 1)[0]!
  const parts = version.split('.').map((part) => (part.trim() === '' ? NaN : Number(part)))
  return parts.every(Number.isFinite) ? parts : null
}

export function isNewerThanApp(version: string | undefined, reference = APP_VERSION): boolean {
  const own = version ? parseAppVersion(version) : null
  const other = parseAppVersion(reference)
  if (!own || !other) return false
  for (let part = 0; part < Math.max(own.length, other.length); part++) {
    const difference = (own[part] ?? 0) - (other[part] ?? 0)
    if (difference !== 0) return difference > 0
  }
  return false
}

/** The version that a file is to be judged by. */
export function effectiveFileVersion(
  appVersion: string | undefined,
  minReaderVersion: string | undefined,
): string | undefined {
  if (!appVersion || !parseAppVersion(appVersion)) return minReaderVersion
  return isNewerThanApp(minReaderVersion, appVersion) ? minReaderVersion : appVersion
}
