/*
 * Lists the effects and saved presets that match a search, and applies an effect to the selection
 * or starts dragging it. The search text feeds both the effect groups and the preset lookup, and
 * opens all groups while it isn't blank. Applying first works out what each selected layer lacks,
 * then adds the effect where nothing is lacking.
 */
import { createElement, useEffect, useMemo, useState, type DragEvent } from 'react'
import { defaultEffectParams } from '../../../document/effects/effect-definitions.ts'
import { EffectRegistry } from '../../../document/effects/effect-registry.ts'
import type { EffectDefinition } from '../../../document/effects/effect-types.ts'
import { SearchField } from '../../kit/controls/search-field.tsx'
import { AUDIO_EFFECT_DRAG_TYPE, EFFECT_DRAG_TYPE } from '../../kit/drag-data.ts'
import { effectCategoryIcon } from '../../kit/panel/effect-category-icon.ts'
import { useStore } from '../../kit/use-store.ts'
import { EffectPresetLibrary, followPresetFolder } from '../../services/presets/preset-library.ts'
import { showStatusMessage } from '../../services/feedback/status-message.ts'
import { findActiveLayer } from '../../state/document-lookups.ts'
import { editorStore } from '../../state/editor-store.ts'
import { effectNeed } from '../../state/layers/effect-order.ts'
import { runInUndoBatch } from '../../state/undo-history.ts'
import { BrowserGroup, BrowserRow } from './browser-rows.tsx'
import { groupEffects } from './effect-groups.ts'
import styles from './effects-browser.module.css'
import { findPresets } from './preset-tree.ts'
import { PresetsBranch } from './presets-branch.tsx'

const NO_LAYER = 'a selected layer'

/** Adds the effect to every selected layer that can take it, or says what it needs if none can. */
function applyEffectToSelection(definition: EffectDefinition): void {
  const { project, selectedLayerIds, addEffect } = editorStore.getState()
  // Runs parallel to `selectedLayerIds`: null means that the layer can take the effect, and a text
  // says what is missing. The loop below relies on the matching indices.
  const needs = selectedLayerIds.map((layerId) => {
    const layer = findActiveLayer(project, layerId)
    return layer ? effectNeed(definition, layer, project.compositions, project.assets) : NO_LAYER
  })
  // With nothing selected the list is empty, so `needs[0]` is undefined and the message asks for a
  // selected layer. If several layers refuse, only the first one's need is told.
  if (!needs.includes(null)) return showStatusMessage(`${definition.name} needs ${needs[0] ?? NO_LAYER}.`)
  // One undo takes the effect off all the layers again.
  runInUndoBatch(() => {
    for (const [index, layerId] of selectedLayerIds.entries()) {
      if (needs[index] === null) addEffect(layerId, definition.id, defaultEffectParams(definition))
    }
  })
}

/** All effects by category, and the saved presets. A double click applies one; effects can be dragged onto a layer. */
export function EffectsBrowser() {
  const [search, setSearch] = useState('')
  // The catalogue is gone through again only when the search text changes, not when presets
  // arrive.
  const groups = useMemo(() => groupEffects(EffectRegistry.values(), search), [search])
  const entries = useStore(EffectPresetLibrary, (library) => library.entries)
  const presets = findPresets(entries, search)
  // Passed directly as the effect, so it runs on mounting, and whatever function it returns is
  // called on unmounting.
  useEffect(followPresetFolder, [])
  // Trimmed like the query in `groupEffects`, so typing only spaces neither filters the list nor
  // forces groups open.
  const isSearching = search.trim() !== ''
  return (
    <div className={styles.browser}>
      <SearchField placeholder="Search effects…" ariaLabel="Search effects" value={search} onChange={setSearch} />
      {groups.length + presets.length === 0 && <p className={styles.note}>No effects match your search.</p>}
      {groups.map(({ name, effects }) => (
        <BrowserGroup key={name} title={name} forceOpen={isSearching}>
          {effects.map((effect) => (
            <EffectRow key={effect.id} effect={effect} />
          ))}
        </BrowserGroup>
      ))}
      <PresetsBranch found={presets} isSearching={isSearching} />
    </div>
  )
}

function startEffectDrag({ dataTransfer }: DragEvent, { id, audioOnly }: EffectDefinition) {
  dataTransfer.setData(EFFECT_DRAG_TYPE, id)
  // While a drag is under way, a drop target can see the types of the data but not their values. A
  // type of its own therefore lets a target recognise an audio effect before the drop.
  if (audioOnly) dataTransfer.setData(AUDIO_EFFECT_DRAG_TYPE, '1')
  dataTransfer.effectAllowed = 'copy'
}

function EffectRow({ effect }: { effect: EffectDefinition }) {
  const limit = effect.textOnly ? ' (text layers only)' : effect.audioOnly ? ' (layers with audio only)' : ''
  return (
    <BrowserRow
      draggable
      aria-label={`Apply ${effect.name} effect`}
      title={`${effect.name}${limit}`}
      onApply={() => applyEffectToSelection(effect)}
      onDragStart={(event) => startEffectDrag(event, effect)}
    >
      {createElement(effectCategoryIcon(effect), { 'aria-hidden': true })}
      <span>{effect.name}</span>
    </BrowserRow>
  )
}
