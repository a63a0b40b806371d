import type { Composition } from '../../document/records/document-types.ts'
import type { Layer } from '../../document/records/layer-types.ts'
import { changeDocument } from './document-commit.ts'
import { findLayer, getActiveComp } from './document-lookups.ts'
import type { EditorStoreState } from './editor-store-types.ts'

/** Changes a layer of the active composition in place, as one undo step. Nothing happens when there is no such layer. */
export function changeLayer(
  layerId: string,
  change: (layer: Layer, comp: Composition, draft: EditorStoreState) => void,
): void {
  changeDocument((draft) => {
    const comp = getActiveComp(draft.project)
    const layer = findLayer(comp, layerId)
    if (comp && layer) change(layer, comp, draft)
  })
}
