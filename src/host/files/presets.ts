import { type FSWatcher, watch } from 'node:fs'
import { mkdir, readdir, readFile } from 'node:fs/promises'
import path from 'node:path'
import { PRESET_EXTENSION } from '../../bridge/app-config.ts'
import type { PresetFileEntry } from '../../bridge/desktop-bridge.ts'
import type { HostServices } from '../host-services.ts'
import { anything, record, text } from '../bridge/payload-checks.ts'
import { writeFileSafely } from './safe-write.ts'

const MAX_DEPTH = 8
const CHANGE_DELAY_MS = 200

export function registerPresetChannels({ channels, link, onQuit }: HostServices) {
  const watcher = new PresetWatcher(() => link.currentPage?.send('presets:changed'))
  onQuit(() => watcher.watch(''))
  channels.answer('presets:list', anything<string>, (folder) => (folder ? scanPresets(folder) : []))
  channels.answer('presets:save', record({ dirPath: text, relPath: text, contents: text }), savePreset)
  channels.answer('presets:watch', anything<string>, (folder) => watcher.watch(folder))
}

/** All preset files below a folder, with their texts. What can't be read is left out. */
export async function scanPresets(root: string, relative = '', depth = 0): Promise<PresetFileEntry[]> {
  if (depth > MAX_DEPTH) return []
  const entries = await readdir(path.join(root, relative), { withFileTypes: true }).catch(() => [])
  const found = entries.map(async (entry): Promise<PresetFileEntry[]> => {
    const relPath = relative ? `${relative}/${entry.name}` : entry.name
    if (entry.name.startsWith('.')) return []
    if (entry.isDirectory()) return scanPresets(root, relPath, depth + 1)
    if (!entry.isFile() || !entry.name.toLowerCase().endsWith(`.${PRESET_EXTENSION}`)) return []
    const contents = await readFile(path.join(root, relPath), 'utf8').catch(() => null)
    return contents === null ? [] : [{ relPath, contents }]
  })
  return (await Promise.all(found)).flat()
}

/** Answers the path written, or null for one that leads out of the folder and when writing fails. */
export async function savePreset(preset: { dirPath: string; relPath: string; contents: string }) {
  const folder = path.resolve(preset.dirPath)
  const target = path.resolve(folder, preset.relPath)
  if (!preset.dirPath || !target.startsWith(folder + path.sep)) return null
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
  private current: FSWatcher | null = null
  private timer: NodeJS.Timeout | undefined

  constructor(onChange: () => void) {
    this.onChange = onChange
  }

  /** Watches this folder in place of the one before; without a folder it only stops. Answers whether it watches. */
  watch(folder: unknown): boolean {
    clearTimeout(this.timer)
    this.current?.close()
    this.current = null
    if (typeof folder !== 'string' || !folder) return false
    try {
      this.current = watch(folder, { recursive: true }, () => {
        clearTimeout(this.timer)
        this.timer = setTimeout(this.onChange, CHANGE_DELAY_MS)
      })
      // The folder may vanish while it's watched.
      this.current.on('error', () => {})
      return true
    } catch {
      return false
    }
  }
}
