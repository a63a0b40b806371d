/*
 * Edits a list of layer slots that belongs to one effect, either the instance layers or the
 * collision layers, told apart by the parameter's id. The slots are read from the effect in the
 * project, and a changed list goes back through writeSlots as a whole. A slot can also be filled
 * by a connector pick, whose state is in the editor store, so this component starts and cancels
 * picks there and marks the slot that is waiting.
 */
import { isSameValue } from '../../../base/same-value.ts'
import {
  canFillSlot,
  layerSlotValues,
  setLayerSlots,
  type LayerSlotBase,
} from '../../../document/effects/layer-slots.ts'
import type { Layer } from '../../../document/records/layer-types.ts'
import { useStoreWhenOnScreen } from '../../kit/on-screen.ts'
import { useLayerChoices } from '../../properties/rows/layer-choices.tsx'
import { RowLine } from '../../properties/rows/row-line.tsx'
import { findActiveLayer } from '../../state/document-lookups.ts'
import { editorStore } from '../../state/editor-store.ts'
import { LayerSlots } from '../layer-kinds/layer-slots.tsx'
import type { ParameterProps } from './parameter-row.tsx'

/**
 * Keyed by slot base, which is the parameter's id. A parameter with another id would find no texts
 * here, and the destructuring in LayerSlotList would throw.
 */
const TEXTS = {
  instanceLayer: {
    title: 'Instance Layers',
    noun: 'instance layer',
    exhaustedText: 'Choose an available layer in each slot before adding another.',
  },
  collisionLayer: {
    title: 'Collision Layers',
    noun: 'collision layer',
    exhaustedText: 'No other shape or footage layers left to collide with.',
  },
}

const effectOf = (layer: Layer | null, fxId: string) => layer?.effects.find(({ id }) => id === fxId)

/**
 * Replaces the whole list in one layer update. A pick waiting on this effect is cancelled first,
 * whichever of its lists it belongs to, while picks for other effects go on.
 */
function writeSlots({ layerId, fxId }: ParameterProps, base: LayerSlotBase, slots: readonly string[]) {
  const { connectorPick, cancelConnectorPick, updateLayer } = editorStore.getState()
  // The slot that a pick would fill may be another one by now.
  if (connectorPick?.layerId === layerId && connectorPick.effectId === fxId) cancelConnectorPick()
  // The effect is looked up again inside the update, so a removed or locked one is left unchanged.
  updateLayer(layerId, (layer) => {
    const effect = effectOf(layer, fxId)
    if (effect && !effect.locked) setLayerSlots(effect, slots, base)
  })
}

/** The layers that particles are drawn as, or collide with. */
export function LayerSlotList(props: ParameterProps) {
  const { layerId, fxId, param, disabled } = props
  const base = param.id as LayerSlotBase
  // Without an effect the selector returns a new empty array on each run, which is why isSameValue
  // is passed as the comparison.
  const slots = useStoreWhenOnScreen(
    ({ project }) => {
      const effect = effectOf(findActiveLayer(project, layerId), fxId)
      return effect ? layerSlotValues(effect, base) : []
    },
    false,
    isSameValue,
  )
  // The base is compared too, because a particle emitter has both lists and slot 0 of one is not
  // slot 0 of the other.
  const pickedSlot = useStoreWhenOnScreen(({ connectorPick: pick }) =>
    pick?.effectId === fxId && pick.layerId === layerId && pick.slotBase === base ? pick.slot : null,
  )
  // The first entry that useLayerChoices returns is dropped, and the layer that carries the effect
  // cannot be chosen for its own slots.
  const [, ...choices] = useLayerChoices(({ layers }) =>
    layers.filter((layer) => layer.id !== layerId && canFillSlot(layer, base)),
  )
  const { startConnectorPick, cancelConnectorPick } = editorStore.getState()
  const { title, ...texts } = TEXTS[base]
  return (
    <div role="group" aria-label={title}>
      <RowLine label={title} title={param.tooltip} disabled={disabled} />
      <LayerSlots
        {...{ ...texts, slots, choices, pickedSlot, disabled }}
        isOfEffect
        onStartPick={(slot) => startConnectorPick(layerId, slot, fxId, base)}
        onCancelPick={cancelConnectorPick}
        onChange={(next) => writeSlots(props, base, next)}
      />
    </div>
  )
}
