import { cameraFacingSign } from '../../../document/layers/gizmo-frame.ts'
import type { LayerBox } from '../../../document/layers/layer-bounds.ts'
import { parentWorldMatrixOf } from '../../../document/layers/layer-placement.ts'
import { readTransform } from '../../../document/layers/transform-values.ts'
import { withoutCarried } from '../../../document/records/layer-lookup.ts'
import type { Layer } from '../../../document/records/layer-types.ts'
import { isLayer3D } from '../../../document/records/three-d-switch.ts'
import type { Vec2 } from '../../../document/records/value-types.ts'
import { writeProperties } from '../../state/write-properties.ts'
import { type BoxDrag, type DragScene, layersDraggedWith } from '../drawing/box-drag.ts'
import { handedness } from '../gizmo/dragged-layer.ts'
import { rotateCursor } from './box-cursors.ts'

const STEP = 15

/** -1 for a layer that is seen from behind or in a mirrored parent, where its rotation goes the other way round. */
function turningSign({ comp, time }: DragScene, layer: Layer): number {
  const facing = isLayer3D(layer) ? cameraFacingSign(comp, layer, time) : 1
  return facing * handedness(parentWorldMatrixOf(comp, layer, time))
}

/** Turns the selected layers, each about its own anchor point, as the pointer goes round that of the grabbed one. */
export function createRotateDrag(scene: DragScene, box: LayerBox, cornerAngle: number, start: Vec2): BoxDrag | null {
  const { comp, time } = scene
  const pivot = box.anchorComp
  const angleOf = ({ x, y }: Vec2) => Math.atan2(y - pivot.y, x - pivot.x)
  const layers = withoutCarried(comp, layersDraggedWith(scene, box.layer.id)).map((layer) => ({
    id: layer.id,
    rotation: readTransform(comp, layer, layer.transform.rotation, 'rotation', time, false),
    sign: turningSign(scene, layer),
  }))
  const [first] = layers
  if (!first) return null
  let last = angleOf(start)
  let swept = 0
  return {
    threshold: 0,
    update({ point, shiftKey }) {
      const angle = angleOf(point)
      swept += (Math.atan2(Math.sin(angle - last), Math.cos(angle - last)) * 180) / Math.PI
      last = angle
      const turned = (rotation: number, sign: number) => {
        const free = rotation + swept * sign
        return shiftKey ? Math.round(free / STEP) * STEP : free
      }
      writeProperties(
        layers.map(({ id, rotation, sign }) => ({
          id,
          path: 'transform.rotation',
          value: turned(rotation, sign),
        })),
        time,
      )
      const shown = (turned(first.rotation, first.sign) - first.rotation) * first.sign
      return { cursor: rotateCursor(cornerAngle + shown) }
    },
  }
}
