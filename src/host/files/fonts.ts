/*
 * Finds the font files in the system's and the user's font folders, and reads single ones for the
 * page. Listing walks the folders; reading doesn't consult that list but tests the path anew. Both
 * go by the same folders, extensions and size limit. A folder or file that can't be read is left
 * out or answered with null, and fails nothing.
 */
import { readdir, readFile, stat } from 'node:fs/promises'
import os from 'node:os'
import path from 'node:path'
import type { FontFileEntry } from '../../bridge/desktop-bridge.ts'
import { isWithin } from './folder-tests.ts'
import type { HostServices } from '../host-services.ts'
import { anything, nothing } from '../bridge/payload-checks.ts'

/**
 * The font folder itself is depth 0, so folders up to four levels below it are read.
 */
const MAX_DEPTH = 4
const MAX_FONT_BYTES = 64 * 2 ** 20
const FONT_EXTENSIONS = new Set(['.ttf', '.otf', '.ttc', '.otc'])

export function registerFontChannels({ channels }: HostServices) {
  let index: Promise<FontFileEntry[]> | undefined
  // Keeps the promise, not its result, so that requests at the same time share one scan. Fonts
  // installed later don't appear in the list.
  channels.answer('fonts:list-files', nothing, () => (index ??= listFontFiles(fontDirectories())))
  channels.answer('fonts:read-file', anything<string>, (filePath) => readFontFile(filePath, fontDirectories()))
}

function fontDirectories(platform = process.platform, env = process.env, home = os.homedir()): string[] {
  if (platform === 'darwin') return [path.join(home, 'Library/Fonts'), '/Library/Fonts', '/System/Library/Fonts']
  if (platform === 'win32') {
    const own = env['LOCALAPPDATA'] ? [path.win32.join(env['LOCALAPPDATA'], 'Microsoft\\Windows\\Fonts')] : []
    // An empty variable falls back to the usual folder too, which `??` wouldn't do.
    return [...own, path.win32.join(env['WINDIR'] || 'C:\\Windows', 'Fonts')]
  }
  return [
    path.join(home, '.local/share/fonts'),
    path.join(home, '.fonts'),
    '/usr/local/share/fonts',
    '/usr/share/fonts',
  ]
}

/** Every font file below these folders, each once. */
export async function listFontFiles(folders: readonly string[]): Promise<FontFileEntry[]> {
  const found = new Map<string, FontFileEntry>()
  // The results keep the order of the folders; where folders overlap, the first entry for a path
  // stays.
  for (const font of (await Promise.all(folders.map((folder) => scanFontDir(folder)))).flat()) {
    if (!found.has(font.path)) found.set(font.path, font)
  }
  return [...found.values()]
}

async function scanFontDir(folder: string, depth = 0): Promise<FontFileEntry[]> {
  if (depth > MAX_DEPTH) return []
  // Not every system has each of these folders; a missing one counts as empty.
  const entries = await readdir(folder, { withFileTypes: true }).catch(() => [])
  const found = entries.map(async (entry): Promise<FontFileEntry[]> => {
    const filePath = path.join(folder, entry.name)
    if (entry.name.startsWith('.')) return []
    if (entry.isDirectory()) return scanFontDir(filePath, depth + 1)
    // A symbolic link is neither file nor directory to `readdir`, so links are left out and can't
    // lead the walk in a circle.
    if (!entry.isFile() || !isFontName(entry.name)) return []
    // A file that can't be examined gets size 0, and is dropped below like an empty one.
    const size = await stat(filePath).then(
      (file) => file.size,
      () => 0,
    )
    return size > 0 && size <= MAX_FONT_BYTES ? [{ path: filePath, size }] : []
  })
  return (await Promise.all(found)).flat()
}

/** Null for anything but a font file inside one of the font folders. */
export async function readFontFile(filePath: unknown, folders: readonly string[]): Promise<Uint8Array | null> {
  if (typeof filePath !== 'string' || !filePath) return null
  // Resolved before the test, so that '/usr/share/fonts/../a.ttf' is judged as '/usr/share/a.ttf'
  // and refused.
  const target = path.resolve(filePath)
  const isInside = folders.some((folder) => isWithin(folder, target))
  if (!isInside || !isFontName(target)) return null
  const found = await stat(target).catch(() => null)
  // The size is known before reading, so that no file above the limit is loaded into memory.
  return found?.isFile() && found.size <= MAX_FONT_BYTES ? readFile(target).catch(() => null) : null
}

function isFontName(name: string): boolean {
  // Ignores case: 'Arial.TTF' counts as a font.
  return FONT_EXTENSIONS.has(path.extname(name).toLowerCase())
}
