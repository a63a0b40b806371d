import type { Layer } from '../../../document/records/layer-types.ts'
import { applySoloSwitches, canSolo } from '../../../document/records/solo-and-lock.ts'
import { findActiveLayer, findLayer, getActiveComp, wouldMatteCycle } from '../document-lookups.ts'
import { changeLayer } from '../layer-change.ts'
import { rememberTextBaseStyle, TEXT_BASE_STYLE_KEYS, textBaseStyleOf } from '../new-layer-styles.ts'
import { isSameValue } from '../../../base/same-value.ts'
import { dropLockedFromSelection } from '../selection-cleanup.ts'
import { applyUpdater, getState } from '../store-state.ts'
import { isRecordingSuppressed } from '../undo-history.ts'

interface LayerUpdateActions {
  /** `mutate` changes a working copy of the layer; everything that hangs on its members follows. */
  updateLayer: (layerId: string, mutate: (layer: Layer) => void) => void
}

/** The next text layer takes over what was chosen here. */
function rememberTextChoices(before: Layer, after: Layer) {
  if (before.props.type !== 'text' || after.props.type !== 'text' || isRecordingSuppressed()) return
  const [old, next] = [textBaseStyleOf(before.props.text), textBaseStyleOf(after.props.text)]
  for (const key of TEXT_BASE_STYLE_KEYS) {
    if (!isSameValue(old[key], next[key])) rememberTextBaseStyle(key, next[key] ?? null)
  }
}

function hasBrokenMatte(before: Layer, { id, matteLayerId }: Layer): boolean {
  const comp = getActiveComp(getState().project)!
  if (!matteLayerId || matteLayerId === before.matteLayerId) return false
  return !findLayer(comp, matteLayerId) || wouldMatteCycle(comp, id, matteLayerId)
}

export function updateLayer(layerId: string, mutate: (layer: Layer) => void): void {
  const before = findActiveLayer(getState().project, layerId)
  const after = before && applyUpdater(before, mutate)
  if (!after || after === before || hasBrokenMatte(before, after)) return
  changeLayer(layerId, (layer, _, draft) => {
    for (const key of Object.keys(before)) if (!Object.hasOwn(after, key)) delete layer[key as keyof Layer]
    Object.assign(layer, after)
    if (layer.solo && !before.solo && !canSolo(after, draft.project.assets)) layer.solo = false
    if (layer.solo !== before.solo) applySoloSwitches(layer)
    if (layer.solo !== before.solo || layer.locked !== before.locked) dropLockedFromSelection(draft)
  })
  rememberTextChoices(before, after)
}

export const layerUpdateActions: LayerUpdateActions = { updateLayer }
