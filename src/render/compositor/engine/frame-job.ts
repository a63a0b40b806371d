import type { CameraView } from '../../../document/records/geometry-types.ts'
import type { LayerFrame, LayerState } from '../../content/raster/layer-job.ts'

/** What the layers of one frame share while they are drawn. */
export interface FrameJob {
  readonly frame: LayerFrame
  /** By `layerKey`. */
  readonly states: ReadonlyMap<string, LayerState>
  readonly camera: () => CameraView
}
