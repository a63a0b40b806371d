/*
 * Saves effects of a layer as a preset under a name that is still free. A snapshot is taken first,
 * then a shelf is chosen, either a folder of the host or the page's own library, and both offer
 * the same two operations. The library is refreshed after a successful write.
 */
import { PRESET_EXTENSION } from '../../../bridge/app-config.ts'
import type { EffectInstance } from '../../../document/records/layer-types.ts'
import { baseNameOfPath, folderOfPath, joinPath } from '../../../media/asset-store/desktop-paths.ts'
import { downloadFile } from '../../../preview/export/output-destinations.ts'
import { getPresetsDir } from '../../../preview/performance-settings.ts'
import { desktopChooseDirectory } from '../desktop/choose-directory.ts'
import { desktopSavePreset, hasDesktopPresets } from './desktop-presets.ts'
import { presetFileText, presetPlace, snapshotEffectsForPreset, type PresetContents } from './preset-file.ts'
import { addToPagePresetLibrary, EffectPresetLibrary, readPagePresetLibrary } from './preset-library.ts'

const PRESET_MIME = 'application/vnd.quorvel.preset+json'

/** The path is the one on the disk, or without a host the one in the page's library. */
type PresetSaveResult = { ok: true; path: string } | { ok: false; reason: 'failed' | 'cancelled' }

const FAILED: PresetSaveResult = { ok: false, reason: 'failed' }

/** Where presets are kept. */
interface Shelf {
  isTaken: (relPath: string) => Promise<boolean>
  /** Null when nothing was kept. */
  write: (relPath: string, contents: string) => Promise<string | null>
}

const folderShelf = (folder: string): Shelf => ({
  // The host wants folder and file name apart, and the relative path may hold folders itself. For
  // "/presets" and "Looks/Warm.qvelfx" it is asked for "Warm.qvelfx" in "/presets/Looks".
  isTaken(relPath) {
    const path = joinPath(folder, relPath)
    return globalThis.quorvel!.fileExists(folderOfPath(path), baseNameOfPath(path)).catch(() => false)
  },
  write: (relPath, contents) => desktopSavePreset(folder, relPath, contents),
})

const PAGE_SHELF: Shelf = {
  isTaken: async (relPath) => readPagePresetLibrary().some((file) => file.relPath === relPath),
  async write(relPath, contents) {
    // Stores before downloading, and either one suffices: a failed download loses nothing if the
    // page kept the preset.
    const isStored = addToPagePresetLibrary({ relPath, contents })
    try {
      // A download has no folders, so only the last part of the path names it.
      downloadFile(new Blob([contents], { type: PRESET_MIME }), baseNameOfPath(relPath))
      return relPath
    } catch {
      return isStored ? relPath : null
    }
  },
}

/** Null when the user was asked for a folder and chose none. */
async function chooseShelf(): Promise<Shelf | null> {
  if (!hasDesktopPresets()) return PAGE_SHELF
  // Asks the user only when no presets folder is set.
  const folder = getPresetsDir() || (await desktopChooseDirectory('presets-dir'))
  return folder ? folderShelf(folder) : null
}

/** Never replaces a preset: a name that is taken gets a number. */
export async function saveEffectsPreset(
  effects: readonly EffectInstance[],
  options: PresetContents & { name: string; layerStart: number },
): Promise<PresetSaveResult> {
  const snapshot = snapshotEffectsForPreset(effects, options)
  // Checked before the shelf is chosen, so nobody is asked for a folder when there is nothing to
  // save, as with masks alone.
  if (snapshot.length === 0) return FAILED
  const shelf = await chooseShelf()
  if (!shelf) return { ok: false, reason: 'cancelled' }
  const { name, stem } = presetPlace(options.name)
  const relPathWith = (suffix: string) => `${stem}${suffix}.${PRESET_EXTENSION}`
  let suffix = ''
  // If "Warm" and "Warm 2" are taken, the suffix goes from none to " 2" to " 3" and stops there.
  for (let number = 2; await shelf.isTaken(relPathWith(suffix)); number++) suffix = ` ${number}`
  // The number goes into the shown name too, so that both presets can be told apart in the list.
  const path = await shelf.write(relPathWith(suffix), presetFileText(name + suffix, snapshot, options))
  if (path === null) return FAILED
  await EffectPresetLibrary.refresh()
  return { ok: true, path }
}
