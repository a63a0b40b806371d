import { describe, expect, it } from 'vitest'
import type { Layer, LayerType } from '../records/layer-types.ts'
import type { Keyframe, Modifier, TextVariableModifier } from '../records/property-types.ts'
import { captureTextStyle } from '../text/style-snapshots.ts'
import { createComposition, createLayer, staticProperty } from './layer-factory.ts'
import { evaluateCompFrame } from './layer-render-state.ts'

const empty = createComposition({ width: 200, height: 100, duration: 10 })

function layer(id: string, members: Partial<Layer> = {}, type: LayerType = 'solid'): Layer {
  return { ...createLayer(type, empty), id, inPoint: 0, outPoint: 10, ...members }
}

function frameOf(layers: Layer[], t = 1) {
  return evaluateCompFrame({ ...empty, layers }, t).layers
}

describe('evaluateCompFrame', () => {
  it('draws visible layers from the bottom up, then hidden mattes that a drawn layer uses', () => {
    const layers = [
      layer('top', { matteLayerId: 'matte' }),
      layer('hidden', { visible: false }),
      layer('matte', { visible: false }),
      layer('ends', { outPoint: 1 }),
      layer('starts', { inPoint: 1, matteLayerId: 'matte' }),
      layer('later', { inPoint: 2, matteLayerId: 'hidden' }),
      layer('itself', { matteLayerId: 'itself' }),
      layer('sound', {}, 'audio'),
      layer('camera', {}, 'camera'),
    ]
    const states = frameOf(layers)
    expect(states.map((state) => [state.layer.id, state.isMatteSource])).toEqual([
      ['itself', false],
      ['starts', false],
      ['top', false],
      ['matte', true],
    ])
    expect(states[0]!.layer).toBe(layers[6])
  })

  it('shows nothing while only a sound is soloed', () => {
    expect(frameOf([layer('picture'), layer('sound', { solo: true }, 'audio')])).toEqual([])
  })

  it('keeps opacity between nothing and all', () => {
    const faded = (value: number) => {
      const plain = layer('a')
      return { ...plain, transform: { ...plain.transform, opacity: staticProperty(value) } }
    }
    expect(frameOf([faded(150), faded(-20), faded(25)]).map((state) => state.opacity)).toEqual([0.25, 0, 1])
  })

  it('begins with a solid line where keyframes open the gap between dashes', () => {
    const line = layer('a', {}, 'shape')
    if (line.props.type !== 'shape') throw new Error('Not a shape')
    const { shape } = line.props
    const key = (id: string, time: number, value: number) => ({ id, time, value, easing: 'linear' as const })
    shape.dash = staticProperty(8)
    const dashAt = (t: number) => (frameOf([line], t)[0]!.values as { dash: number }).dash
    shape.dashGap = { value: 0, keyframes: [key('a', 0, 0)] }
    expect(dashAt(0)).toBe(8)
    shape.dashGap = { value: 0, keyframes: [key('a', 0, 0), key('b', 2, 12)] }
    expect([dashAt(0), dashAt(1)]).toEqual([0, 8])
  })

  it('gives a keyed text the style that belongs to it, except what is keyed itself, and lets modifiers go on', () => {
    const text = layer('text', {}, 'text')
    if (text.props.type !== 'text') throw new Error('Not a text')
    const key = (value: number | string, time: number) => ({ id: `k${time}`, time, value, easing: 'hold' as const })
    const { text: props } = text.props
    const variable = {
      id: 'v',
      type: 'textvar',
      varName: 'time',
      mode: 'time',
      timeFormat: 'ss',
    } as TextVariableModifier
    props.content = {
      value: '',
      keyframes: [key('first', 0), key('at <time>', 2)] as Keyframe<string>[],
      modifiers: [variable],
    }
    props.styleRuns = [{ start: 0, end: 2, italic: true }]
    props.letterSpacing = { value: 0, keyframes: [key(7, 0) as Keyframe<number>] }
    const drift = { id: 'd', type: 'time', multiplier: { value: 10, keyframes: [] } } as unknown as Modifier
    props.fontSize = { value: 96, keyframes: [], modifiers: [drift] }
    const style = { ...captureTextStyle(props), fontSize: 50, letterSpacing: 3, fontFamily: 'Own' }
    props.styleStates = { k2: { ...style, styleRuns: [{ start: 3, end: 9, bold: true }] } }
    const [before, after] = [1, 5].map((t) => frameOf([text], t)[0]!)
    expect(before!.values).toMatchObject({
      content: 'first',
      fontFamily: 'Inter',
      fontSize: 106,
      styleRuns: [{ end: 2 }],
    })
    expect(before!.textState).toBeNull()
    expect(after!.values).toMatchObject({ content: 'at 5', fontFamily: 'Own', fontSize: 100, letterSpacing: 7 })
    expect(after!.values).toMatchObject({ styleRuns: [{ start: 3, end: 4, bold: true }] })
    expect(after!.textState).toBe(props.styleStates['k2'])
  })
})
