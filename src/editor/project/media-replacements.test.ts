import { expect, it } from 'vitest'
import { StatusMessageStore } from '../services/feedback/status-message.ts'
import { editorStore } from '../state/editor-store.ts'
import { previewTextStyle } from '../state/previews.ts'
import { actions, activeComp, layerNamed, openTestComp, testLayer } from '../state/testing/test-store.ts'
import { beginUndoBatch, endUndoBatch } from '../state/undo-history.ts'
import { applyReplacements } from './media-replacements.ts'

const facts = () => {
  const { props, transform } = layerNamed('title')
  const { width } = editorStore.getState().project.assets[0]!
  const font = props.type === 'text' && props.text.styleRuns?.[0]?.fontFamily
  return { name: activeComp().name, width, opacity: transform.opacity.value, font }
}

it('comes after a drag as a step of its own, which keeps what can be redone and leads back to no tried-out font', async () => {
  openTestComp([testLayer('text', 'title')])
  actions.addAsset({ id: 'photo', name: 'photo', type: 'image', width: 300, height: 200 })
  actions.setPropertyValue('title', 'props.text.content', 'Hello')
  const before = facts()
  beginUndoBatch()
  const replaced = applyReplacements([{ assetId: 'photo', change: { width: 600, height: 400 } }])
  actions.setPropertyValue('title', 'transform.opacity', 50)
  endUndoBatch()
  actions.renameComp('comp', 'Spot')
  actions.undo()
  previewTextStyle(['title'], () => actions.setTextRangeStyle('title', { fontFamily: 'Serif' }))
  await replaced
  expect(facts()).toEqual({ ...before, width: 600, opacity: 50 })
  actions.redo()
  expect(facts()).toEqual({ ...before, width: 600, opacity: 50, name: 'Spot' })
  actions.undo()
  actions.undo()
  expect(facts()).toEqual({ ...before, opacity: 50 })
})

it('tells that another film keeps the tracking of the one before, but not for a file that was found', async () => {
  openTestComp([testLayer('video', 'ride', { outPoint: 3 }, { assetId: 'clip' })])
  actions.addAsset({ id: 'clip', type: 'video', name: 'ride', filePath: '/city/ride.mp4', duration: 4, fps: 25 })
  actions.addTracker('ride', { x: 9, y: 9 })
  const replace = (filePath: string) => applyReplacements([{ assetId: 'clip', change: { filePath, duration: 4 } }])
  await replace('/backup/ride.mp4')
  expect(StatusMessageStore.get().message).toBeNull()
  await replace('/city/commuter.mp4')
  expect(StatusMessageStore.get().message?.text).toContain('keeps the tracking of the film before')
})
