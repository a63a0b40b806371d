/*
 * Pins down what new layers get from the options, the composition and the stored defaults. Every
 * test runs on its own settings storage in memory, put in place before it and taken away after it,
 * so saved colours cannot leak between tests.
 */
import { afterEach, beforeEach, describe, expect, it } from 'vitest'
import { createMemorySettings, replaceSettingsStorage } from '../../base/settings-storage.ts'
import { newDocumentLayerColor, saveNewDocumentDefaults } from '../records/new-document-defaults.ts'
import { createComposition, createLayer } from './layer-factory.ts'

let restore: () => void
beforeEach(() => {
  restore = replaceSettingsStorage(createMemorySettings())
})
afterEach(() => restore())

describe('createLayer', () => {
  // Built while the tests are collected, before the first `beforeEach`, and shared by the tests of
  // this block. That works because `createLayer` only reads it.
  const comp = createComposition()

  it('gives nulls and adjustment layers no paint of the user', () => {
    // Options that an ordinary shape would take over, so the test fails if they reach a null or an
    // adjustment layer.
    const paint = { defaultStrokeWidth: 9, defaultFillPaint: { type: 'linear' } } as const
    const nullLayer = createLayer('shape', comp, { nullLayer: true, ...paint })
    expect(nullLayer.props).toMatchObject({
      shape: { fill: { value: { r: 1, g: 0, b: 0, a: 0 } }, strokeWidth: { value: 0 }, size: { value: { x: 100 } } },
    })
    expect(nullLayer.props).not.toHaveProperty('shape.fillPaint')
    expect(createLayer('shape', comp, { adjustment: true, ...paint })).toMatchObject({
      name: 'Adjustment Layer',
      adjustment: true,
      props: { shape: { size: { value: { x: 1920, y: 1080 } }, strokeWidth: { value: 0 } } },
    })
  })

  it('draws connectors with a stroke that can be seen', () => {
    const widthOf = (width: number) => createLayer('connector', comp, { defaultStrokeWidth: width }).props
    // The limit itself is excluded: 0.01 gives way to 15, while 0.02 is kept.
    expect(widthOf(0.01)).toMatchObject({ shape: { strokeWidth: { value: 15 } } })
    expect(widthOf(0.02)).toMatchObject({ shape: { strokeWidth: { value: 0.02 } } })
  })

  it('takes the length of a medium when it is known', () => {
    expect(createLayer('video', comp, { assetDuration: 4 }).outPoint).toBe(4)
    // Without a known length the layer ends with the composition, here at 10 seconds.
    expect(createLayer('video', comp).outPoint).toBe(10)
  })

  it('looks at the whole composition through a new camera', () => {
    const { threeD, transform } = createLayer('camera', comp)
    expect(threeD).toBe(true)
    // About -2666.67: the camera stands in front of the plane z = 0.
    expect(transform.position.value).toEqual({ x: 960, y: 540, z: -(50 * 1920) / 36 })
  })
})

it('keeps only colours that are whole as defaults of new layers', () => {
  const stored = saveNewDocumentDefaults({
    layerColors: { shapeFill: { r: 2, g: 0.5, b: -1 }, textFill: { r: 2, g: 'x', b: 0 }, other: { r: 0, g: 0, b: 0 } },
  })
  // Channels are clamped, 2 to 1 and -1 to 0, and a missing alpha becomes 1. One channel that is
  // no number discards the whole colour, and so does an unknown name.
  expect(stored).toEqual({ layerColors: { shapeFill: { r: 1, g: 0.5, b: 0, a: 1 } } })
  expect(newDocumentLayerColor('shapeFill')).toEqual({ r: 1, g: 0.5, b: 0, a: 1 })
  expect(newDocumentLayerColor('textFill')).toEqual({ r: 1, g: 1, b: 1, a: 1 })
})
