import { expect, it } from 'vitest'
import { createComposition, createLayer, createProject } from '../../document/layers/layer-factory.ts'
import type { Composition, Folder, Project } from '../../document/records/document-types.ts'
import { buildProjectItemList, formatShortDuration, newFolderParent, selectionSummary } from './project-items.ts'
import { planReduceProject } from './reduce-project.ts'

const comp = (id: string, folderId: string | null = null): Composition => ({
  ...createComposition({ name: id }),
  id,
  folderId,
  layers: [],
})
const folder = (id: string, parentId: string | null = null): Folder => ({ id, name: id, parentId }) as Folder

function place(target: Composition, kind: 'video' | 'precomp', source: string) {
  const layer = createLayer(kind, target)
  if (layer.props.type === 'video') layer.props.video.assetId = source
  if (layer.props.type === 'precomp') layer.props.precomp.compId = source
  target.layers.push(layer)
}

function testProject(): Project {
  const [main, inner, other] = [comp('main'), comp('inner', 'deep'), comp('other')]
  place(main, 'precomp', 'inner')
  place(inner, 'video', 'clip')
  // A composition that holds itself must not hang anything.
  place(inner, 'precomp', 'main')
  return {
    ...createProject(),
    compositions: [main, inner, other],
    assets: [
      { id: 'clip', name: 'shot 10', type: 'video', width: 1920, height: 1080, duration: 2.5 },
      { id: 'song', name: 'Shot 9', type: 'audio', duration: 61, folderId: 'gone' },
    ],
    folders: [folder('top'), folder('deep', 'top'), folder('empty')],
  }
}

it('lists open folders with their contents, and finds everything by name, file, kind and size', () => {
  const project = testProject()
  const list = (open: string[], search = '') =>
    buildProjectItemList(project, (id) => open.includes(id), search).map(({ name, depth }) => `${depth} ${name}`)
  expect(list([])).toEqual(['0 empty', '0 main', '0 other', '0 Shot 9', '0 shot 10', '0 top'])
  expect(list(['top', 'deep'])).toEqual([
    ...['0 empty', '0 main', '0 other', '0 Shot 9', '0 shot 10', '0 top'],
    ...['1 deep', '2 inner'],
  ])
  expect(list([], 'INNER')).toEqual(['0 inner'])
  expect(list([], '2.5s')).toEqual(['0 shot 10'])
  expect(list([], ' audio ')).toEqual(['0 Shot 9'])
  project.assets[0]!.filePath = '/gold/packshot_green.mp4'
  expect([list([], '_green'), list([], 'gold')]).toEqual([['0 shot 10'], []])
  project.assets[0]!.name = 'Jörg'.normalize('NFD')
  expect(list([], 'JÖRG')).toHaveLength(1)
})

it('tells what is selected, and where a new folder goes', () => {
  const project = testProject()
  const items = buildProjectItemList(project, () => true)
  const pick = (...ids: string[]) => ids.map((id) => items.find((item) => item.id === id)!)
  const { folders = [] } = project
  expect(selectionSummary(pick('top'))).toBe('Folder · 1 item')
  expect(selectionSummary(pick('clip'))).toBe('1920×1080 · 2.50s')
  expect(selectionSummary(pick('clip', 'song'))).toBe('2 items selected')
  expect(newFolderParent(pick('deep'), folders)).toBe('deep')
  expect(newFolderParent(pick('inner'), folders)).toBe('deep')
  expect(newFolderParent(pick('inner', 'main'), folders)).toBeNull()
  expect([2.99, 5.1 - 2.1, 61.5].map((duration) => formatShortDuration(duration, 30))).toEqual([
    '0:02:30',
    '0:03:00',
    '1:01:15',
  ])
})

it('reduces a project to what a composition shows, with the folders around it', () => {
  expect(planReduceProject(testProject(), ['main'])).toEqual({
    compIds: ['other'],
    assetIds: ['song'],
    folderIds: ['empty'],
  })
})
