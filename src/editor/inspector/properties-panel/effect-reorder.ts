import { useEffect, useRef, useState, type PointerEvent } from 'react'
import { getEffectDefinition } from '../../../document/effects/effect-definitions.ts'
import type { Layer } from '../../../document/records/layer-types.ts'
import { startDragAutoScroll, type DragAutoScroller } from '../../kit/drag-auto-scroll.ts'
import { findActiveLayer } from '../../state/document-lookups.ts'
import { editorStore } from '../../state/editor-store.ts'
import { effectCategory } from '../../state/layers/effect-order.ts'
import { reorderEffectsOnSelection } from '../../state/multi-edit/effect-edits.ts'
import { startDragSession, swallowNextClick } from '../../kit/drag-session.ts'

/** What the drag of an effect needs to know of those in the list. */
export interface StackedEffect {
  id: string
  category: number
}

/**
 * Between which effects a drag would drop: the index of the one that comes after. It stays among the effects of the
 * same category, as path effects, say, always come first.
 */
export function effectDropIndex(
  effects: readonly StackedEffect[],
  middles: readonly number[],
  dragged: ReadonlySet<string>,
  draggedId: string,
  y: number,
): number {
  const below = middles.findIndex((middle) => y < middle)
  let index = below === -1 ? effects.length : below
  const isDragged = (at: number) => effects[at] !== undefined && dragged.has(effects[at].id)
  while (isDragged(index - 1) && isDragged(index)) index--
  const category = effects.find(({ id }) => id === draggedId)?.category ?? 0
  const first = effects.filter((effect) => effect.category < category).length
  const last = first + effects.filter((effect) => effect.category === category).length
  return Math.min(last, Math.max(first, index))
}

export interface EffectDrag {
  draggedId: string
  ids: ReadonlySet<string>
  /** Null before the first move. */
  dropIndex: number | null
}

const DRAG_THRESHOLD_PX = 4

/** Those that have a card: effects that this version doesn't know stay in the stack unseen. */
export function shownEffects({ effects }: Layer): StackedEffect[] {
  const known = effects.filter((effect) => getEffectDefinition(effect))
  return known.map((effect) => ({ id: effect.id, category: effectCategory(effect) }))
}

function commitDrop(layerId: string, { ids, dropIndex, draggedId }: EffectDrag) {
  const layer = findActiveLayer(editorStore.getState().project, layerId)
  if (dropIndex === null || !layer) return
  const shown = shownEffects(layer)
  const moved = shown.filter(({ id }) => ids.has(id)).map(({ id }) => id)
  const place = dropIndex - shown.slice(0, dropIndex).filter(({ id }) => ids.has(id)).length
  if (moved.length === 1 && shown[place]?.id === draggedId) return
  const next = shown.filter(({ id }) => !ids.has(id))[place]
  const others = layer.effects.filter(({ id }) => !ids.has(id))
  reorderEffectsOnSelection(layerId, moved, next ? others.findIndex(({ id }) => id === next.id) : others.length)
}

/** Dragging the headers of effects moves them in the stack, together with the others that are selected. */
export function useEffectReorder(layerId: string, getList: () => HTMLElement) {
  const [drag, setDrag] = useState<EffectDrag | null>(null)
  const stopRef = useRef<(() => void) | null>(null)
  useEffect(() => () => stopRef.current?.(), [])

  function startPress(event: PointerEvent<HTMLElement>, effectId: string) {
    const startY = event.clientY
    let current: EffectDrag | null = null
    let scroller: DragAutoScroller | null = null
    let lastY = startY

    function begin() {
      const { selectedEffectIds, selectEffects } = editorStore.getState()
      if (!selectedEffectIds.includes(effectId)) selectEffects([effectId])
      const selected = editorStore.getState().selectedEffectIds
      current = { draggedId: effectId, ids: new Set(selected), dropIndex: null }
      const container = getList().closest<HTMLElement>('.editor-scroll')
      if (container) scroller = startDragAutoScroll(container, () => follow(lastY), { axes: 'y' })
    }

    function follow(y: number) {
      if (!current) return
      const layer = findActiveLayer(editorStore.getState().project, layerId)
      if (!layer) return
      const rows = [...getList().querySelectorAll('[data-fx-row]')].map((row) => row.getBoundingClientRect())
      const middles = rows.map(({ top, height }) => top + height / 2)
      const dropIndex = effectDropIndex(shownEffects(layer), middles, current.ids, effectId, y)
      if (dropIndex === current.dropIndex) return
      current = { ...current, dropIndex }
      setDrag(current)
    }

    function finish() {
      scroller?.stop()
      stopRef.current = null
      setDrag(null)
    }

    const stopSession = startDragSession({
      move(x, y) {
        lastY = y
        if (!current && Math.abs(y - startY) >= DRAG_THRESHOLD_PX) begin()
        scroller?.update(x, y)
        follow(y)
      },
      drop() {
        if (current) {
          swallowNextClick()
          commitDrop(layerId, current)
        }
        finish()
      },
      cancel: finish,
    })
    stopRef.current = () => {
      stopSession()
      scroller?.stop()
    }
  }

  return { drag, startPress }
}
