import type { Layer } from '../../../../document/records/layer-types.ts'
import { isGradientPaint } from '../../../../document/records/value-predicates.ts'
import type { Gradient, Paint, PaintType, Vec2 } from '../../../../document/records/value-types.ts'
import { editorStore } from '../../../state/editor-store.ts'
import type { PaintSlot } from '../../../state/editor-store-types.ts'
import {
  reversedGradient,
  reverseGradientOnSelection,
  setGradientEndsFromBox,
  setGradientStopsOnSelection,
  setPaintOnSelection,
} from '../../../state/multi-edit/paint-edits.ts'
import { setTextStyleOnSelection } from '../../../state/multi-edit/text-edits.ts'
import { runInUndoBatch } from '../../../state/undo-history.ts'
import { isTextSlot, runPaintKey, selectedTextRange, shownPaint } from '../layer-paint.ts'

type GradientKind = 'linear' | 'radial' | 'path'

export const DEFAULT_STOPS: Gradient = [
  { pos: 0, color: { r: 1, g: 1, b: 1, a: 1 } },
  { pos: 1, color: { r: 0, g: 0, b: 0, a: 1 } },
]

const DEFAULT_ENDS: Readonly<Record<'linear' | 'radial', { start: Vec2; end: Vec2 }>> = {
  linear: { start: { x: 0, y: 0.5 }, end: { x: 1, y: 0.5 } },
  radial: { start: { x: 0.5, y: 0.5 }, end: { x: 1, y: 0.5 } },
}

/** What a slot had before the user tried another kind, for as long as the page lives. */
const recentGradients = new Map<string, Paint>()
const memoryKey = (layerId: string, slot: PaintSlot, kind: PaintType) => `${layerId}:${slot}:${kind}`

/** A gradient of another kind that keeps the colours and, where there are any, the ends of the current one. */
function gradientOfKind(key: string, kind: GradientKind, current: Paint | null): Paint {
  const stops = current && isGradientPaint(current) ? current.stops : undefined
  const remembered = recentGradients.get(key)
  if (remembered) return structuredClone({ ...remembered, ...(stops && { stops }) })
  const paint: Paint = { type: kind, stops: structuredClone(stops ?? DEFAULT_STOPS) }
  if (kind === 'path') return paint
  const hasEnds = current?.type === 'linear' || current?.type === 'radial'
  const { start, end } = DEFAULT_ENDS[kind]
  return { ...paint, start: (hasEnds && current.start) || start, end: (hasEnds && current.end) || end }
}

export function changePaintKind(layer: Layer, slot: PaintSlot, kind: PaintType): void {
  const current = shownPaint(layer, slot)
  if ((current?.type ?? 'solid') === kind) return
  if (current && isGradientPaint(current)) {
    recentGradients.set(memoryKey(layer.id, slot, current.type), structuredClone(current))
  }
  const isGradient = kind !== 'solid' && kind !== 'none'
  const gradient = isGradient ? gradientOfKind(memoryKey(layer.id, slot, kind), kind, current) : null
  const range = isTextSlot(slot) ? selectedTextRange(layer.id) : null
  if (range && isTextSlot(slot)) {
    const paint = gradient ?? { type: kind }
    return editorStore.getState().setTextRangeStyle(layer.id, { [runPaintKey(slot)]: paint }, range)
  }
  runInUndoBatch(() => {
    if (gradient && kind !== 'path') setGradientEndsFromBox(layer.id, slot, gradient)
    else setPaintOnSelection(layer.id, slot, gradient ?? (kind === 'none' ? { type: 'none' } : null))
    // Characters with a paint of their own would hide the new one.
    if (isTextSlot(slot)) setTextStyleOnSelection(layer.id, { [runPaintKey(slot)]: null })
  })
}

export function changePaintStops(layer: Layer, slot: PaintSlot, stops: Gradient): void {
  const current = shownPaint(layer, slot)
  if (!current || !isGradientPaint(current)) return
  const range = isTextSlot(slot) ? selectedTextRange(layer.id) : null
  if (range && isTextSlot(slot)) {
    const paint = structuredClone({ ...current, stops })
    editorStore.getState().setTextRangeStyle(layer.id, { [runPaintKey(slot)]: paint }, range)
  } else setGradientStopsOnSelection(layer.id, slot, { stops: structuredClone(stops) })
}

/** Answers where the stop at `selected` is now. */
export function reversePaint(layer: Layer, slot: PaintSlot, selected: number): number {
  const current = shownPaint(layer, slot)
  if (!current || !isGradientPaint(current)) return selected
  const range = isTextSlot(slot) ? selectedTextRange(layer.id) : null
  if (range && isTextSlot(slot)) {
    const paint = reversedGradient(current)
    editorStore.getState().setTextRangeStyle(layer.id, { [runPaintKey(slot)]: paint }, range)
  } else reverseGradientOnSelection(layer.id, slot)
  return current.type === 'linear' ? selected : Math.max(0, (current.stops?.length ?? 0) - 1 - selected)
}
