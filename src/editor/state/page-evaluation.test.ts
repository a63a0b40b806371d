import { expect, it } from 'vitest'
import { layerBox } from '../../document/layers/layer-bounds.ts'
import { changeDocument } from './document-commit.ts'
import { editorStore } from './editor-store.ts'
import { followOpenProject } from './page-evaluation.ts'
import { activeComp, layerNamed, openTestComp, testLayer } from './testing/test-store.ts'

it('boxes round hulls know how large the media in them are', () => {
  const hull = testLayer('convexHull', 'hull')
  if (hull.props.type === 'convexHull') {
    hull.props.shape.layerIds = ['photo']
    hull.props.shape.strokeWidth.value = 0
  }
  const unfollow = followOpenProject()
  openTestComp([hull, testLayer('image', 'photo', {}, { assetId: 'asset' })])
  changeDocument(({ project }) => {
    project.assets = [{ id: 'asset', name: 'photo.png', type: 'image', width: 640, height: 360 }]
  })
  expect(layerBox(activeComp(), editorStore.getState().project, layerNamed('hull'), 0).size).toEqual({ x: 640, y: 360 })
  unfollow()
})
