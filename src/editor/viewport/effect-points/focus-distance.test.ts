import { expect, it } from 'vitest'
import { staticProperty } from '../../../document/layers/layer-factory.ts'
import type { Layer } from '../../../document/records/layer-types.ts'
import { editorStore } from '../../state/editor-store.ts'
import { activeComp, layerNamed, openTestComp, testLayer } from '../../state/testing/test-store.ts'
import { focusDistanceAt } from './focus-distance.ts'

/** Such a camera sees the plane of the composition from here. */
const FAR = (50 * 1000) / 36

function wall(id: string, x: number, z: number, members: Partial<Layer> = {}): Layer {
  const layer = testLayer('solid', id, { threeD: true, ...members })
  if (layer.props.type === 'solid') layer.props.solid.size = { x: 200, y: 200 }
  return { ...layer, transform: { ...layer.transform, position: staticProperty({ x, y: 500, z }) } }
}

it('focuses on the foremost layer in space, else on the plane of the composition', () => {
  openTestComp([
    testLayer('camera', 'camera'),
    wall('behind', 500, 400),
    wall('before', 500, -300),
    wall('hidden', 500, -600, { visible: false }),
    testLayer('solid', 'flat'),
    wall('passed', 500, -FAR - 100),
  ])
  const { project } = editorStore.getState()
  const at = (x: number, y = 500, camera = 'camera') =>
    focusDistanceAt(activeComp(), project, layerNamed(camera), 0, { x, y })
  expect(at(500)).toBeCloseTo(FAR - 300)
  expect(at(500, 900)).toBeCloseTo(FAR)
  expect(at(500, 500, 'flat')).toBeNull()
})
