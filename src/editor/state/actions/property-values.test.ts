import { beforeEach, describe, expect, it } from 'vitest'
import { registerEffectDefinitions } from '../../../document/effects/effect-registry.ts'
import { staticProperty } from '../../../document/layers/layer-factory.ts'
import type { Keyframe } from '../../../document/records/property-types.ts'
import type { PropertyValue } from '../../../document/records/value-types.ts'
import { styleSnapshotAt } from '../../../document/text/style-snapshots.ts'
import { editorStore } from '../editor-store.ts'
import { forgetNewLayerStyles, rememberedPaints } from '../new-layer-styles.ts'
import { getPropertyAtPath } from '../properties/property-access.ts'
import { followDrag } from '../properties/value-edits.ts'
import { actions, layerNamed, openTestComp, testLayer } from '../testing/test-store.ts'

const keysAt = (values: Record<number, PropertyValue>): Keyframe[] =>
  Object.entries(values).map(([time, value]) => ({ id: `k${time}`, time: Number(time), value, easing: 'linear' }))
const propertyOf = (path: string, id = 'a') => getPropertyAtPath(layerNamed(id), path)!
const valuesOf = (path: string, id = 'a') => propertyOf(path, id).keyframes.map(({ value }) => value)
const keyRefs = (path: string) => propertyOf(path).keyframes.map(({ id }) => ({ layerId: 'a', path, kfId: id }))

beforeEach(() => {
  registerEffectDefinitions([
    {
      id: 'test-glow',
      name: 'Glow',
      category: 'Stylize',
      passes: [],
      params: [{ id: 'on', name: 'On', type: 'checkbox', default: 0 }],
    },
  ])
  const layer = testLayer('shape', 'a')
  layer.transform.opacity.keyframes = keysAt({ 1: 10, 2: 20, 3: 30 }) as Keyframe<number>[]
  layer.transform.position.keyframes = keysAt({ 0: { x: 0, y: 0 }, 2: { x: 200, y: 100 } }) as never
  layer.effects = [
    { id: 'fx', effectId: 'test-glow', enabled: true, params: { on: { value: 0, keyframes: keysAt({ 0: 0, 2: 1 }) } } },
  ]
  openTestComp([layer, testLayer('text', 't'), testLayer('video', 'v')])
  forgetNewLayerStyles()
})

describe('setPropertyValue', () => {
  it('writes to the keyframe at the time, else adds one, and without keyframes sets the value', () => {
    actions.setPropertyValue('a', 'transform.opacity', 5, 2.00005)
    actions.setPropertyValue('a', 'transform.opacity', 7, 2.5)
    expect(valuesOf('transform.opacity')).toEqual([10, 5, 7, 30])
    actions.setPropertyValue('a', 'transform.rotation', 45, 2)
    expect(propertyOf('transform.rotation')).toEqual(staticProperty(45))
  })

  it('edits the keyframe that is shown on the frame, also one that another frame rate left beside it', () => {
    const timesOf = (path: string, id?: string) => propertyOf(path, id).keyframes.map(({ time }) => time)
    for (const [id, path] of [
      ['a', 'transform.opacity'],
      ['a', 'transform.position'],
      ['t', 'props.text.content'],
    ] as const) {
      if (id === 't') for (const time of [0, 2]) actions.addOrUpdateKeyframe(id, path, time, `from ${time}`)
      actions.updateLayer(id, (layer) => void (getPropertyAtPath(layer, path)!.keyframes[1]!.time = 2.015))
    }
    actions.setPropertyValue('a', 'transform.opacity', 5, 2)
    actions.setPropertyValue('a', 'transform.opacity', 7, 2.04)
    actions.nudgeLayers(['a'], 1, 0, 2)
    actions.setPropertyValue('t', 'props.text.fontSize', 50, 2)
    expect(valuesOf('transform.opacity')).toEqual([10, 5, 7, 30])
    expect(timesOf('transform.position')).toEqual([0, 2])
    expect(timesOf('props.text.content', 't')).toEqual([0, 2])
  })

  it('takes the other selected keyframes along: by the same offset in a drag, else to the same value', () => {
    editorStore.setState({ selectedKeyframes: [...keyRefs('transform.opacity'), ...keyRefs('transform.position')] })
    actions.setPropertyValue('a', 'transform.opacity', 25, 2, { interactive: true })
    expect(valuesOf('transform.opacity')).toEqual([15, 25, 35])
    // The many steps of a fine drag don't add up to 45.00000000000003.
    for (let step = 1; step <= 100; step++) {
      actions.setPropertyValue('a', 'transform.opacity', 25 + step / 10, 2, { interactive: true })
    }
    expect(valuesOf('transform.opacity')).toEqual([25, 35, 45])
    // Angles would show minus zero.
    expect(followDrag(0.3, 0.1, -0.2)).toBe(0)
    actions.setPropertyValue('a', 'transform.opacity', 50, 2)
    expect(valuesOf('transform.opacity')).toEqual([50, 50, 50])
    actions.setPropertyValue('a', 'transform.position', { x: 999, y: 130 }, 2, { interactive: true, axis: 'y' })
    expect(valuesOf('transform.position')).toEqual([
      { x: 0, y: 30 },
      { x: 200, y: 130 },
    ])
    actions.setPropertyValue('a', 'transform.position', { x: 1, y: 2 }, 0, { axis: 'x' })
    expect(valuesOf('transform.position')).toEqual([
      { x: 1, y: 30 },
      { x: 1, y: 130 },
    ])
  })

  it('gives texts whose keyframes are selected together the same new style, also between two of them', () => {
    const path = 'props.text.content'
    for (const [time, content] of ['10', '9', '8', '7'].entries()) actions.addOrUpdateKeyframe('t', path, time, content)
    const keys = propertyOf(path, 't').keyframes
    const selectedKeyframes = keys.slice(0, 3).map(({ id }) => ({ layerId: 't', path, kfId: id }))
    editorStore.setState({ selectedKeyframes, currentTime: 1.5 })
    const gold = { r: 1, g: 0.8, b: 0.2, a: 1 }
    actions.setPropertyValue('t', 'props.text.fill', gold, 1)
    actions.setTextRangeStyle('t', { underline: true })
    expect(propertyOf(path, 't').keyframes).toEqual(keys)
    const { props } = layerNamed('t')
    if (props.type !== 'text') throw new TypeError(props.type)
    const styles = [0, 1, 2, 3].map((time) => styleSnapshotAt(props.text, time)!)
    expect(styles.map(({ fill }) => fill.b === gold.b)).toEqual([true, true, true, false])
    expect(styles.map(({ styleRuns }) => styleRuns)).toEqual([
      [{ start: 0, end: 2, underline: true }],
      [{ start: 0, end: 1, underline: true }],
      [{ start: 0, end: 1, underline: true }],
      undefined,
    ])
  })

  it('makes settings that step hold, whatever their keyframes were', () => {
    actions.setPropertyValue('a', 'effects.fx.on', 1, 0)
    expect(propertyOf('effects.fx.on').keyframes.map(({ easing }) => easing)).toEqual(['hold', 'hold'])
    actions.setPropertyValue('a', 'blendMode', 'screen')
    expect(layerNamed('a').blendMode).toEqual({ value: 'screen', keyframes: [], holdOnly: true })
  })

  it('gives a stroke that becomes visible a width, also on the next new layer', () => {
    const red = { r: 1, g: 0, b: 0, a: 1 }
    actions.setPropertyValue('a', 'props.shape.stroke', red)
    expect(propertyOf('props.shape.strokeWidth').value).toBe(15)
    expect(rememberedPaints('shape')).toEqual({ strokeColor: red, strokeWidth: 15 })
    actions.setPropertyValue('a', 'props.shape.strokeWidth', 3)
    actions.setPropertyValue('a', 'props.shape.stroke', { ...red, g: 1 })
    expect(rememberedPaints('shape').strokeWidth).toBe(3)
  })

  it('changes nothing for an equal, damaged or locked value, or where there is no property', () => {
    editorStore.setState((draft) => {
      const { props } = draft.project.compositions[0]!.layers[2]!
      if (props.type === 'video') props.video.opticalFlow!.locked = true
    })
    const { project } = editorStore.getState()
    actions.setPropertyValue('a', 'transform.anchor', { x: 0, y: 0 })
    actions.setPropertyValue('a', 'transform.scale', { x: 100, y: 100 })
    actions.setPropertyValue('a', 'transform.rotation', Number.NaN)
    actions.setPropertyValue('a', 'tracking.t.point', { x: 1, y: 1 })
    actions.setPropertyValue('v', 'props.video.opticalFlow.enabled', 1)
    actions.setPropertyValue('nobody', 'transform.rotation', 1)
    expect(editorStore.getState().project.compositions[0]!.layers[1]).toBe(project.compositions[0]!.layers[1])
    expect(layerNamed('a').transform).toBe(project.compositions[0]!.layers[0]!.transform)
    expect(layerNamed('v')).toBe(project.compositions[0]!.layers[2])
  })
})

it('styles keyed text for the key that is seen, with a key of its own at the time', () => {
  actions.setPropertyValue('t', 'props.text.content', 'One')
  actions.toggleStopwatch('t', 'props.text.content', 0)
  actions.addOrUpdateKeyframe('t', 'props.text.content', 4, 'Two')
  actions.setPropertyValue('t', 'props.text.fontSize', 20, 4)
  actions.setPropertyValue('t', 'props.text.fontSize', 50, 2)
  const { props } = layerNamed('t')
  const text = props.type === 'text' ? props.text : null!
  expect(text.content.keyframes.map(({ time, value }) => [time, value])).toEqual([
    [0, 'One'],
    [2, 'One'],
    [4, 'Two'],
  ])
  expect(text.content.keyframes.map(({ id }) => text.styleStates?.[id]?.fontSize)).toEqual([96, 50, 20])
  actions.removeKeyframe('t', 'props.text.content', text.content.keyframes[1]!.id)
  actions.setTime(5)
  actions.removeKeyframes(
    text.content.keyframes.map(({ id }) => ({ layerId: 't', path: 'props.text.content', kfId: id })),
  )
  expect(layerNamed('t').props).toMatchObject({ text: { content: staticProperty('Two'), fontSize: { value: 20 } } })
  expect(layerNamed('t').props).not.toHaveProperty('text.styleStates')
})

it('gives a keyed text no key where its box is resized, which would keep the old words from there on', () => {
  actions.updateLayer('t', ({ props }) => {
    if (props.type === 'text') props.text.boxSize = staticProperty({ x: 100, y: 50 })
  })
  actions.toggleStopwatch('t', 'props.text.content', 0)
  actions.setPropertyValue('t', 'props.text.boxSize', { x: 200, y: 50 }, 2)
  actions.setPropertyValue('t', 'props.text.content', 'New date', 0)
  const { props } = layerNamed('t')
  const text = props.type === 'text' ? props.text : null!
  expect(text.boxSize).toEqual(staticProperty({ x: 200, y: 50 }))
  expect(text.content.keyframes.map(({ time, value }) => [time, value])).toEqual([[0, 'New date']])
})

it('starts and stops animating at the value of the time', () => {
  actions.toggleStopwatch('a', 'transform.opacity', 1.5)
  expect(propertyOf('transform.opacity')).toEqual(staticProperty(15))
  actions.toggleStopwatch('a', 'transform.opacity', 1.5)
  expect(propertyOf('transform.opacity').keyframes).toMatchObject([{ time: 1.5, value: 15, easing: 'linear' }])
  // In the second round of a loop.
  actions.addModifier('a', 'transform.position', 'loop')
  actions.toggleStopwatch('a', 'transform.position', 3)
  expect(propertyOf('transform.position')).toMatchObject({ value: { x: 100, y: 50 }, keyframes: [] })
})

it('leaves the value at the playhead when the last keyframes go, and nothing of them selected', () => {
  const refs = keyRefs('transform.position')
  actions.setTime(1)
  editorStore.setState({ selectedKeyframes: refs })
  actions.removeKeyframes(refs)
  expect(propertyOf('transform.position')).toEqual(staticProperty({ x: 100, y: 50 }))
  expect(editorStore.getState().selectedKeyframes).toEqual([])
  actions.undo()
  expect(valuesOf('transform.position')).toHaveLength(2)
})
