import { beforeEach, describe, expect, it } from 'vitest'
import { registerEffectDefinitions } from '../../../document/effects/effect-registry.ts'
import type { EffectDefinition } from '../../../document/effects/effect-types.ts'
import { staticProperty } from '../../../document/layers/layer-factory.ts'
import { cornerVertex } from '../../../document/paths/path-model.ts'
import type { EffectInstance, Layer } from '../../../document/records/layer-types.ts'
import type { PropertyValue } from '../../../document/records/value-types.ts'
import { paintOfSlot } from '../actions/paint.ts'
import { editorStore } from '../editor-store.ts'
import { actions, activeComp, layerNamed, openTestComp, testLayer } from '../testing/test-store.ts'
import { duplicateEffectsOnSelection, reorderEffectsOnSelection, toggleEffectOnSelection } from './effect-edits.ts'
import { multiEditTargets } from './multi-edit-targets.ts'
import {
  reverseGradientOnSelection,
  setGradientEndsFromBox,
  setGradientStopsOnSelection,
  setPaintColorOnSelection,
} from './paint-edits.ts'
import {
  addModifierOnSelection,
  resetPropertyOnSelection,
  setParentModifierSourceOnSelection,
  setPropertyOnSelection,
  toggleStopwatchOnSelection,
  updateModifierOnSelection,
} from './property-edits.ts'
import { runInUndoBatch } from '../undo-history.ts'
import { setTextStyleOnSelection, toggleTextStyleOnSelection } from './text-edits.ts'

registerEffectDefinitions([{ id: 'blur', name: 'Blur', params: [] } as unknown as EffectDefinition])

const positionOf = (id: string) => layerNamed(id).transform.position.value
const effect = (id: string, members: Partial<EffectInstance> = {}): EffectInstance => ({
  id,
  effectId: 'blur',
  enabled: true,
  params: {},
  ...members,
})

function open(...layers: Layer[]) {
  openTestComp(layers)
  actions.selectLayers(layers.map(({ id }) => id))
}

describe('an edit of one of several selected layers', () => {
  beforeEach(() => {
    open(testLayer('shape', 'a'), testLayer('shape', 'b'), testLayer('solid', 'c'), testLayer('shape', 'other'))
    for (const [id, x] of [
      ['a', 100],
      ['b', 200],
      ['c', 300],
    ] as const) {
      actions.setPropertyValue(id, 'transform.position', { x, y: x })
    }
    actions.selectLayers(['a', 'b', 'c'])
  })

  it('reaches those that can be edited, and the edited one always', () => {
    actions.updateCompById('comp', (comp) => {
      comp.layers[0]!.locked = true
      comp.layers[1]!.locked = true
    })
    editorStore.setState({ selectedLayerIds: ['a', 'b', 'c', 'gone'] })
    expect([multiEditTargets('a'), multiEditTargets('other')]).toEqual([['a', 'c'], ['other']])
  })

  it('leaves each layer its own depth', () => {
    actions.setLayersThreeD(['b'], true)
    actions.setPropertyValue('b', 'transform.position', { x: 200, y: 200, z: 70 })
    setPropertyOnSelection('a', 'transform.position', { x: 110, y: 100 }, 0, { axis: 'x', interactive: true })
    expect(positionOf('b')).toEqual({ x: 210, y: 200, z: 70 })
    setPropertyOnSelection('a', 'transform.position', { x: 5, y: 100 }, 0, { axis: 'x' })
    expect(positionOf('b')).toEqual({ x: 5, y: 200, z: 70 })
    setPropertyOnSelection('b', 'transform.position', { x: 5, y: 200, z: 9 }, 0, { axis: 'z' })
    expect(positionOf('a')).toEqual({ x: 5, y: 100 })
  })

  it('leaves nulls unseen, and adjustment layers as large as they are', () => {
    const hidden = [
      testLayer('shape', 'null', {}, { nullLayer: true }),
      testLayer('shape', 'grade', {}, { adjustment: true }),
    ]
    open(testLayer('shape', 'box'), ...hidden)
    setPaintColorOnSelection('box', 'fill', { r: 1, g: 0, b: 0, a: 1 }, 0)
    setPropertyOnSelection('box', 'props.shape.strokeWidth', 5, 0)
    setPropertyOnSelection('box', 'props.shape.size', { x: 9, y: 9 }, 0)
    expect(layerNamed('box').props).toMatchObject({ shape: { size: { value: { x: 9, y: 9 } } } })
    expect(['null', 'grade'].map((id) => layerNamed(id).props)).toEqual(hidden.map(({ props }) => props))
  })

  it('gives each its own anchor when that is reset', () => {
    const path = testLayer('shape', 'path', {}, { shapeKind: 'path' })
    open(path, testLayer('shape', 'box'))
    const vertices = [cornerVertex(400, 200), cornerVertex(500, 300)]
    actions.setPropertyValue('path', 'props.shape.path', { closed: true, vertices })
    setPropertyOnSelection('path', 'transform.anchor', { x: 9, y: 9 }, 0)
    resetPropertyOnSelection('path', 'transform.anchor', 0)
    const anchors = () => ['path', 'box'].map((id) => layerNamed(id).transform.anchor.value)
    expect(anchors()).toEqual([
      { x: 450, y: 250 },
      { x: 0, y: 0 },
    ])
    actions.undo()
    expect(anchors()).toEqual([
      { x: 9, y: 9 },
      { x: 9, y: 9 },
    ])
  })

  it('moves all by as much while a value is dragged, and sets one axis when it is typed', () => {
    const before = editorStore.getState().project
    setPropertyOnSelection('a', 'transform.position', { x: 110, y: 100 }, 0, { interactive: true })
    expect([positionOf('a'), positionOf('b'), positionOf('c')]).toEqual([
      { x: 110, y: 100 },
      { x: 210, y: 200 },
      { x: 310, y: 300 },
    ])
    actions.undo()
    expect(editorStore.getState().project).toBe(before)
    setPropertyOnSelection('a', 'transform.position', { x: 50, y: 100 }, 0, { axis: 'x' })
    expect([positionOf('a'), positionOf('b')]).toEqual([
      { x: 50, y: 100 },
      { x: 50, y: 200 },
    ])
  })

  it('leaves all animated or none', () => {
    actions.toggleStopwatch('b', 'transform.opacity', 0)
    const keyed = () => ['a', 'b', 'c'].map((id) => layerNamed(id).transform.opacity.keyframes.length)
    toggleStopwatchOnSelection('a', 'transform.opacity', 0)
    expect(keyed()).toEqual([1, 1, 1])
    toggleStopwatchOnSelection('a', 'transform.opacity', 0)
    expect(keyed()).toEqual([0, 0, 0])
  })

  it('edits the modifier of the same kind, and links each layer to itself', () => {
    addModifierOnSelection('a', 'transform.opacity', 'parent')
    const links = () => ['a', 'b'].map((id) => layerNamed(id).transform.opacity.modifiers?.[0])
    const modifierId = links()[0]!.id
    updateModifierOnSelection('a', 'transform.opacity', modifierId, { sourceAxis: 'y' })
    setParentModifierSourceOnSelection('a', 'transform.opacity', modifierId, {
      layerId: 'a',
      path: 'transform.rotation',
    })
    expect(links()).toMatchObject([
      { sourceAxis: 'y', source: { layerId: 'a', path: 'transform.rotation' } },
      { sourceAxis: 'y', source: { layerId: 'b', path: 'transform.rotation' } },
    ])
  })
})

describe('effects', () => {
  const enabled = (id: string) => layerNamed(id).effects.map((instance) => instance.enabled)

  beforeEach(() =>
    open(
      testLayer('shape', 'a', { effects: [effect('a1'), effect('a2')] }),
      testLayer('shape', 'b', { effects: [effect('b1'), effect('b2')] }),
      testLayer('shape', 'c', { effects: [effect('c1')] }),
    ),
  )

  it('answer each other by their place among their kind', () => {
    toggleEffectOnSelection('a', 'a2')
    expect([enabled('a'), enabled('b'), enabled('c')]).toEqual([[true, false], [true, false], [true]])
    reorderEffectsOnSelection('a', ['a2'], 0)
    expect(['a', 'b', 'c'].map((id) => layerNamed(id).effects[0]!.id)).toEqual(['a2', 'b2', 'c1'])
  })

  it('are read by formulas on their own layer, also where these name them by id', () => {
    const path = 'transform.opacity'
    const formulas = () => ['a', 'b', 'c'].map((id) => layerNamed(id).transform.opacity.modifiers?.[0])
    addModifierOnSelection('a', path, 'formula')
    updateModifierOnSelection('a', path, formulas()[0]!.id, { expression: 'effect("a2").active' })
    const expected = ['a2', 'b2', 'a2'].map((id) => ({ expression: `effect("${id}").active` }))
    expect(formulas()).toMatchObject(expected)
    actions.copyModifier('a', path, formulas()[0]!.id)
    actions.pasteModifier('b', 'transform.rotation')
    expect(layerNamed('b').transform.rotation.modifiers).toMatchObject([expected[1]])
    const effects = ['d1', 'd2'].map((id) => ({ ...layerNamed('a').effects[0]!, id }))
    actions.addComposition({ ...activeComp(), id: 'other', layers: [{ ...layerNamed('a'), id: 'd', effects }] })
    actions.openComp('other')
    actions.pasteModifier('d', 'transform.rotation')
    expect(layerNamed('d').transform.rotation.modifiers).toMatchObject([{ expression: 'effect("d2").active' }])
  })

  it('are duplicated everywhere, and the copies on the edited layer are selected', () => {
    duplicateEffectsOnSelection('a', ['a1'])
    expect(['a', 'b', 'c'].map((id) => layerNamed(id).effects.length)).toEqual([3, 3, 2])
    expect(editorStore.getState().selectedEffectIds).toEqual([layerNamed('a').effects[1]!.id])
  })
})

describe('paints and texts', () => {
  const red = { r: 1, g: 0, b: 0, a: 1 }
  const runsOf = (id: string) => {
    const { props } = layerNamed(id)
    return props.type === 'text' ? props.text.styleRuns : undefined
  }

  beforeEach(() => {
    const box = testLayer('shape', 'box', {}, { shapeSize: { x: 100, y: 100 } })
    const wide = testLayer('shape', 'wide', {}, { shapeSize: { x: 200, y: 200 } })
    wide.transform.position.value = { x: 600, y: 500 }
    open(box, wide, testLayer('solid', 'solid'), testLayer('text', 'title'), testLayer('text', 'subtitle'))
    for (const id of ['title', 'subtitle']) actions.setPropertyValue(id, 'props.text.content', 'Hello')
  })

  it('reach what is painted the same way on other kinds of layers', () => {
    setPaintColorOnSelection('box', 'fill', red, 0)
    expect(layerNamed('solid').props).toMatchObject({ solid: { color: { value: red } } })
    expect(layerNamed('title').props).toMatchObject({ text: { fill: { value: red } } })
    setPropertyOnSelection('box', 'props.shape.strokeWidth', 7, 0)
    expect(runsOf('title')).toEqual([{ start: 0, end: 5, strokeWidth: 7 }])
    setTextStyleOnSelection('title', { strokeWidth: null })
    expect([runsOf('title'), layerNamed('box').props]).toMatchObject([[], { shape: { strokeWidth: { value: 0 } } }])
  })

  it('leave all their colours where only the opacity of one is changed', () => {
    setPaintColorOnSelection('box', 'fill', red, 0)
    actions.setPropertyValue('solid', 'props.solid.color', { r: 0, g: 0, b: 1, a: 1 })
    setPaintColorOnSelection('box', 'fill', { ...red, a: 0.5 }, 0)
    expect(layerNamed('box').props).toMatchObject({ shape: { fill: { value: { ...red, a: 0.5 } } } })
    expect(layerNamed('solid').props).toMatchObject({ solid: { color: { value: { r: 0, g: 0, b: 1, a: 0.5 } } } })
    expect(layerNamed('title').props).toMatchObject({ text: { fill: { value: { ...red, a: 0.5 } } } })
  })

  it('let one gradient run through all layers', () => {
    const stops = [
      { pos: 0.2, color: red },
      { pos: 1, color: red },
    ]
    setGradientEndsFromBox('box', 'fill', { type: 'linear', start: { x: 0, y: 0.5 }, end: { x: 1, y: 0.5 }, stops })
    expect(layerNamed('wide').props).toMatchObject({
      shape: { fillPaint: { start: { x: -0.25, y: 0.5 }, end: { x: 0.25, y: 0.5 } } },
    })
    reverseGradientOnSelection('box', 'fill')
    expect(layerNamed('wide').props).toMatchObject({ shape: { fillPaint: { start: { x: 0.25 }, end: { x: -0.25 } } } })
  })

  it('leave the other colours of each gradient alone when one is changed', () => {
    const [black, white] = [0, 1].map((level) => ({ r: level, g: level, b: level, a: 1 }))
    const stops = (first = black!, last = black!) => [
      { pos: 0, color: first },
      { pos: 1, color: last },
    ]
    actions.setLayerPaint('box', 'fill', { type: 'linear', stops: stops() })
    actions.setLayerPaint('wide', 'fill', { type: 'radial', stops: stops(black, white) })
    const stopsOf = (id: string) => paintOfSlot(layerNamed(id), 'fill')?.stops
    setGradientStopsOnSelection('box', 'fill', { stops: stops(red) })
    expect([stopsOf('box'), stopsOf('wide')]).toEqual([stops(red), stops(red, white)])
    // Stops that were added or turned round later stand in another order.
    for (const [id, value] of Object.entries({ box: stops(), wide: stops(black, white).toReversed() })) {
      actions.updateLayer(id, (layer) => {
        layer.effects = [effect('fx', { params: { ramp: staticProperty<PropertyValue>(value) } })]
      })
    }
    setPropertyOnSelection('box', 'effects.fx.ramp', stops(red), 0)
    expect(layerNamed('wide').effects[0]!.params['ramp']!.value).toEqual(stops(red, white).toReversed())
    const moved = (last = black!) => stops(red, last).map((stop) => ({ ...stop, pos: stop.pos / 2 }))
    setGradientStopsOnSelection('box', 'fill', { stops: moved() })
    expect(stopsOf('wide')).toEqual(moved(white))
    setGradientStopsOnSelection('box', 'fill', { stops: moved({ ...black!, a: 0 }) })
    expect(stopsOf('wide')).toEqual(moved({ ...white!, a: 0 }))
    setGradientStopsOnSelection('box', 'fill', { stops: moved().toReversed() })
    expect(stopsOf('wide')).toEqual(moved().toReversed())
  })

  it('make all texts bold, or none', () => {
    actions.toggleTextStyle('subtitle', 'bold')
    toggleTextStyleOnSelection('title', 'bold', { start: 0, end: 2 })
    expect([runsOf('title'), runsOf('subtitle')]).toEqual([
      [{ start: 0, end: 2, bold: true }],
      [{ start: 0, end: 5, bold: true }],
    ])
  })
})

it('keeps the other layers within range while one is dragged', () => {
  openTestComp([testLayer('solid', 'a'), testLayer('solid', 'b')])
  actions.setPropertyValue('a', 'transform.opacity', 50)
  actions.selectLayers(['a', 'b'])
  setPropertyOnSelection('a', 'transform.opacity', 80, 0, { interactive: true })
  expect(layerNamed('b').transform.opacity.value).toBe(100)
})

it('keeps the proportions of each layer while linked scales are dragged, also through zero and back', () => {
  openTestComp([testLayer('solid', 'a'), testLayer('solid', 'mirrored'), testLayer('solid', 'wide')])
  actions.setPropertyValue('mirrored', 'transform.scale', { x: -100, y: 100 })
  actions.setPropertyValue('wide', 'transform.scale', { x: 200, y: 100 })
  actions.selectLayers(['a', 'mirrored', 'wide'])
  const before = editorStore.getState().project
  const scaleOf = (id: string) => layerNamed(id).transform.scale.value
  const drag = (id: string, ...scales: { x: number; y: number }[]) =>
    runInUndoBatch(() => {
      for (const scale of scales) setPropertyOnSelection(id, 'transform.scale', scale, 0, { interactive: true })
    })
  drag('a', { x: 0, y: 0 }, { x: -20, y: -20 }, { x: 150, y: 150 })
  expect([scaleOf('mirrored'), scaleOf('wide')]).toEqual([
    { x: -150, y: 150 },
    { x: 250, y: 125 },
  ])
  actions.undo()
  expect(editorStore.getState().project).toBe(before)
  drag('mirrored', { x: -50, y: 50 })
  expect([scaleOf('a'), scaleOf('wide')]).toEqual([
    { x: 50, y: 50 },
    { x: 150, y: 75 },
  ])
})
