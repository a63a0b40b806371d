import { Matrix4, type Quaternion, Vector3 } from 'three'
import { interpolateKeyframes } from '../../../document/evaluation/keyframe-interpolation.ts'
import { viewMatrixFromWorld } from '../../../document/geometry/camera-projection.ts'
import {
  eulerXYZToMat4,
  invertMat4,
  mat4ToEulerXYZ,
  multiplyMat4,
  transformVector3,
} from '../../../document/geometry/matrix-math.ts'
import { withZ } from '../../../document/geometry/vectors.ts'
import { parentWorldMatrixOf } from '../../../document/layers/layer-placement.ts'
import type { Composition } from '../../../document/records/document-types.ts'
import type { Layer } from '../../../document/records/layer-types.ts'
import type { PropertyWrite } from '../../state/actions/property-values.ts'
import { rootMatrix, SCENE_TO_CAMERA_FLIP, toMat4, UNITS_PER_PIXEL } from './scene/scene-space.ts'

/**
 * What brings a camera layer to a place in the scene; nothing when it can't stand there. Its own rotations stay, the
 * orientation does the rest. Only keyframes count: a wiggle that was written into the value would be added once more.
 */
export function cameraPoseEdits(
  comp: Composition,
  { layer, time }: { layer: Layer; time: number },
  eye: Vector3,
  quaternion: Quaternion,
): PropertyWrite[] {
  const fromParent = invertMat4(parentWorldMatrixOf(comp, layer, time, false))
  if (!fromParent) return []
  const inScene = new Matrix4().compose(eye, quaternion, new Vector3().setScalar(UNITS_PER_PIXEL))
  const local = multiplyMat4(
    fromParent,
    toMat4(rootMatrix(comp).invert().multiply(inScene).multiply(SCENE_TO_CAMERA_FLIP)),
  )
  // As its view is made: a mirrored parent doesn't turn a camera over.
  const rotation = invertMat4(viewMatrixFromWorld(local))!

  const { transform } = layer
  const ownTurns = eulerXYZToMat4({
    x: transform.xRotation ? interpolateKeyframes(transform.xRotation, time) : 0,
    y: transform.yRotation ? interpolateKeyframes(transform.yRotation, time) : 0,
    z: interpolateKeyframes(transform.rotation, time),
  })
  // The eye is the layer's origin, while its position is the place of its anchor.
  const anchor = new Vector3().copy(withZ(interpolateKeyframes(transform.anchor, time), 0))
  anchor.multiply(withZ(interpolateKeyframes(transform.scale, time), 100)).divideScalar(100)
  const { x, y, z } = new Vector3().fromArray(local, 12).add(transformVector3(rotation, anchor))
  if (!Number.isFinite(x + y + z)) return []
  return [
    { id: layer.id, path: 'transform.position', value: { x, y, z } },
    {
      id: layer.id,
      path: 'transform.orientation',
      value: mat4ToEulerXYZ(multiplyMat4(rotation, invertMat4(ownTurns)!)),
    },
  ]
}
