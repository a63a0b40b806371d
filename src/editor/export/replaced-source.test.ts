import { expect, it } from 'vitest'
import { createComposition } from '../../document/layers/layer-factory.ts'
import type { Asset } from '../../document/records/document-types.ts'
import type { OutputFormat } from '../../preview/export/output-formats.ts'
import { editorStore } from '../state/editor-store.ts'
import { activeComp, openTestComp, testLayer } from '../state/testing/test-store.ts'
import { openingForm } from './export-form.ts'
import { replacedSource } from './replaced-source.ts'

const film: Asset = { id: 'film', name: 'Film', type: 'video', filePath: '/desk/Guest.mp4' }
const sequence = { fps: 25, sizes: [1], mime: 'image/png', dir: '/desk/guest', files: ['guest_0001.png'] }
const frames: Asset = { id: 'frames', name: 'Frames', type: 'video', sequence }

it.each<[string, Asset, string, OutputFormat, string, boolean]>([
  ['the film itself', film, '/desk', 'mp4', 'guest', true],
  ['a film in another format', film, '/desk', 'mov', 'guest', false],
  ['a film elsewhere', film, '/desk/out', 'mp4', 'guest', false],
  ['the frames themselves', frames, '/desk', 'png', 'guest', true],
  ['frames with another name', frames, '/desk', 'jpg', 'guest', false],
])('knows %s, through nested compositions', (_name, asset, dirPath, format, fileName, isReplaced) => {
  openTestComp([testLayer('precomp', 'inner', {}, { compId: 'inner' })])
  const inner = { ...createComposition(), id: 'inner', layers: [testLayer('video', 'shot', {}, { assetId: asset.id })] }
  const comp = activeComp()
  const project = { ...editorStore.getState().project, compositions: [comp, inner], assets: [asset] }
  const location = { dirPath, pageFolder: null }
  const form = { ...openingForm({ comp, workArea: null }, {}, ''), format, fileName, location }
  expect(replacedSource(form, comp, project)).toBe(isReplaced ? asset : undefined)
  // A render that another composition shows may be replaced by a newer one.
  expect(replacedSource(form, { ...comp, layers: [] }, project)).toBeUndefined()
})
