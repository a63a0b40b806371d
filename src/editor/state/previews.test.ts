import { beforeEach, expect, it, vi } from 'vitest'
import type { Composition } from '../../document/records/document-types.ts'
import { editorStore } from './editor-store.ts'
import { addLate } from './late-edits.ts'
import { forgetNewLayerStyles, rememberedPaints } from './new-layer-styles.ts'
import {
  beginCompSettingsPreview,
  endLayerStylePreview,
  endTextStylePreview,
  isPreviewActive,
  previewCompSettings,
  previewLayerStyle,
  previewTextStyle,
  revertCompSettingsPreview,
} from './previews.ts'
import { actions, activeComp, layerNamed, openTestComp, testLayer } from './testing/test-store.ts'
import { markHistory } from './undo-history.ts'

const fontOfTitle = () => {
  const { props } = layerNamed('title')
  return props.type === 'text' ? props.text.styleRuns?.[0]?.fontFamily : undefined
}

beforeEach(() => {
  forgetNewLayerStyles()
  openTestComp([testLayer('text', 'title'), testLayer('shape', 'box')])
  actions.setPropertyValue('title', 'props.text.content', 'Hello')
})

it('shows fonts one after the other and brings the text back as the same record', () => {
  const { props } = layerNamed('title')
  for (const fontFamily of ['Serif', 'Mono']) {
    previewTextStyle(['title', 'box'], () => actions.setTextRangeStyle('title', { fontFamily }))
    expect(fontOfTitle()).toBe(fontFamily)
  }
  expect(isPreviewActive()).toBe(true)
  endTextStylePreview()
  expect(layerNamed('title').props).toEqual(props)
  expect(isPreviewActive()).toBe(false)
  actions.undo()
  expect(layerNamed('title').props).toMatchObject({ text: { content: { value: '' } } })
})

it('neither calls nor keeps a preview without text layers', () => {
  const change = vi.fn<() => void>()
  previewTextStyle(['box'], change)
  expect(change).not.toHaveBeenCalled()
  expect(isPreviewActive()).toBe(false)
})

it('takes previews of layers back before it undoes, and remembers nothing of them', () => {
  previewTextStyle(['title'], () => actions.setTextRangeStyle('title', { fill: { r: 1, g: 0, b: 0, a: 1 } }))
  previewLayerStyle(['box'], () => actions.setLayerBlendMode('box', 'screen'))
  actions.undo()
  expect(isPreviewActive()).toBe(false)
  endLayerStylePreview()
  expect(layerNamed('box').blendMode).toBe('normal')
  expect(layerNamed('title').props).toMatchObject({ text: { content: { value: '' } } })
  expect(rememberedPaints('text')).toEqual({})
})

it('shows settings of a composition from the saved ones each time, and holds undo back meanwhile', () => {
  actions.setTime(8)
  const before = activeComp()
  expect(beginCompSettingsPreview('gone')).toBe(false)
  expect(beginCompSettingsPreview('comp')).toBe(true)
  previewCompSettings((comp) => {
    comp.duration = 2
    comp.layers[0]!.name = 'Changed'
  }, vi.fn())
  expect(editorStore.getState().currentTime).toBeCloseTo(1.96)
  previewCompSettings((comp) => {
    comp.width = 10
  }, vi.fn())
  expect(activeComp()).toMatchObject({ width: 10, duration: 10 })
  expect(activeComp().layers).toBe(before.layers)
  actions.undo()
  expect(activeComp().width).toBe(10)
  revertCompSettingsPreview()
  expect(activeComp()).toBe(before)
  expect(editorStore.getState().currentTime).toBe(8)
})

it('leaves the undo steps from before it alone, also when an import joins them while settings are tried out', () => {
  const resize = (by: number) => (comp: Composition) => void (comp.width += by)
  const { width } = activeComp()
  const place = markHistory()
  actions.renameComp('comp', 'Renamed')
  beginCompSettingsPreview('comp')
  previewCompSettings(resize(100), resize(-100))
  addLate(() => actions.addAsset({ id: 'picture', name: 'Picture', type: 'image' }), place)
  revertCompSettingsPreview()
  const widths = [activeComp().width]
  while (editorStore.getState().project.assets.length > 0) {
    actions.undo()
    widths.push(activeComp().width)
  }
  expect(widths).toEqual([width, width, width])
})

it('ends before a file that was read for long is added, so that undo of that leaves no font that was only tried out', () => {
  previewTextStyle(['title'], () => actions.setTextRangeStyle('title', { fontFamily: 'Serif' }))
  addLate(() => actions.addAsset({ id: 'picture', name: 'Picture', type: 'image' }))
  endTextStylePreview()
  actions.undo()
  expect([fontOfTitle(), editorStore.getState().project.assets]).toEqual([undefined, []])
})
