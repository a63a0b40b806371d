import { afterEach, beforeEach, expect, it } from 'vitest'
import { createMemoryKeyValueStore, replaceKeyValueStore } from '../../../base/key-value-store.ts'
import { createFakeDesktopBridge } from '../../../bridge/testing/fake-desktop-bridge.ts'
import {
  attachAssetObjectUrls,
  deleteAssetMedia,
  forgetMediaInMemory,
  readAssetMedia,
  storeAssetMedia,
} from '../../../media/asset-store/asset-media.ts'
import { replaceStoredMedia, restoreReplacedMedia } from '../../../media/asset-store/replaced-media.ts'
import { editorStore } from '../../state/editor-store.ts'
import { actions, openTestComp, testLayer } from '../../state/testing/test-store.ts'
import { decodeProjectFile, encodeProjectFile } from '../project-file/project-payload.ts'
import { startNewProject } from './open-project.ts'
import {
  clearStartupProject,
  openStartupProject,
  readStartupProjectInfo,
  saveStartupProject,
} from './startup-project.ts'

let restoreStore: () => void
beforeEach(() => (restoreStore = replaceKeyValueStore(createMemoryKeyValueStore())))
afterEach(() => {
  restoreStore()
  forgetMediaInMemory()
  globalThis.quorvel = undefined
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

  const { id } = project().assets[0]!
  actions.removeAsset(id)
  await saveStartupProject(project())
  await clearStartupProject()
  actions.undo()
  expect(project().assets).toMatchObject([{ name: 'Logo' }])
  expect(await (await readAssetMedia(id))?.text()).toBe('picture')
  await startNewProject()
  expect(project().compositions[0]!.layers).toEqual([])
})

it('begins a project without the guides of the one before, which began with it too', async () => {
  await saveStartupProject(project())
  await startNewProject()
  actions.addGuide(project().activeCompId, 'x', 40)
  await startNewProject()
  expect(editorStore.getState().guides[project().activeCompId]).toEqual([])
})

it('leaves the media of a project alone that began with it and is read at the same time, and needs no file that is gone', async () => {
  globalThis.quorvel = createFakeDesktopBridge().bridge
  await storeAssetMedia('logo', new Blob(['picture']))
  const [logo] = await attachAssetObjectUrls([
    { id: 'logo', name: 'Logo', type: 'image', filePath: '/Downloads/logo.png' },
  ])
  openTestComp([])
  actions.addAsset(logo!)
  await saveStartupProject(project())
  await startNewProject()
  // Other media were put in their place, and that was undone.
  await replaceStoredMedia(project().assets[0]!, new Blob(['other']), 'other', true)
  await restoreReplacedMedia(project().assets)
  const file = await encodeProjectFile(project(), { filePath: '/jobs/a.qvel' })
  await deleteAssetMedia(project().assets[0]!.id)
  const opened = await decodeProjectFile(file, { filePath: '/jobs/a.qvel' })
  await openStartupProject()
  expect(await (await fetch(opened.assets[0]!.objectUrl!)).text()).toBe('picture')
})
