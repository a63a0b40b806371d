import { compareNames } from '../../../base/compare-names.ts'
import type { EffectPresetEntry } from '../../services/presets/preset-file.ts'

export interface PresetFolder {
  name: string
  folders: readonly PresetFolder[]
  presets: readonly EffectPresetEntry[]
}

/** The presets that a search finds by their folders and name. */
export function findPresets(entries: readonly EffectPresetEntry[], search: string): EffectPresetEntry[] {
  const query = search.trim().toLowerCase()
  return entries.filter(({ folder, name }) => `${folder.join('/')}/${name}`.toLowerCase().includes(query))
}

const byName = (a: { name: string }, b: { name: string }) => compareNames(a.name, b.name)

export function presetTree(entries: readonly EffectPresetEntry[], name = '', depth = 0): PresetFolder {
  const inFolder = (folderName: string | undefined) => entries.filter(({ folder }) => folder[depth] === folderName)
  const names = new Set(entries.flatMap(({ folder }) => folder[depth] ?? []))
  return {
    name,
    folders: [...names].map((each) => presetTree(inFolder(each), each, depth + 1)).toSorted(byName),
    presets: inFolder(undefined).toSorted(byName),
  }
}
