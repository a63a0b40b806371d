import { afterEach, beforeEach, expect, it } from 'vitest'
import { createMemoryKeyValueStore, replaceKeyValueStore } from '../../../base/key-value-store.ts'
import {
  attachAssetObjectUrls,
  forgetMediaInMemory,
  readAssetMedia,
  storeAssetMedia,
} from '../../../media/asset-store/asset-media.ts'
import { editorStore } from '../../state/editor-store.ts'
import { actions, openTestComp, testLayer } from '../../state/testing/test-store.ts'
import { startNewProject } from './open-project.ts'
import { clearStartupProject, readStartupProjectInfo, saveStartupProject } from './startup-project.ts'

let restoreStore: () => void
beforeEach(() => (restoreStore = replaceKeyValueStore(createMemoryKeyValueStore())))
afterEach(() => {
  restoreStore()
  forgetMediaInMemory()
})

const project = () => editorStore.getState().project

it('begins each new project with the startup project and its media, which undo can still bring back once both are gone', async () => {
  openTestComp([testLayer('solid', 'A')])
  await storeAssetMedia('logo', new Blob(['picture']))
  const [logo] = await attachAssetObjectUrls([{ id: 'logo', name: 'Logo', type: 'image' }])
  actions.addAsset(logo!)
  await saveStartupProject(project())
  expect(await readStartupProjectInfo()).toMatchObject({ assetCount: 1, compositionCount: 1 })
  forgetMediaInMemory()
  openTestComp([])
  await startNewProject()
  expect(project().compositions[0]!.layers).toMatchObject([{ name: 'A' }])

  actions.removeAsset('logo')
  await saveStartupProject(project())
  await clearStartupProject()
  actions.undo()
  expect(project().assets).toMatchObject([{ name: 'Logo' }])
  expect(await (await readAssetMedia('logo'))?.text()).toBe('picture')
  await startNewProject()
  expect(project().compositions[0]!.layers).toEqual([])
})
