import { applyAffine2D, invertAffine2D } from '../../../document/geometry/affine-2d.ts'
import { withXY } from '../../../document/geometry/vectors.ts'
import type { LayerBox } from '../../../document/layers/layer-bounds.ts'
import { readTransform } from '../../../document/layers/transform-values.ts'
import { withoutCarried } from '../../../document/records/layer-lookup.ts'
import type { Vec2 } from '../../../document/records/value-types.ts'
import { writeProperties } from '../../state/write-properties.ts'
import { type BoxDrag, type DragScene, layersDraggedWith, type PointerSample } from '../drawing/box-drag.ts'
import type { BoxHandle } from './shown-boxes.ts'

/** From the composition into the layer as it is now; null when the layer has no area. */
export function layerSpaceOf({ plane, matrix }: LayerBox): ((point: Vec2) => Vec2 | null) | null {
  if (plane) return (point) => plane.toLocal(point)
  const inverse = invertAffine2D(matrix)
  return inverse && ((point) => applyAffine2D(inverse, point))
}

/** How much the pointer has stretched the way from the anchor point, along one axis. */
function stretch(start: number, anchor: number, now: number): number {
  const before = start - anchor
  return Math.abs(before) > 0.001 ? (now - anchor) / before : 1
}

/** Shift keeps the proportions: a corner goes by its larger factor, a side takes the other one along. */
function inProportion({ x, y }: Vec2, handle: BoxHandle): Vec2 {
  const factor = handle.y === 0 ? x : handle.x === 0 ? y : Math.abs(x) >= Math.abs(y) ? x : y
  return { x: factor, y: factor }
}

/** Scales the selected layers, each about its own anchor point, by what a handle of one of them is dragged. */
export function createScaleDrag(scene: DragScene, box: LayerBox, handle: BoxHandle, start: Vec2): BoxDrag | null {
  const { comp, time } = scene
  const toLocal = layerSpaceOf(box)
  const from = toLocal?.(start)
  const layers = withoutCarried(comp, layersDraggedWith(scene, box.layer.id))
  if (!from || layers.length === 0) return null
  const anchor = readTransform(comp, box.layer, box.layer.transform.anchor, 'anchor', time, false)
  const scales = layers.map((layer) => ({
    id: layer.id,
    scale: readTransform(comp, layer, layer.transform.scale, 'scale', time, false),
  }))

  function factors({ point, shiftKey }: PointerSample): Vec2 | null {
    const now = toLocal!(point)
    if (!now || !from) return null
    const free = {
      x: handle.x === 0 ? 1 : stretch(from.x, anchor.x, now.x),
      y: handle.y === 0 ? 1 : stretch(from.y, anchor.y, now.y),
    }
    return shiftKey ? inProportion(free, handle) : free
  }

  return {
    threshold: 0,
    update(pointer) {
      const by = factors(pointer)
      if (!by) return {}
      writeProperties(
        scales.map(({ id, scale }) => ({
          id,
          path: 'transform.scale',
          value: withXY(scale, scale.x * by.x, scale.y * by.y),
        })),
        time,
      )
      return {}
    },
  }
}
