import type { Composition } from '../../document/records/document-types.ts'
import type { EffectInstance, Layer } from '../../document/records/layer-types.ts'
import { changeDocument } from './document-commit.ts'
import { findLayer, getActiveComp } from './document-lookups.ts'
import type { EditorStoreState } from './editor-store-types.ts'
import { keepFormulaNames } from './layers/formula-names.ts'
import { plainRecord } from './working-copy.ts'

/** Changes a layer of the active composition in place, as one undo step. Nothing happens when there is no such layer. */
export function changeLayer(
  layerId: string,
  change: (layer: Layer, comp: Composition, draft: EditorStoreState) => void,
): void {
  changeActiveComp((comp, draft) => {
    const layer = findLayer(comp, layerId)
    if (layer) change(layer, comp, draft)
  })
}

/** The same for the active composition itself. */
export function changeActiveComp(change: (comp: Composition, draft: EditorStoreState) => void): void {
  changeDocument((draft) => {
    const comp = getActiveComp(draft.project)
    if (comp) change(comp, draft)
  })
}

/** The same for changes of the names by which formulas find layers, effects and controls. */
export function changeNames(change: (comp: Composition, draft: EditorStoreState) => void): void {
  changeActiveComp((comp, draft) => {
    const before = plainRecord(comp)
    change(comp, draft)
    keepFormulaNames(before, comp)
  })
}

/** The same for an effect of a layer. */
export function changeEffect(layerId: string, effectId: string, change: (effect: EffectInstance) => void): void {
  changeLayer(layerId, (layer) => {
    const effect = layer.effects.find(({ id }) => id === effectId)
    if (effect) change(effect)
  })
}
