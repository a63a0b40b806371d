import { interpolateKeyframes } from '../../../document/evaluation/keyframe-interpolation.ts'
import type { EffectInstance, Layer } from '../../../document/records/layer-types.ts'
import type { Paint, Vec2 } from '../../../document/records/value-types.ts'
import { isVector } from '../../../document/geometry/vectors.ts'
import { isTextSlot, runPaintKey, selectedTextRange, shownPaint } from '../../properties/color/layer-paint.ts'
import { findActiveLayer } from '../../state/document-lookups.ts'
import type { PaintSlot } from '../../state/editor-store-types.ts'
import { editorStore } from '../../state/editor-store.ts'
import { setGradientEndsOnSelection } from '../../state/multi-edit/paint-edits.ts'
import { effectBox, type PaintedBox, paintedBox } from '../../state/multi-edit/painted-box.ts'
import { setPropertyOnSelection } from '../../state/multi-edit/property-edits.ts'

/** Of a gradient, in the composition. */
interface GradientEnds {
  start: Vec2
  end: Vec2
}

/** The gradient that the paint editor has, as it lies on its layer. */
export interface EditedGradient {
  isRadial: boolean
  /** Without handles while its effect is disabled. */
  isDrawn: boolean
  /** As fractions of the box. */
  start: Vec2
  end: Vec2
  box: PaintedBox
  /** Moves the ends; a place that the layer can't be reached at is left out. */
  write: (ends: GradientEnds) => void
}

const DEFAULT_START: Vec2 = { x: 0, y: 0.5 }
const DEFAULT_END: Vec2 = { x: 1, y: 0.5 }

/** Null while a plain colour or something without a box is edited. */
export function editedGradient(): EditedGradient | null {
  const { colorEditor, project } = editorStore.getState()
  const layer = colorEditor && 'layerId' in colorEditor && findActiveLayer(project, colorEditor.layerId)
  if (!layer) return null
  if ('prop' in colorEditor) {
    const box = colorEditor.solidOnly ? null : paintedBox(layer)
    return box && slotGradient(layer, colorEditor.prop, box)
  }
  const effect = layer.effects.find(({ id }) => id === colorEditor.paintFx)
  const box = effect ? effectBox(layer) : null
  return effect && box ? effectGradient(layer, effect, box) : null
}

/** The ends as fractions; null where the layer isn't seen. */
function fractionsOf(box: PaintedBox, ends: GradientEnds): GradientEnds | null {
  const [start, end] = [box.toFraction(ends.start), box.toFraction(ends.end)]
  return start && end && { start, end }
}

function slotGradient(layer: Layer, slot: PaintSlot, box: PaintedBox): EditedGradient | null {
  const paint = shownPaint(layer, slot)
  if (paint?.type !== 'linear' && paint?.type !== 'radial') return null
  const { start = DEFAULT_START, end = DEFAULT_END } = paint
  return {
    ...{ start, end, box, isDrawn: true },
    isRadial: paint.type === 'radial',
    write(ends) {
      const fractions = fractionsOf(box, ends)
      if (fractions) writePaint(layer, slot, { ...paint, ...fractions }, ends)
    },
  }
}

function writePaint(layer: Layer, slot: PaintSlot, paint: Paint, { start, end }: GradientEnds) {
  const range = isTextSlot(slot) && selectedTextRange(layer.id)
  if (range) editorStore.getState().setTextRangeStyle(layer.id, { [runPaintKey(slot)]: paint }, range)
  else setGradientEndsOnSelection(layer.id, slot, paint, start, end)
}

function effectGradient(layer: Layer, effect: EffectInstance, box: PaintedBox): EditedGradient | null {
  const time = editorStore.getState().currentTime
  const valueOf = (id: string) => effect.params[id] && interpolateKeyframes(effect.params[id], time)
  const kind = Math.round(Number(valueOf('fillType')))
  if (effect.effectId !== 'fill' || (kind !== 1 && kind !== 2)) return null
  const [start, end] = [valueOf('start'), valueOf('end')]
  return {
    isRadial: kind === 2,
    isDrawn: effect.enabled,
    start: isVector(start) ? start : DEFAULT_START,
    end: isVector(end) ? end : DEFAULT_END,
    box,
    write(ends) {
      const fractions = fractionsOf(box, ends)
      if (!fractions) return
      setPropertyOnSelection(layer.id, `effects.${effect.id}.start`, fractions.start, time, { interactive: true })
      setPropertyOnSelection(layer.id, `effects.${effect.id}.end`, fractions.end, time, { interactive: true })
    },
  }
}
