import { ChevronDown, ChevronRight } from 'lucide-react'
import { createElement, useMemo, useState, type DragEvent } from 'react'
import { defaultEffectParams } from '../../../document/effects/effect-definitions.ts'
import { EffectRegistry } from '../../../document/effects/effect-registry.ts'
import type { EffectDefinition } from '../../../document/effects/effect-types.ts'
import { SearchField } from '../../kit/controls/search-field.tsx'
import { AUDIO_EFFECT_DRAG_TYPE, EFFECT_DRAG_TYPE } from '../../kit/drag-data.ts'
import { effectCategoryIcon } from '../../kit/panel/effect-category-icon.ts'
import { findActiveLayer } from '../../state/document-lookups.ts'
import { editorStore } from '../../state/editor-store.ts'
import { isEffectApplicable } from '../../state/layers/effect-order.ts'
import { runInUndoBatch } from '../../state/undo-history.ts'
import { groupEffects, type EffectGroup } from './effect-groups.ts'
import styles from './effects-browser.module.css'

/** Adds the effect to every selected layer that can take it. */
export function applyEffectToSelection(definition: EffectDefinition): void {
  const { project, selectedLayerIds, addEffect } = editorStore.getState()
  runInUndoBatch(() => {
    for (const layerId of selectedLayerIds) {
      const layer = findActiveLayer(project, layerId)
      if (layer && isEffectApplicable(definition, layer, project.compositions, project.assets)) {
        addEffect(layerId, definition.id, defaultEffectParams(definition))
      }
    }
  })
}

/** All effects by category; a double click applies one, and it can be dragged onto a layer. */
export function EffectsBrowser() {
  const [search, setSearch] = useState('')
  const groups = useMemo(() => groupEffects(EffectRegistry.values(), search), [search])
  const isSearching = search.trim() !== ''
  return (
    <div className={styles.browser}>
      <SearchField placeholder="Search effects…" ariaLabel="Search effects" value={search} onChange={setSearch} />
      {groups.length === 0 && <p className={styles.note}>No effects match your search.</p>}
      {groups.map((group) => (
        <EffectCategoryGroup key={group.name} {...group} onApply={applyEffectToSelection} forceOpen={isSearching} />
      ))}
    </div>
  )
}

interface GroupProps extends EffectGroup {
  onApply: (effect: EffectDefinition) => void
  forceOpen: boolean
}

function EffectCategoryGroup({ name, effects, onApply, forceOpen }: GroupProps) {
  const [wasOpened, setWasOpened] = useState(false)
  const isOpen = forceOpen || wasOpened
  const Chevron = isOpen ? ChevronDown : ChevronRight
  return (
    <div>
      <button type="button" className={styles.group} aria-expanded={isOpen} onClick={() => setWasOpened(!wasOpened)}>
        <Chevron aria-hidden />
        {name}
      </button>
      {isOpen && effects.map((effect) => <EffectRow key={effect.id} effect={effect} onApply={onApply} />)}
    </div>
  )
}

function startEffectDrag({ dataTransfer }: DragEvent, { id, audioOnly }: EffectDefinition) {
  dataTransfer.setData(EFFECT_DRAG_TYPE, id)
  if (audioOnly) dataTransfer.setData(AUDIO_EFFECT_DRAG_TYPE, '1')
  dataTransfer.effectAllowed = 'copy'
}

function EffectRow({ effect, onApply }: { effect: EffectDefinition; onApply: GroupProps['onApply'] }) {
  const limit = effect.textOnly ? ' (text layers only)' : effect.audioOnly ? ' (layers with audio only)' : ''
  return (
    <button
      type="button"
      draggable
      className={styles.effect}
      aria-label={`Apply ${effect.name} effect`}
      title={`${effect.name}${limit}`}
      onDoubleClick={() => onApply(effect)}
      onKeyDown={(event) => {
        if (event.key !== 'Enter') return
        event.preventDefault()
        onApply(effect)
      }}
      onDragStart={(event) => startEffectDrag(event, effect)}
    >
      {createElement(effectCategoryIcon(effect), { 'aria-hidden': true })}
      {effect.name}
    </button>
  )
}
