import { expect, it } from 'vitest'
import { staticProperty } from '../../../document/layers/layer-factory.ts'
import { cameraLayerView } from '../../../document/layers/layer-matrices.ts'
import { writeProperties } from '../../state/write-properties.ts'
import { activeComp, layerNamed, openTestComp, testLayer } from '../../state/testing/test-store.ts'
import { cameraPoseEdits } from './camera-pose-edits.ts'
import { cameraPoseInScene } from './scene/scene-space.ts'

it.each([
  [100, 100, 100],
  [-100, 100, 100],
  [100, -100, 100],
  [100, 100, -100],
])('leaves a camera that is put where it is as it looks, on a rig of the scale %d, %d, %d', (x, y, z) => {
  const camera = testLayer('camera', 'camera', { parentId: 'rig' })
  camera.transform.position = staticProperty({ x: 50, y: 20, z: -900 })
  camera.transform.orientation = staticProperty({ x: 10, y: 30, z: 5 })
  const rig = testLayer('shape', 'rig', { isNull: true, threeD: true })
  rig.transform.scale = staticProperty({ x, y, z })
  rig.transform.rotation = staticProperty(30)
  openTestComp([camera, rig])
  const view = () => cameraLayerView(activeComp(), layerNamed('camera'), 0)
  const before = view()
  const { position, quaternion } = cameraPoseInScene(activeComp(), before)!
  writeProperties(cameraPoseEdits(activeComp(), { layer: layerNamed('camera'), time: 0 }, position, quaternion), 0)
  expect(view().view).toEqual(before.view.map((value) => expect.closeTo(value, 3)))
})
