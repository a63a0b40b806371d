/*
 * Lists the layers that feed a connector or a convex hull and lets the user change them. The
 * layer's type picks a set of texts and rules, and one shared slot list works with either. Slots
 * are read from the store, and each change writes the whole list back to the layer, from where it
 * returns as the new slots. Picking a source is state of the editor store, so this list only
 * starts, shows and cancels it.
 */
import type { Layer } from '../../../document/records/layer-types.ts'
import { useStoreWhenOnScreen } from '../../kit/on-screen.ts'
import { SectionNote } from '../../kit/panel/sections.tsx'
import { findActiveLayer } from '../../state/document-lookups.ts'
import { editorStore } from '../../state/editor-store.ts'
import { canFeedConnector, canFeedHull } from '../../state/layers/hull-candidates.ts'
import { useLayerChoices } from '../../properties/rows/layer-choices.tsx'
import { useSearchMatch } from '../../properties/rows/property-search.ts'
import { LayerSlots } from './layer-slots.tsx'

/**
 * One shared array, so that a layer without sources gives the store hook the same reference each
 * time.
 */
const NO_SLOTS: readonly string[] = []

interface SourceKind {
  noun: string
  exhaustedText: string
  canTake: (layer: Layer, ownId: string) => boolean
  /**
   * Only filled slots count: a connector with the slots 'a' and '' has one source, fewer than 2,
   * so its hint stays.
   */
  minSources: number
  /** Shown as long as there are fewer. */
  hint: string
}

const SOURCE_KINDS: Readonly<Record<'connector' | 'convexHull', SourceKind>> = {
  connector: {
    noun: 'connector layer',
    exhaustedText: 'No other layers left to connect.',
    canTake: canFeedConnector,
    minSources: 2,
    hint: 'Select at least two layers to draw the connector.',
  },
  convexHull: {
    noun: 'hull layer',
    exhaustedText: 'No other shape layers left to wrap.',
    canTake: canFeedHull,
    minSources: 1,
    hint: 'Select at least one shape layer to wrap.',
  },
}

/**
 * Layers of other types are left untouched.
 */
function writeSlots(layerId: string, slots: string[]) {
  editorStore.getState().updateLayer(layerId, ({ props }) => {
    if (props.type === 'connector' || props.type === 'convexHull') props.shape.layerIds = slots
  })
}

const sourcesOf = ({ props }: Layer) =>
  props.type === 'connector' || props.type === 'convexHull' ? (props.shape.layerIds ?? NO_SLOTS) : null

/** The layers that a connector joins or a convex hull wraps. */
export function ShapeSourceList({ layerId }: { layerId: string }) {
  const type = useStoreWhenOnScreen(({ project }) => findActiveLayer(project, layerId)?.props.type)
  // The search hook stands first in the condition so that it runs on every render, whatever the
  // type is.
  if (!useSearchMatch('Layers', 'Sources') || (type !== 'connector' && type !== 'convexHull')) return null
  return <SourceSlots layerId={layerId} kind={SOURCE_KINDS[type]} />
}

function SourceSlots({ layerId, kind }: { layerId: string; kind: SourceKind }) {
  const slots = useStoreWhenOnScreen(({ project }) => {
    const layer = findActiveLayer(project, layerId)
    return (layer && sourcesOf(layer)) ?? NO_SLOTS
  })
  // A pick that carries an effectId is for an effect on this layer, so no slot is marked here.
  const pickedSlot = useStoreWhenOnScreen(({ connectorPick: pick }) =>
    pick?.layerId === layerId && !pick.effectId ? pick.slot : null,
  )
  // The first entry of the choices is dropped, and the slots offer the rest.
  const [, ...choices] = useLayerChoices(({ layers }) => layers.filter((layer) => kind.canTake(layer, layerId)))
  const { startConnectorPick, cancelConnectorPick } = editorStore.getState()
  return (
    <>
      <LayerSlots
        slots={slots}
        noun={kind.noun}
        exhaustedText={kind.exhaustedText}
        choices={choices}
        pickedSlot={pickedSlot}
        onStartPick={(slot) => startConnectorPick(layerId, slot)}
        onCancelPick={cancelConnectorPick}
        onChange={(next) => writeSlots(layerId, next)}
      />
      {slots.filter(Boolean).length < kind.minSources && <SectionNote>{kind.hint}</SectionNote>}
    </>
  )
}
