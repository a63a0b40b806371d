import { applyAffine2D, invertLayerMatrix } from '../../../document/geometry/affine-2d.ts'
import { layerLocalBounds, type LocalBounds } from '../../../document/layers/layer-bounds.ts'
import { layerOverlayMapper } from '../../../document/layers/overlay-mapper.ts'
import type { Layer } from '../../../document/records/layer-types.ts'
import type { Vec2 } from '../../../document/records/value-types.ts'
import { getActiveComp } from '../document-lookups.ts'
import { getState } from '../store-state.ts'

export interface PaintedBox {
  /** In the layer's own pixels. */
  size: Vec2
  toComp: (fraction: Vec2) => Vec2 | null
  toFraction: (point: Vec2) => Vec2 | null
  /** The visible parts of a line through the given fractions. */
  polyline: (fractions: readonly Vec2[]) => Vec2[][]
}

/** The box whose fractions a layer's gradient is placed in; null for one without an area. */
export function paintedBox(layer: Layer): PaintedBox | null {
  const { project, currentTime } = getState()
  const comp = getActiveComp(project)
  const bounds = comp && layerLocalBounds(comp, project, layer, currentTime)
  if (!bounds || bounds.size.x <= 1e-6 || bounds.size.y <= 1e-6) return null
  const { matrix, origin, size }: LocalBounds = bounds
  const mapper = layerOverlayMapper(comp, layer, currentTime, matrix)
  const inverse = invertLayerMatrix(matrix)
  if (!mapper.projected && !inverse) return null
  const toLocal = ({ x, y }: Vec2) => ({ x: origin.x + x * size.x, y: origin.y + y * size.y })
  return {
    size,
    toComp(fraction) {
      const local = toLocal(fraction)
      return mapper.projected ? mapper.toComp(local) : applyAffine2D(matrix, local)
    },
    toFraction(point) {
      const local = mapper.projected ? mapper.toLocal(point) : applyAffine2D(inverse!, point)
      return local && { x: (local.x - origin.x) / size.x, y: (local.y - origin.y) / size.y }
    },
    polyline: (fractions) => mapper.polyline(fractions.map(toLocal)),
  }
}
