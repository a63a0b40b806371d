import { type FSWatcher, watch } from 'node:fs'
import { mkdir, readdir, readFile } from 'node:fs/promises'
import path from 'node:path'
import { PRESET_EXTENSION } from '../../bridge/app-config.ts'
import type { PresetFileEntry } from '../../bridge/desktop-bridge.ts'
import type { HostServices } from '../host-services.ts'
import { anything, record, text } from '../bridge/payload-checks.ts'
import { isWithin } from './folder-tests.ts'
import { writeFileSafely } from './safe-write.ts'

const MAX_DEPTH = 8
const CHANGE_DELAY_MS = 200
/** On Linux, Node would read all that lies below at once, and answer nothing else meanwhile. */
const WATCHES_BELOW = process.platform !== 'linux'
/** Systems allow each user a number of watched folders, which other programs need too. */
const MAX_WATCHED = 1000

export function registerPresetChannels({ channels, link, onQuit }: HostServices) {
  const watcher = new PresetWatcher(() => link.currentPage?.send('presets:changed'))
  onQuit(() => watcher.watch(''))
  let listing = new AbortController()
  channels.answer('presets:list', anything<string>, (folder) => {
    listing.abort()
    listing = new AbortController()
    return folder ? scanPresets(folder, listing.signal) : []
  })
  channels.answer('presets:save', record({ dirPath: text, relPath: text, contents: text }), savePreset)
  channels.answer('presets:watch', anything<string>, (folder) => watcher.watch(folder))
}

/** All preset files below a folder, with their texts. What can't be read is left out. */
export async function scanPresets(root: string, ended?: AbortSignal): Promise<PresetFileEntry[]> {
  const found: PresetFileEntry[] = []
  for await (const { folder, files } of presetFolders(root)) {
    if (ended?.aborted) return []
    const presets = files.filter((name) => name.toLowerCase().endsWith(`.${PRESET_EXTENSION}`))
    const read = async (name: string) => {
      const contents = await readFile(path.join(root, folder, name), 'utf8').catch(() => null)
      return contents === null ? [] : [{ relPath: folder + name, contents }]
    }
    found.push(...(await Promise.all(presets.map(read))).flat())
  }
  return found
}

/** Each folder in which presets are looked for, as the beginning of their paths. One at a time: the root may be a disk. */
async function* presetFolders(
  root: string,
  folder = '',
  depth = 0,
): AsyncGenerator<{ folder: string; files: string[] }> {
  const entries = await readdir(path.join(root, folder), { withFileTypes: true }).catch(() => [])
  const visible = entries.filter(({ name }) => !name.startsWith('.'))
  yield { folder, files: visible.filter((entry) => entry.isFile()).map(({ name }) => name) }
  if (depth === MAX_DEPTH) return
  for (const entry of visible) {
    if (entry.isDirectory()) yield* presetFolders(root, `${folder}${entry.name}/`, depth + 1)
  }
}

/** Answers the path written, or null for one that leads out of the folder and when writing fails. */
export async function savePreset(preset: { dirPath: string; relPath: string; contents: string }) {
  const target = path.resolve(preset.dirPath, preset.relPath)
  if (!path.isAbsolute(preset.dirPath) || !isWithin(preset.dirPath, target)) return null
  try {
    await mkdir(path.dirname(target), { recursive: true })
    await writeFileSafely(target, Buffer.from(preset.contents))
    return target
  } catch {
    return null
  }
}

/** Tells once after each burst of changes below the one folder it watches. */
export class PresetWatcher {
  private readonly onChange: () => void
  private watchers: FSWatcher[] = []
  private subfolders = Promise.resolve()
  private timer: NodeJS.Timeout | undefined

  constructor(onChange: () => void) {
    this.onChange = onChange
  }

  /** Watches this folder in place of the one before; without a folder it only stops. Answers whether it watches. */
  watch(folder: unknown): boolean {
    clearTimeout(this.timer)
    for (const watcher of this.watchers) watcher.close()
    this.watchers = []
    if (typeof folder !== 'string' || !path.isAbsolute(folder)) return false
    if (!this.add(folder, folder)) return false
    if (!WATCHES_BELOW) this.subfolders = this.addSubfolders(folder)
    return true
  }

  private async addSubfolders(root: string) {
    const own = this.watchers
    for await (const { folder } of presetFolders(root)) {
      if (own !== this.watchers || own.length >= MAX_WATCHED) return
      if (folder) this.add(root, path.join(root, folder))
    }
  }

  private add(root: string, folder: string): boolean {
    try {
      const watcher = watch(folder, { recursive: WATCHES_BELOW }, () => this.changed(root))
      // The folder may vanish while it's watched.
      watcher.on('error', () => {})
      this.watchers.push(watcher)
      return true
    } catch {
      return false
    }
  }

  private changed(root: string) {
    clearTimeout(this.timer)
    this.timer = setTimeout(() => void this.report(root), CHANGE_DELAY_MS)
  }

  private async report(root: string) {
    // There may be new folders.
    if (!WATCHES_BELOW) this.watch(root)
    const own = this.watchers
    await this.subfolders
    if (own === this.watchers) this.onChange()
  }
}
