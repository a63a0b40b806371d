import type { BlendMode } from '../../../document/records/layer-types.ts'
import { isLayerLockedInComp } from '../../../document/records/solo-and-lock.ts'
import { changeDocument } from '../document-commit.ts'
import { findComp, findLayer, getActiveComp, getMarkerList } from '../document-lookups.ts'
import type { MarkerTarget } from '../editor-store-types.ts'
import { changeLayer, changeNames } from '../layer-change.ts'
import { clampName } from '../names.ts'
import { resetShapeProps } from '../properties/default-values.ts'
import { getState } from '../store-state.ts'
import { addLayer } from './layer-creation.ts'
import { propertyValueActions } from './property-values.ts'

interface LayerAttributeActions {
  /** Answers the camera's id. */
  addCameraLayer: () => string
  setLayerBlendMode: (layerId: string, mode: BlendMode) => void
  setLayerLabelColor: (layerId: string, color: string) => void
  renameLayer: (layerId: string, name: string) => void
  /** Gives a shape the look of a new one of its kind. */
  resetShape: (layerId: string) => void
  removeMarker: (target: MarkerTarget, markerId: string) => void
  clearMarkers: (target: MarkerTarget) => void
}

/** Markers of locked layers stay as they are. */
export function canEditMarkers(target: MarkerTarget): boolean {
  const { project } = getState()
  if (target.kind === 'comp') return findComp(project, target.compId) !== null
  const comp = getActiveComp(project)
  const layer = findLayer(comp, target.layerId)
  return layer !== null && !isLayerLockedInComp(layer, comp)
}

function removeMarkers(target: MarkerTarget, isRemoved: (markerId: string) => boolean) {
  if (!canEditMarkers(target)) return
  changeDocument(({ project }) => {
    const markers = getMarkerList(project, target)
    for (let index = (markers?.length ?? 0) - 1; index >= 0; index--) {
      if (isRemoved(markers![index]!.id)) markers!.splice(index, 1)
    }
  })
}

export const layerAttributeActions: LayerAttributeActions = {
  addCameraLayer: () => addLayer('camera'),
  setLayerBlendMode: (layerId, mode) =>
    propertyValueActions.setPropertyValue(layerId, 'blendMode', mode, getState().currentTime),
  setLayerLabelColor: (layerId, color) =>
    changeLayer(layerId, (layer) => {
      layer.labelColor = color
    }),
  renameLayer: (layerId, name) =>
    changeNames((comp) => {
      const layer = findLayer(comp, layerId)
      if (layer) layer.name = clampName(name)
    }),
  resetShape: (layerId) => changeLayer(layerId, (layer, comp) => void resetShapeProps(layer, comp)),
  removeMarker: (target, markerId) => removeMarkers(target, (id) => id === markerId),
  clearMarkers: (target) => removeMarkers(target, () => true),
}
