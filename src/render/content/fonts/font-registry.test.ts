import { describe, expect, it, vi } from 'vitest'
import {
  axisDistance,
  fontVariationSettingsValue,
  nonDefaultAxisValues,
  quantizeAxisValues,
  resolveAxisValues,
} from './axis-values.ts'
import { cachedFontBytes, loadFontFamilyBytes } from './font-bytes.ts'
import {
  continuousFamilyFor,
  FONT_LOADER_PRIORITY,
  familyAxes,
  fontRegistryVersion,
  isContinuousFamily,
  registerFontLoader,
  registerParsedFont,
  setFamilyAxes,
  setFamilyContinuity,
  subscribeFontRegistry,
} from './font-registry.ts'

const weight = { tag: 'wght', name: 'Weight', min: 100, default: 400, max: 900 }
const width = { tag: 'wdth', name: 'Width', min: 50, default: 100, max: 200 }
const bytes = (length: number) => () => Promise.resolve(new ArrayBuffer(length))

describe('the font registry', () => {
  it('finds the axes of the closest name that means the same family', () => {
    setFamilyAxes('Corbel', [weight])
    setFamilyAxes('Corbel Tight', [weight, width])
    expect(familyAxes('Corbel Display')).toEqual([weight])
    expect(familyAxes('Corbelled')).toBeUndefined()
    setFamilyAxes('Corbel Tight', [width])
    expect(familyAxes('Corbel Tight')).toHaveLength(2)
  })

  it('replaces a loader only by a better one, whose bytes then count', async () => {
    const { instanced, variableFile } = FONT_LOADER_PRIORITY
    registerFontLoader('Dax', bytes(1))
    expect((await loadFontFamilyBytes('Dax'))?.byteLength).toBe(1)
    registerFontLoader('Dax', bytes(2), { priority: instanced, continuous: true })
    expect(cachedFontBytes('Dax')?.byteLength).toBe(1)
    registerFontLoader('Dax', bytes(3), { priority: variableFile, continuous: true })
    expect(cachedFontBytes('Dax')).toBeNull()
    registerFontLoader('Dax', bytes(4), { priority: variableFile, continuous: true })
    expect((await loadFontFamilyBytes('Dax'))?.byteLength).toBe(3)
    setFamilyContinuity('Dax', false)
    expect(isContinuousFamily('Dax')).toBe(true)
  })

  it('knows a file under its own names and the one that was asked for', () => {
    const parsed = { axes: [weight], continuous: true, familyNames: ['Elan VF'], isItalic: false }
    registerParsedFont(parsed, bytes(1), 'Elan')
    expect([isContinuousFamily('Elan VF'), isContinuousFamily('Elan')]).toEqual([true, undefined])
    expect([familyAxes('Elan'), continuousFamilyFor('Elan')]).toEqual([[weight], 'Elan VF'])
  })

  it('tells its listeners once, however much changes at a time', async () => {
    await vi.waitFor(() => undefined)
    const before = fontRegistryVersion()
    const listener = vi.fn<() => void>()
    const stop = subscribeFontRegistry(listener)
    setFamilyAxes('Fago', [weight])
    setFamilyAxes('Frutus', [weight])
    await vi.waitFor(() => expect(listener).toHaveBeenCalled())
    expect([listener.mock.calls.length, fontRegistryVersion()]).toEqual([1, before + 1])
    stop()
  })
})

describe('axis values', () => {
  setFamilyAxes('Gill VF', [weight, width])
  setFamilyAxes('Slab VF', [width])

  it('take the weight only where the font has one, or may have one', () => {
    expect(resolveAxisValues('Gill VF', { wdth: 300, GRAD: 5 }, 950)).toEqual({ wdth: 200, wght: 900 })
    expect(resolveAxisValues('Slab VF', undefined, 700)).toBeUndefined()
    expect(resolveAxisValues('Nobody', undefined, 700)).toBeUndefined()
    expect(resolveAxisValues('Nobody', { GRAD: 5 }, 700)).toEqual({ GRAD: 5, wght: 700 })
  })

  it('are moved from where the style has them, or from the font', () => {
    expect(resolveAxisValues('Gill VF', undefined, 600, { wght: 50, wdth: -20 })).toEqual({ wght: 650, wdth: 80 })
    expect(resolveAxisValues('Gill VF', undefined, 600, { wght: 999, wdth: 0 })).toEqual({ wght: 900 })
  })

  it('come in 200 steps, so that animations use few faces', () => {
    expect(quantizeAxisValues('Gill VF', { wght: 437.3, wdth: 100.3 })).toEqual({ wght: 436, wdth: 100.25 })
    expect(quantizeAxisValues('Nobody', { GRAD: 1.23456 })).toEqual({ GRAD: 1.23 })
    expect(axisDistance('Gill VF', { wght: 500 }, { wdth: 200 })).toBeCloseTo(100 / 150)
  })

  it('are written as CSS has them', () => {
    expect(fontVariationSettingsValue({ wght: 700, wdth: 87.5, custom: 3 })).toBe('"wdth" 87.5, "wght" 700')
    expect(nonDefaultAxisValues({ wght: 400, wdth: 500 }, [weight, width])).toEqual({ wdth: 200 })
  })
})
