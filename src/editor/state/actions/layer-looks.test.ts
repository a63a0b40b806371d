/*
 * Checks the actions that change how layers look: text styles, paints, masks, the anchor of a
 * path, names and the active tool. Choices made on one layer are also remembered for the next new
 * one, so many cases read both the layer and that memory, and some check what must stay out of it.
 * State is shared through the one editor store, and undo is used both to test how changes group
 * into steps and to get back to a known layer between cases.
 */
import { beforeEach, describe, expect, it } from 'vitest'
import { editorStore } from '../editor-store.ts'
import { rememberedPaints, rememberedTextStyle } from '../new-layer-styles.ts'
import { actions, layerNamed, openTestComp, testLayer } from '../testing/test-store.ts'
import { styleRunsAfterTextEdit } from '../typed-text-style.ts'

const state = () => editorStore.getState()
const red = { r: 1, g: 0, b: 0, a: 1 }
const gradient = { type: 'linear' as const, stops: [{ pos: 0, color: red }] }

/**
 * Throws instead of answering undefined, so that a wrong id fails by name and the callers get the
 * type of a text without checks of their own.
 */
function textOf(id: string) {
  const { props } = layerNamed(id)
  if (props.type !== 'text') throw new Error(`${id} is no text`)
  return props.text
}

// The undo brings the composition opened above back after newProject, since the tests go on with
// its layers. Some of them compare the whole of what is remembered, so nothing may be left from an
// earlier test.
beforeEach(() => {
  openTestComp([testLayer('text', 'title'), testLayer('shape', 'box'), testLayer('camera', 'camera')])
  actions.newProject()
  actions.undo()
  // 'Hello you' has nine characters, hence the runs below that end at 9 when they cover the whole
  // text.
  actions.setPropertyValue('title', 'props.text.content', 'Hello you')
})

describe('the style of a text', () => {
  it('is switched on for the whole range first, then off', () => {
    actions.toggleTextStyle('title', 'bold', { start: 0, end: 5 })
    // Without a range the whole text is meant. Only 'Hello' is bold by now, and such a mixed state
    // switches on, leaving one joined run; the next call finds all of it bold and switches off.
    actions.toggleTextStyle('title', 'bold')
    expect(textOf('title').styleRuns).toEqual([{ start: 0, end: 9, bold: true }])
    expect(rememberedTextStyle().chars).toEqual({ bold: true })
    actions.toggleTextStyle('title', 'bold')
    expect(textOf('title').styleRuns).toEqual([])
  })

  it('is no example for the next text where a letter is raised', () => {
    actions.setTextRangeStyle('title', { script: 'super', underline: true }, { start: 4, end: 5 })
    // A raised letter is a matter of this text alone, so of the two styles set together only the
    // underline is kept for new texts.
    expect(rememberedTextStyle().chars).toEqual({ underline: true })
  })

  it('is no example for the next text where a letter is kerned, but where the whole text is spaced', () => {
    actions.setTextRangeStyle('title', { tracking: -14, charWidth: 90 }, { start: 4, end: 5 })
    expect(rememberedTextStyle()).toEqual({ base: {}, chars: {} })
    // The range covers all nine characters, so the spacing now counts as a choice for the text and
    // is remembered as letterSpacing in the base, not among the styles of characters.
    actions.setTextRangeStyle('title', { tracking: 20 }, { start: 0, end: 9 })
    expect(rememberedTextStyle().base).toEqual({ letterSpacing: 20 })
  })

  it('gives a stroke that becomes visible a width, and keeps one that is there', () => {
    const half = { ...red, a: 0.5 }
    actions.setTextRangeStyle('title', { strokeColor: half }, { start: 0, end: 2 })
    // A stroke colour alone would show nothing at no width, so a width of 15 comes with it.
    expect(textOf('title').styleRuns).toEqual([{ start: 0, end: 2, strokeColor: half, strokeWidth: 15 }])
    actions.setTextRangeStyle('title', { strokeWidth: 4 })
    actions.setTextRangeStyle('title', { strokeColor: red })
    // The colour came last and again had no width of its own, but the 4 set just before must
    // survive; 15 is only for a stroke that has none.
    expect(textOf('title').styleRuns).toEqual([{ start: 0, end: 9, strokeColor: red, strokeWidth: 4 }])
    expect(rememberedPaints('text')).toEqual({ strokeColor: red, strokeWidth: 4 })
  })

  it('goes on when the text is deleted and typed anew', () => {
    const runs = [{ start: 0, end: 3, bold: true }]
    expect(styleRunsAfterTextEdit('title', runs, 'abc', '')).toEqual([])
    // Emptying the text answers no runs but keeps the bold under the layer's id. The first typing
    // uses it up, which is why the same call gives nothing the second time.
    expect(styleRunsAfterTextEdit('title', [], '', 'no')).toEqual([{ start: 0, end: 2, bold: true }])
    expect(styleRunsAfterTextEdit('title', [], '', 'no')).toEqual([])
    // Replaced in one go, 'xy' shares no character with the old text; both letters become bold,
    // though the run covered just three of four.
    expect(styleRunsAfterTextEdit('title', runs, 'abcd', 'xy')).toEqual([{ start: 0, end: 2, bold: true }])
  })

  it('stays with the cents when the text gets other prices, and never with a part of a number', () => {
    const give = (content: string) => actions.setPropertyValue('title', 'props.text.content', content)
    const styled = () =>
      textOf('title').styleRuns?.map(({ start, end }) => textOf('title').content.value.slice(start, end))
    give('8.90 €\n350 €\n11.10')
    // Starts 2, 8 and 16 are the '90' of 8.90, the '50' of 350 and the last '10' of 11.10,
    // counting the line breaks.
    for (const start of [2, 8, 16]) actions.toggleTextStyle('title', 'bold', { start, end: start + 2 })
    expect(styled()).toEqual(['90', '50', '10'])
    give('12.75 €\n1080 €\n9.60')
    // The runs hold on to the end of their numbers: 350 becomes 1080 and the bold goes from '50'
    // to '80', though the number has grown by a digit in front.
    expect(styled()).toEqual(['75', '80', '60'])
    give('12.75 €\n1080 €, new: 4.20')
    // The third number no longer has a line to itself, so its bold is given up rather than put on
    // some digits of 4.20.
    expect(styled()).toEqual(['75', '80'])
  })
})

it('shows a painted stroke that had no width, on new layers too', () => {
  actions.setLayerPaint('box', 'stroke', gradient)
  expect(layerNamed('box').props).toMatchObject({ shape: { strokePaint: gradient, strokeWidth: { value: 15 } } })
  expect(rememberedPaints('shape')).toEqual({ strokePaint: gradient, strokeWidth: 15 })
  actions.setLayerPaint('title', 'textStroke', gradient)
  // In a text the width of the stroke lives in the style runs, so the 15 must appear there and not
  // beside the paint.
  expect(textOf('title')).toMatchObject({ strokePaint: gradient, styleRuns: [{ strokeWidth: 15 }] })
  const { docVersion } = state()
  actions.setLayerPaint('box', 'color', gradient)
  // This kind of paint has no effect on a shape, and a call without effect mustn't count as a
  // change to the document.
  expect(state().docVersion).toBe(docVersion)
})

describe('masks', () => {
  it('are drawn at once where there is a picture', () => {
    // A camera has no picture to mask, so the tool must stay as it was.
    actions.addMaskAndDraw('camera')
    expect(state().activeTool).toBe('select')
    actions.addMaskAndDraw('box')
    const [mask] = layerNamed('box').effects
    // One call adds the effect and gets the pen ready for its path; the tool used before is noted
    // in maskEditPrevTool.
    expect(state()).toMatchObject({
      activeTool: 'pen',
      maskEditPrevTool: 'select',
      penDrawing: true,
      penTarget: { layerId: 'box', path: `effects.${mask!.id}.path` },
      selectedEffectIds: [mask!.id],
    })
    actions.undo()
    expect(layerNamed('box').effects).toEqual([])
  })

  it('only step through times that follow each other within the composition', () => {
    actions.addComposition({ ...state().project.compositions[0]!, id: 'b', layers: [testLayer('video', 'clip')] })
    const key = (time: number) => ({ id: `k${time}`, time, value: { closed: true, vertices: [] } })
    const add = (...times: number[]) => actions.addAnimatedMaskEffect('b', 'clip', times.map(key))
    // Refused are no times at all, the same time twice, a time of 10 that isn't within the
    // composition, and NaN; an empty id tells the caller so.
    expect([add(), add(0, 1, 1), add(0, 10), add(Number.NaN)]).toEqual(['', '', '', ''])
    expect(add(0, 1)).not.toBe('')
    // The keys were given without an easing, so 'hold' comes from the action: one mask stands
    // until the next takes over, with no blend between them.
    expect(state().project.compositions[1]?.layers[0]?.effects[0]?.params['path']?.keyframes).toMatchObject([
      { id: 'k0', easing: 'hold' },
      { id: 'k1', easing: 'hold' },
    ])
  })
})

it('keeps a path in place when its anchor goes to its middle', () => {
  const vertex = (x: number, y: number) => ({ p: { x, y }, in: { x: 0, y: 0 }, out: { x: 0, y: 0 } })
  const layer = testLayer('shape', 'path', {}, { shapeKind: 'path' })
  layer.transform.rotation.value = 90
  layer.transform.scale.value = { x: 200, y: 200 }
  openTestComp([layer])
  actions.setPropertyValue('path', 'props.shape.path', { closed: true, vertices: [vertex(0, 0), vertex(100, 40)] })
  actions.autoCenterShapeAnchor('path')
  const { anchor, position } = layerNamed('path').transform
  expect(anchor.value).toEqual({ x: 50, y: 20 })
  // The anchor goes from (0, 0) to the middle (50, 20). Scaled by 2 that is (100, 40), and turned
  // by 90 degrees (-40, 100), which the position must add for the path to stay where it is.
  expect(position.value).toEqual({ x: expect.closeTo(-40), y: expect.closeTo(100) })
  actions.resetEffects('path', ['pinned:transform'])
  // A reset of the transform turns the layer back but keeps the anchor, which belongs to the
  // middle of the path.
  expect(layerNamed('path').transform).toMatchObject({ anchor: { value: { x: 50, y: 20 } }, rotation: { value: 0 } })
  actions.undo()
  actions.undo()
  // Two undos must be enough to get back to the layer as it was opened, though three actions came
  // before them.
  expect(layerNamed('path')).toEqual(layer)
  // What turns would turn round another point, and a position that is worked out wouldn't make up for the anchor.
  for (const move of [
    () => actions.toggleStopwatch('path', 'transform.rotation', 0),
    () => actions.addModifier('path', 'transform.position', 'formula'),
    () => actions.addModifier('path', 'transform.anchor', 'wiggle'),
  ]) {
    move()
    const before = layerNamed('path').transform
    actions.setPropertyValue('path', 'props.shape.path', { closed: true, vertices: [vertex(0, 0), vertex(100, 40)] })
    actions.autoCenterShapeAnchor('path')
    expect(layerNamed('path').transform).toEqual(before)
    // Centring did nothing, so it has no step of its own: these two undos take back the path and
    // then the move, and the next case starts from the same layer.
    actions.undo()
    actions.undo()
  }
})

describe('renaming', () => {
  it('numbers what is renamed together, also on the other selected layers', () => {
    const effect = (id: string, name?: string) => ({
      id,
      effectId: 'blur',
      enabled: true,
      params: {},
      ...(name && { name }),
    })
    openTestComp([
      testLayer('shape', 'a', { effects: [effect('a1', 'Glow 12'), effect('a2')] }),
      testLayer('shape', 'b', { effects: [effect('b1'), { ...effect('b2'), locked: true }] }),
    ])
    actions.selectLayers(['a', 'b'])
    actions.selectEffects(['a1', 'a2'])
    actions.startRename('effect', 'a1')
    // The number at the end of 'Glow 12' is left out of the draft, as saving puts a new one behind
    // each name.
    expect(state().batchRename).toEqual({ kind: 'effect', ids: ['a1', 'a2'], draft: 'Glow' })
    actions.setBatchRenameDraft('Blurr')
    actions.saveBatchRename()
    const names = (id: string) => layerNamed(id).effects.map(({ name }) => name)
    // Saving writes the names but leaves the renaming open, so another draft can follow and
    // replace them.
    expect(names('a')).toEqual(['Blurr 1', 'Blurr 2'])
    actions.setBatchRenameDraft('Blur')
    actions.commitBatchRename()
    // The numbers start anew on each layer. On 'b' the first effect is renamed along, though only
    // effects of 'a' were selected, and the locked one keeps having no name.
    expect([names('a'), names('b')]).toEqual([
      ['Blur 1', 'Blur 2'],
      ['Blur 1', undefined],
    ])
    actions.startRename('layer', 'a', 'Both 3')
    actions.setBatchRenameDraft('  ')
    // A draft of blanks ends the renaming without touching a name.
    actions.commitBatchRename()
    expect(state().batchRename).toBeNull()
    expect(layerNamed('a').name).toBe('a')
  })
})

it('changes the tool with what belongs to it', () => {
  actions.selectLayers(['title', 'box'])
  actions.enterTextEdit('title')
  actions.selectLayers(['title', 'box'])
  actions.setActiveTool('puppet')
  // The puppet tool leaves the text being edited and keeps only the shape of the two selected
  // layers.
  expect(state()).toMatchObject({ activeTool: 'puppet', selectedLayerIds: ['box'], textEditLayerId: null })
  actions.setActiveTool('rotate')
  expect(state().activeTool).toBe('select')
})
