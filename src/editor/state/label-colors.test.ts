/*
 * Checks how label colours are chosen for layers and effects, and what is accepted from the user
 * and from storage.
 */
import { afterEach, expect, it } from 'vitest'
import { createComposition, createLayer } from '../../document/layers/layer-factory.ts'
import {
  effectLabelColor,
  LABEL_COLOR_BY_NAME as colors,
  LabelColorOverrides,
  layerLabelColor,
  normalizeLabelColorOverrides,
  PATH_LAYER_LABEL_COLOR,
} from './label-colors.ts'

const text = createLayer('text', createComposition())

// The choices live in the module, so one test's choice would otherwise reach the next.
afterEach(() => LabelColorOverrides.reset())

it('shows a layer in its own colour, else in that of its kind', () => {
  // An older text for Sand, translated on reading.
  expect(layerLabelColor({ ...text, labelColor: '#c58867' })).toBe(colors.Sand)
  expect(layerLabelColor({ ...text, labelColor: PATH_LAYER_LABEL_COLOR })).toBe(PATH_LAYER_LABEL_COLOR)
  expect(layerLabelColor(text)).toBe(colors.Purple)
  LabelColorOverrides.setColor('text', colors.Pink)
  // Not a text of the palette, so the call is ignored and Pink stays.
  LabelColorOverrides.setColor('text', 'red')
  expect(layerLabelColor(text)).toBe(colors.Pink)
  LabelColorOverrides.setColor('text', colors.Purple)
  // Choosing the default removes the entry instead of storing it.
  expect(LabelColorOverrides.get().colors).toEqual({})
})

it('takes from storage only known kinds and colours of the palette', () => {
  // The computed key makes `__proto__` an own entry instead of setting the prototype.
  const stored = { text: 'oklch(0.62 0.17 255)', solid: 'red', other: colors.Red, ['__proto__']: colors.Red }
  expect(normalizeLabelColorOverrides(stored)).toEqual({ text: colors.Blue })
  expect(normalizeLabelColorOverrides('text')).toEqual({})
})

it('gives an effect the same colour each time, and red while it is locked', () => {
  // The hash of 'abc' is 96354, which leaves 2 when divided by 8: the third of the eight colours.
  expect(effectLabelColor('abc')).toBe(colors.Yellow)
  const effect = { id: 'abc', effectId: 'blur', enabled: true, params: {}, labelColor: colors.Teal }
  expect(effectLabelColor('abc', effect)).toBe(colors.Teal)
  expect(effectLabelColor('abc', { ...effect, locked: true })).toBe(colors.Red)
})
