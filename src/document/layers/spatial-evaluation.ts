import {
  setEvaluation3DHooks,
  setLayerPointConverter,
  setPointLinkConverter,
  setTrackPointReader,
} from '../evaluation/evaluation-context.ts'
import { trackPointAt } from '../evaluation/tracker-samples.ts'
import { activeCameraLayer } from './camera-settings.ts'
import { cameraLayerView, compCameraView, layerWorldMatrix } from './layer-matrices.ts'
import { parentWorldMatrixOf } from './layer-placement.ts'
import { convertLayerPoint, convertLinkedPoint } from './point-links.ts'

/**
 * Lets links and formulas ask where layers, tracked points and cameras are. Evaluation can't import that itself,
 * because places are evaluated, too. Each thread calls this once, before it evaluates a document.
 */
export function installSpatialEvaluation(): void {
  setPointLinkConverter(convertLinkedPoint)
  setLayerPointConverter(convertLayerPoint)
  setTrackPointReader(trackPointAt)
  setEvaluation3DHooks({
    worldMatrix: (comp, layer, t) => layerWorldMatrix(comp, layer, t, null, true),
    parentWorldMatrix: parentWorldMatrixOf,
    cameraView: (comp, cameraLayer, t) =>
      cameraLayer ? cameraLayerView(comp, cameraLayer, t) : compCameraView(comp, t),
    activeCameraLayer,
  })
}
