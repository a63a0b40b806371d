type Platform = 'darwin' | 'win32' | 'linux' | 'unknown'

const PAGE_PLATFORMS: readonly (readonly [RegExp, Platform])[] = [
  [/mac|iphone|ipad|ipod/i, 'darwin'],
  [/win/i, 'win32'],
  [/linux|android|cros/i, 'linux'],
]

function currentPlatform(): Platform {
  const told = globalThis.quorvel?.platform
  if (told) return told === 'darwin' || told === 'win32' || told === 'linux' ? told : 'unknown'
  if (typeof navigator === 'undefined') return 'unknown'
  const { userAgentData, platform } = navigator as Navigator & { userAgentData?: { platform?: string } }
  const names = `${userAgentData?.platform ?? ''} ${platform}`
  return PAGE_PLATFORMS.find(([pattern]) => pattern.test(names))?.[1] ?? 'unknown'
}

/** Asked anew each time, as tests change the host. */
export function isMacPlatform(): boolean {
  return currentPlatform() === 'darwin'
}

/** With Ctrl, or with Cmd on macOS, where a press with Ctrl asks for the menu. */
export function isCommandPress({ ctrlKey, metaKey }: Pick<MouseEvent, 'ctrlKey' | 'metaKey'>): boolean {
  return isMacPlatform() ? metaKey : ctrlKey
}

/** Begins the shortcut texts of menus: `${modifierKeyPrefix()}D`. */
export function modifierKeyPrefix(): string {
  return isMacPlatform() ? '⌘' : 'Ctrl+'
}
