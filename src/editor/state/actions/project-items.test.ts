import { beforeEach, expect, it } from 'vitest'
import { generateId } from '../../../base/ids.ts'
import { createComposition, staticProperty } from '../../../document/layers/layer-factory.ts'
import { composeLayerMatrix2D } from '../../../document/layers/layer-matrices.ts'
import type { Asset, Composition, Project } from '../../../document/records/document-types.ts'
import type { CameraTrack } from '../../../document/records/tracking-types.ts'
import { editorStore } from '../editor-store.ts'
import { addLate } from '../late-edits.ts'
import { beginUndoBatch, endUndoBatch, markHistory } from '../undo-history.ts'
import { actions, activeComp, layerNamed, layerNames, openTestComp, testLayer } from '../testing/test-store.ts'

const clip: Asset = { id: 'clip', name: 'clip', type: 'video', duration: 6 }
const project = (): Project => editorStore.getState().project
const folderNames = () => project().folders?.map(({ name }) => name)
const compNames = () => project().compositions.map(({ name }) => name)

function beginImport() {
  const place = markHistory()
  return (item: Asset | Composition) =>
    addLate(() => ('layers' in item ? actions.addComposition(item) : actions.addAsset(item)), place)
}

beforeEach(() => {
  const video = testLayer('video', 'video', {}, { assetId: 'clip' })
  video.transform.rotation = staticProperty(45)
  openTestComp([video, testLayer('shape', 'child', { parentId: 'video' }), testLayer('shape', 'matte')], {
    name: 'Comp 1',
  })
  actions.addAsset(clip)
})

it('removes a medium with its layers, whose children stay in place', () => {
  const matrix = () => composeLayerMatrix2D(activeComp(), layerNamed('child'), 0, new Set(['child']))
  const before = matrix()
  actions.removeAsset('clip')
  expect([layerNames(), project().assets]).toEqual([['child', 'matte'], []])
  matrix().forEach((value, index) => expect(value).toBeCloseTo(before[index]!))
  actions.undo()
  expect(layerNames()).toHaveLength(3)
})

it('keeps tracked points and a solved camera on their pictures when a sequence runs at another rate', () => {
  actions.addAsset({ ...clip, id: 'frames', sequence: { fps: 12, sizes: Array(48).fill(1), mime: 'image/png' } })
  const id = actions.addLayer('video', { assetId: 'frames', assetDuration: 4 })
  const tracker = actions.addTracker(id, { x: 1, y: 1 })
  actions.writeTrackerSamples(id, tracker, { 10: { x: 5, y: 5, ok: true } })
  const solved = actions.addLayer('video', { assetId: 'frames', assetDuration: 4 })
  actions.setCameraTrack(solved, { fps: 12, size: [1, 1] } as CameraTrack)
  actions.setSequenceFps('frames', 24)
  expect(layerNamed(solved).props).toMatchObject({ video: { tracking: { camera: { fps: 24 } } } })
  expect(project().assets[1]).toMatchObject({ duration: 2, sequence: { fps: 24 } })
  expect(layerNamed(id)).toMatchObject({ outPoint: 2, props: { video: { tracking: { fps: 24 } } } })
  expect(layerNamed(id).props).toMatchObject({ video: { tracking: { trackers: [{ samples: { 10: { x: 5 } } }] } } })
  // Files that are read again may bring the rate of an earlier undo step.
  actions.replaceAsset('frames', { sequence: { fps: 12, sizes: [1], mime: 'image/png', dir: '/', files: ['1.png'] } })
  expect(project().assets[1]?.sequence).toMatchObject({ fps: 24, sizes: [1] })
  actions.setSequenceFps('frames', 0)
  expect(project().assets[1]?.sequence?.fps).toBe(1)
})

it('undoes edits one by one while an import goes on, and the import as a whole', () => {
  const assetIds = () => project().assets.map(({ id }) => id)
  const poster = createComposition({ name: 'Poster' })
  const add = beginImport()
  const picture = (id: string): Asset => ({ id, name: id, type: 'image' })
  actions.renameComp('comp', 'First')
  add(picture('a'))
  beginUndoBatch()
  actions.renameComp('comp', 'Second')
  add(picture('b'))
  endUndoBatch()
  actions.undo()
  add(poster)
  expect([compNames(), assetIds()]).toEqual([
    ['First', 'Poster'],
    ['clip', 'a', 'b'],
  ])
  actions.redo()
  expect(compNames()).toEqual(['Second', 'Poster'])
  actions.undo()
  actions.undo()
  expect([compNames(), assetIds()]).toEqual([
    ['Comp 1', 'Poster'],
    ['clip', 'a', 'b'],
  ])
  actions.undo()
  expect([compNames(), assetIds()]).toEqual([['Comp 1'], ['clip']])
})

it('loses no edit when an import joins a full history that is then undone and redone', () => {
  const add = beginImport()
  for (let step = 1; step <= 60; step++) actions.renameComp('comp', `Name ${step}`)
  add({ id: 'a', name: 'a', type: 'image' })
  for (let step = 0; step < 70; step++) actions.undo()
  for (let step = 0; step < 70; step++) actions.redo()
  expect(compNames()).toEqual(['Name 60'])
})

it('takes a drag back as a whole, also when an import began and brought a file in the middle of it', () => {
  const dragWithImport = () => {
    beginUndoBatch()
    actions.renameComp('comp', 'Half-way')
    beginImport()({ id: generateId('asset'), name: 'Picture', type: 'image' })
    actions.renameComp('comp', 'Released')
  }
  dragWithImport()
  actions.revertBatch()
  endUndoBatch()
  expect([compNames(), project().assets.length]).toEqual([['Comp 1'], 2])
  dragWithImport()
  endUndoBatch()
  actions.undo()
  expect([compNames(), project().assets.length]).toEqual([['Comp 1'], 3])
})

it('files loose items by kind, and clears away what nothing uses', () => {
  actions.addAsset({ id: 'picture', name: 'picture', type: 'image' })
  const empty = actions.createFolder('Old')
  actions.createFolder('Images', empty)
  expect(actions.autosortProjectItems()).toBe(3)
  expect(folderNames()).toEqual(['Old', 'Images', 'Videos', 'Comps'])
  expect(actions.autosortProjectItems()).toBe(0)
  expect(actions.removeUnusedAssets()).toBe(3)
  expect([folderNames(), project().assets.map(({ id }) => id)]).toEqual([['Videos', 'Comps'], ['clip']])
  expect(actions.removeUnusedAssets()).toBe(0)
})

it('deletes a folder with everything in it as one step, and never the last composition', () => {
  const folder = actions.createFolder('All')
  const inner = actions.createFolder('Inner', folder)
  actions.moveItemsToFolder(['comp'], folder)
  actions.moveItemsToFolder(['clip'], inner)
  const before = project()
  actions.deleteFolder(folder)
  expect([compNames(), project().assets, project().folders]).toEqual([['Comp 2'], [], []])
  expect(editorStore.getState().openCompIds).toEqual([project().activeCompId])
  actions.undo()
  expect(project()).toBe(before)
  actions.deleteComp('comp')
  expect(project()).toBe(before)
})

it('removes the layers whose media went with their folder', () => {
  const folder = actions.createFolder('Footage')
  actions.moveItemsToFolder(['clip'], folder)
  actions.deleteFolder(folder)
  expect([project().assets, layerNames()]).toEqual([[], ['child', 'matte']])
})

it('moves folders with what they hold, but not into themselves or too deep', () => {
  const [a, b, c] = ['A', 'B', 'C'].map((name) => actions.createFolder(name))
  actions.moveItemsToFolder(['clip'], b!)
  actions.moveItemsToFolder([b!, 'clip'], a!)
  expect(project().folders?.[1]?.parentId).toBe(a)
  expect(project().assets[0]?.folderId).toBe(b)
  actions.moveItemsToFolder([a!], b!)
  actions.moveItemsToFolder([c!], b!)
  actions.moveItemsToFolder([a!], c!)
  expect(project().folders?.map(({ parentId }) => parentId ?? null)).toEqual([null, a, b])
})

it('takes an imported project in as a folder', () => {
  const comp = createComposition({ name: 'Imported' })
  actions.createFolder('Film')
  const id = actions.mergeProjectAsFolder('Film', [{ ...comp, folderId: 'in' }], [{ ...clip, id: 'new' }], 'key', [
    { id: 'in', name: 'In', parentId: null },
  ])
  expect(project().folders?.slice(1)).toEqual([
    { id, name: 'Film 2', importKey: 'key' },
    { id: 'in', name: 'In', parentId: id },
  ])
  expect([project().compositions[1]?.folderId, project().assets[1]?.folderId]).toEqual(['in', id])
})

it('duplicates a composition whose layers name each other, and deletes one with the layers that show it', () => {
  actions.setLayersMatte(['child'], 'matte')
  actions.setTime(3)
  actions.addGuide('comp', 'y', 20)
  actions.setWorkArea('comp', { start: 1, end: 2 })
  const copy = actions.duplicateComp('comp')
  const { guides, workAreas } = editorStore.getState()
  expect([guides[copy], workAreas[copy]]).toEqual([guides['comp'], { start: 1, end: 2 }])
  expect([compNames(), project().activeCompId, editorStore.getState().currentTime]).toEqual([
    ['Comp 1', 'Comp 2'],
    copy,
    0,
  ])
  const [video, child, matte] = activeComp().layers
  expect(child).toMatchObject({ parentId: video!.id, matteLayerId: matte!.id })
  expect(child!.id).not.toBe('child')
  actions.addCompAsLayer('comp')
  actions.deleteComp('comp')
  expect(layerNames()).toEqual(['video', 'child', 'matte'])
  expect(editorStore.getState().openCompIds).toEqual([copy])
})
