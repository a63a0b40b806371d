import { expect, it } from 'vitest'
import { createComposition } from '../../document/layers/layer-factory.ts'
import { StatusMessageStore } from '../services/feedback/status-message.ts'
import { editorStore } from '../state/editor-store.ts'
import { getSelectionScope, setSelectionScope } from '../state/selection-scope.ts'
import { actions, layerNames, openTestComp, testLayer } from '../state/testing/test-store.ts'
import { deleteProjectItems, duplicateCompositions, openComposition, selectedItems } from './item-actions.ts'
import { buildProjectItemList } from './project-items.ts'

it('says how many layers went with a deleted composition that others use', () => {
  const shown = (id: string) => testLayer('precomp', id, {}, { compId: 'logo' })
  openTestComp([shown('a'), shown('b'), testLayer('shape', 'box')])
  for (const id of ['logo', 'unused']) actions.addComposition({ ...createComposition({ name: id }), id })
  actions.addComposition({ ...createComposition({ name: 'tag' }), id: 'tag', layers: [shown('c')] })
  const remove = (name: string) => {
    const { project } = editorStore.getState()
    deleteProjectItems(buildProjectItemList(project, () => true).filter((item) => item.name === name))
    return StatusMessageStore.get().message?.text
  }
  expect(remove('unused')).toBeUndefined()
  expect(remove('logo')).toBe('3 layers that used it were removed from 2 compositions. Undo brings all of it back.')
})

it('leaves the keys to what it adds or opens, so that Delete takes that back instead of the item with all its layers', () => {
  openTestComp([])
  actions.addComposition({ ...createComposition({ name: 'Timer' }), id: 'timer' })
  actions.addAsset({ id: 'song', name: 'Song', type: 'audio', duration: 2 })
  const scopeAfter = (action: () => void) => {
    setSelectionScope('files')
    action()
    return getSelectionScope()
  }
  expect(scopeAfter(() => actions.addLayer('audio', { assetId: 'song', name: 'Song' }))).toBe('layers')
  expect(scopeAfter(() => actions.addCompAsLayer('timer'))).toBe('layers')
  expect(layerNames()).toEqual(['Timer', 'Song'])
  expect(scopeAfter(() => openComposition('timer'))).toBe('layers')
  // A composition can't show itself: nothing was added.
  expect(scopeAfter(() => actions.addCompAsLayer('timer'))).toBe('files')
})

it('selects the copies of compositions, so that the next key names or deletes them instead of the originals', () => {
  openTestComp([])
  actions.addComposition({ ...createComposition({ name: 'Film' }), id: 'film' })
  setSelectionScope('files')
  const films = buildProjectItemList(editorStore.getState().project, () => true).filter(({ id }) => id === 'film')
  expect(duplicateCompositions(films)).toBe(true)
  expect(selectedItems().map(({ name }) => name)).toEqual(['Film 2'])
  expect(getSelectionScope()).toBe('files')
})
