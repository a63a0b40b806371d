import { afterEach, expect, it } from 'vitest'
import { createMemorySettings, replaceSettingsStorage } from '../../../base/settings-storage.ts'
import { colorToHex } from '../../../document/color/color-conversions.ts'
import { DEFAULT_THEME_SETTINGS, readThemeSettings } from '../../../document/color/theme-settings.ts'
import { themeTokenColor, themeTokenRgb } from '../../../document/color/theme-tokens.ts'
import { applyStoredTheme, applyTheme } from './apply-theme.ts'
import { parseCssColor } from './css-color.ts'
import { sampleScreenColor } from './eyedropper.ts'

afterEach(() => {
  document.body.replaceChildren()
  document.documentElement.style.background = ''
})

it('recolours the page and remembers the settings', () => {
  const restore = replaceSettingsStorage(createMemorySettings())
  const shown = (token: string) => getComputedStyle(document.documentElement).getPropertyValue(token)
  applyTheme({ ...DEFAULT_THEME_SETTINGS, accent: 'teal', brightness: 400, gutter: 20 })
  expect(readThemeSettings()).toEqual({ ...DEFAULT_THEME_SETTINGS, accent: 'teal', brightness: 100, gutter: 20 })
  expect(shown('--primary')).toBe('oklch(0.5833 0.1044 182.1)')
  expect(shown('--panel')).toBe(themeTokenColor('--panel'))
  expect(colorToHex(parseCssColor(shown('--panel'))!)).toBe(colorToHex(themeTokenRgb('--panel')))
  applyTheme(DEFAULT_THEME_SETTINGS, { persist: false })
  expect(shown('--panel')).toBe('oklch(0.1550 0.0000 285)')
  applyStoredTheme()
  expect(shown('--panel')).toBe('oklch(0.3050 0.0000 285)')
  restore()
})

it.each([
  ['rebeccapurple', { r: 0.4, g: 0.2, b: 0.6, a: 1 }],
  ['#010203', { r: 1 / 255, g: 2 / 255, b: 3 / 255, a: 1 }],
  ['rgb(1 2 3)', { r: 1 / 255, g: 2 / 255, b: 3 / 255, a: 1 }],
  ['rgb(255 0 0 / 20%)', { r: 1, g: 0, b: 0, a: 0.2 }],
  ['no colour', null],
  ['none', null],
  ['transparent', null],
  ['', null],
])('reads the CSS colour %j', (text, color) => {
  expect(parseCssColor(text)).toEqual(color)
})

it('samples what the elements of the page show together', () => {
  const cover = (background: string) => {
    const element = document.createElement('div')
    element.style.cssText = `position: fixed; inset: 0; background: ${background}`
    document.body.append(element)
    return element
  }
  // Style sheets of other tests may have given the page a colour.
  for (const element of [document.documentElement, document.body]) element.style.background = 'none'
  cover('').setAttribute('data-color-eyedropper-overlay', '')
  expect(sampleScreenColor(5, 5)).toBeNull()
  cover('lime')
  cover('rgb(0 0 255)')
  cover('rgb(255 0 0 / 20%)')
  cover('white').setAttribute('data-color-eyedropper-overlay', '')
  expect(sampleScreenColor(5, 5)).toEqual({ r: expect.closeTo(0.2), g: 0, b: expect.closeTo(0.8) })
})
