import { type LucideIcon, Sparkles } from 'lucide-react'
import { readJsonSetting, writeJsonSetting } from '../../../base/settings-storage.ts'
import { defaultEffectParams } from '../../../document/effects/effect-definitions.ts'
import type { EffectDefinition } from '../../../document/effects/effect-types.ts'
import { BUILTIN_EFFECTS } from '../../../render/effects/catalogue/builtin-effects.ts'
import { buildCommandCatalog, type CatalogCommand } from '../../commands/command-catalog.ts'
import { selectedLayers } from '../../commands/command-targets.ts'
import { rankQueryMatches } from '../../commands/query-ranking.ts'
import { effectCategoryIcon } from '../../kit/panel/effect-category-icon.ts'
import type { EffectPresetEntry } from '../../services/presets/preset-file.ts'
import type { EditorState } from '../../state/editor-store.ts'
import { isEffectApplicable } from '../../state/layers/effect-order.ts'
import { runInUndoBatch } from '../../state/undo-history.ts'

const MAX_RESULTS = 10
const MAX_RECENTS = 8
const RECENTS_KEY = 'quorvel:fx-console-recents'

/** A command, effect or preset, as it stands for one state of the editor. */
export interface FxConsoleItem extends Pick<CatalogCommand, 'name' | 'enabled' | 'run' | 'shortcut' | 'checked'> {
  /** Unique among all kinds. */
  readonly id: string
  readonly category: string
  readonly aliases?: readonly string[]
  readonly icon: LucideIcon
  /** What it will be applied to, or why it can't be. */
  readonly note: string
}

function commandItem(command: CatalogCommand): FxConsoleItem {
  return { ...command, id: `cmd:${command.id}`, note: command.enabled ? '' : 'Not available right now' }
}

function applyingNote(fitting: number, selected: number): string {
  if (selected === 0) return 'Select a layer'
  if (fitting === 0) return `Not valid for ${selected > 1 ? 'these layers' : 'this layer'}`
  return `Apply to ${fitting} layer${fitting > 1 ? 's' : ''}`
}

function effectItems({ project, addEffect }: EditorState): FxConsoleItem[] {
  const selected = selectedLayers()
  const toItem = (effect: EffectDefinition): FxConsoleItem => {
    const { id, name, category, aliases } = effect
    const fitting = selected.filter((layer) => isEffectApplicable(effect, layer, project.compositions, project.assets))
    return {
      ...{ id: `fx:${id}`, name, category, aliases },
      icon: effectCategoryIcon(effect),
      enabled: fitting.length > 0,
      note: applyingNote(fitting.length, selected.length),
      run: () => runInUndoBatch(() => fitting.forEach((layer) => addEffect(layer.id, id, defaultEffectParams(effect)))),
    }
  }
  return BUILTIN_EFFECTS.filter(({ hidden }) => !hidden).map(toItem)
}

function presetItem(
  { relPath, name, folder, effects, layerStart }: EffectPresetEntry,
  state: EditorState,
): FxConsoleItem {
  const { selectedLayerIds, applyEffectPreset } = state
  return {
    id: `preset:${relPath}`,
    name,
    category: folder.length > 0 ? `Preset · ${folder.join('/')}` : 'Preset',
    icon: Sparkles,
    enabled: selectedLayerIds.length > 0,
    note: applyingNote(selectedLayerIds.length, selectedLayerIds.length),
    run: () => applyEffectPreset(selectedLayerIds, effects, layerStart),
  }
}

/** `state` is the store's present one. */
export function listConsoleItems(state: EditorState, presets: readonly EffectPresetEntry[]): FxConsoleItem[] {
  return [
    ...buildCommandCatalog().map(commandItem),
    ...effectItems(state),
    ...presets.map((preset) => presetItem(preset, state)),
  ]
}

/** What can run comes first, so that better matches which can't never push it off the list. */
export function searchConsoleItems(items: readonly FxConsoleItem[], query: string, recents: readonly string[]) {
  if (query.trim() === '') return []
  return rankQueryMatches(items, query, recents, ({ id }) => id)
    .sort((a, b) => Number(b.enabled) - Number(a.enabled))
    .slice(0, MAX_RESULTS)
}

/** Ids of items, the newest first. */
export function readFxConsoleRecents(): string[] {
  return readJsonSetting(RECENTS_KEY, (stored) =>
    Array.isArray(stored) ? stored.filter((id) => typeof id === 'string').slice(0, MAX_RECENTS) : [],
  )
}

export function recordFxConsoleRecent(id: string): void {
  writeJsonSetting(RECENTS_KEY, [...new Set([id, ...readFxConsoleRecents()])].slice(0, MAX_RECENTS))
}
