import { Sparkles } from 'lucide-react'
import { useStore } from '../../kit/use-store.ts'
import { hasDesktopPresets } from '../../services/presets/desktop-presets.ts'
import type { EffectPresetEntry } from '../../services/presets/preset-file.ts'
import { EffectPresetLibrary } from '../../services/presets/preset-library.ts'
import { editorStore } from '../../state/editor-store.ts'
import { BrowserGroup, BrowserRow } from './browser-rows.tsx'
import styles from './effects-browser.module.css'
import { presetTree, type PresetFolder } from './preset-tree.ts'

const NONE_SAVED = 'No presets saved yet. Save an effect stack from the Layer Properties toolbar.'
const NO_FOLDER =
  'Set a presets folder in Preferences → File Paths, then save a stack from the Layer Properties toolbar.'

/** The saved presets in their folders; `found` are those that the search leaves. */
export function PresetsBranch({ found, isSearching }: { found: readonly EffectPresetEntry[]; isSearching: boolean }) {
  const total = useStore(EffectPresetLibrary, ({ entries }) => entries.length)
  const root = useStore(EffectPresetLibrary, (library) => library.root)
  const title = <>Presets{total > 0 && <span className={styles.count}>{total}</span>}</>
  return (
    <div hidden={isSearching && found.length === 0}>
      <BrowserGroup title={title} forceOpen={isSearching}>
        {total === 0 && <p className={styles.hint}>{root || !hasDesktopPresets() ? NONE_SAVED : NO_FOLDER}</p>}
        <PresetFolderContents folder={presetTree(found)} level={1} forceOpen={isSearching} />
      </BrowserGroup>
    </div>
  )
}

function PresetFolderContents({
  folder,
  level,
  forceOpen,
}: {
  folder: PresetFolder
  level: number
  forceOpen: boolean
}) {
  return (
    <>
      {folder.folders.map((inner) => (
        <BrowserGroup key={inner.name} title={<span>{inner.name}</span>} level={level} forceOpen={forceOpen}>
          <PresetFolderContents folder={inner} level={level + 1} forceOpen={forceOpen} />
        </BrowserGroup>
      ))}
      {folder.presets.map((entry) => (
        <PresetEntryRow key={entry.relPath} entry={entry} level={level} />
      ))}
    </>
  )
}

function PresetEntryRow({ entry, level }: { entry: EffectPresetEntry; level: number }) {
  const { name, effects, includesKeyframes, includesModifiers, layerStart } = entry
  const facts = [
    name,
    `${effects.length} ${effects.length === 1 ? 'effect' : 'effects'}`,
    includesKeyframes && 'with keyframes',
    includesModifiers && 'with modifiers',
  ]
  function apply() {
    const { selectedLayerIds, applyEffectPreset } = editorStore.getState()
    applyEffectPreset(selectedLayerIds, effects, layerStart)
  }
  return (
    <BrowserRow
      level={level}
      aria-label={`Apply preset ${name}`}
      title={facts.filter(Boolean).join(', ')}
      onApply={apply}
    >
      <Sparkles aria-hidden />
      <span>{name}</span>
    </BrowserRow>
  )
}
