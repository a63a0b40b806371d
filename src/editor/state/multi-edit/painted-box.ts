import { applyAffine2D, invertLayerMatrix } from '../../../document/geometry/affine-2d.ts'
import { sizeOfBounds } from '../../../document/geometry/bounds.ts'
import { layerLocalBounds } from '../../../document/layers/layer-bounds.ts'
import { layerOverlayMapper } from '../../../document/layers/overlay-mapper.ts'
import type { Layer } from '../../../document/records/layer-types.ts'
import type { Vec2 } from '../../../document/records/value-types.ts'
import { getActiveComp } from '../document-lookups.ts'
import { layerGradientBox } from '../layers/layer-paths.ts'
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
  return boxOf(layer, layerGradientBox)
}

/** The same for the gradients of effects, which measure a shape before its path effects. */
export function effectBox(layer: Layer): PaintedBox | null {
  return boxOf(layer, () => null)
}

/** Where `boundsOf` answers null, the box is that of the layer's plain shape. */
function boxOf(layer: Layer, boundsOf: typeof layerGradientBox): PaintedBox | null {
  const { project, currentTime } = getState()
  const comp = getActiveComp(project)
  const plain = comp && layerLocalBounds(comp, project, layer, currentTime)
  if (!plain) return null
  const { matrix } = plain
  const bounds = boundsOf(comp, layer, currentTime)
  const origin = bounds ? { x: bounds.minX, y: bounds.minY } : plain.origin
  const size = bounds ? sizeOfBounds(bounds) : plain.size
  if (size.x <= 1e-6 || size.y <= 1e-6) return null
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
