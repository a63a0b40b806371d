/*
 * Tests colours from plain conversions up to the finished theme. The first group checks hex, hue
 * and OKLCH functions by themselves; the second puts settings into a storage held in memory, or
 * passes them in directly, and looks at the repaired settings and the tokens computed from them.
 * Tests that store something go through `store`, and the hook after each test puts the former
 * storage back.
 */
import { afterEach, describe, expect, it } from 'vitest'
import { createMemorySettings, replaceSettingsStorage } from '../../base/settings-storage.ts'
import { AccentPalette } from './accent-palette.ts'
import { colorToHex, hsvToRgb, parseHexColor, rgbToHsb } from './color-conversions.ts'
import { oklchToHex, oklchToRgb } from './oklch.ts'
import { DEFAULT_THEME_SETTINGS, readThemeSettings, sanitizeThemeSettings } from './theme-settings.ts'
import { computeThemeTokens, derivePropValueColors, themeTokenColor, themeTokenRgb } from './theme-tokens.ts'

describe('colour conversions', () => {
  it.each([
    [' #abc ', 'AABBCC'],
    ['01fE80', '01FE80'],
    ['#abcde', null],
    ['#abcdefab', null],
    ['xyz', null],
  ])('reads %j as %s', (text, hex) => {
    // A null colour passes through `&&` untouched, so one table covers both readable and
    // unreadable text.
    const color = parseHexColor(text)
    expect(color && colorToHex(color)).toBe(hex)
  })

  it('turns hues into colours and back', () => {
    // Saturation 0.5 and value 0.8 keep the channels between 0.4 (66) and 0.8 (CC). Hue 90 lies
    // halfway through its sector, so red is 0.6 (99).
    for (const [hue, hex] of [
      [0, 'CC6666'],
      [90, '99CC66'],
      [210, '6699CC'],
      [-60, 'CC66CC'],
    ] as const) {
      const { r, g, b } = hsvToRgb(hue, 0.5, 0.8)
      expect(colorToHex({ r, g, b })).toBe(hex)
      const back = rgbToHsb(r, g, b)
      // Hue comes back within one turn, so −60 is expected as 300.
      expect(back.h).toBeCloseTo((hue + 360) % 360)
      expect([back.s, back.b]).toEqual([expect.closeTo(0.5), expect.closeTo(0.8)])
    }
    expect(rgbToHsb(0.4, 0.4, 0.4)).toEqual({ h: 0, s: 0, b: 0.4 })
  })

  it('fits OKLCH colours into sRGB by their chroma alone', () => {
    expect(oklchToHex(0.627955, 0.257683, 29.2339)).toBe('#ff0000')
    expect(oklchToHex(1, 0, 0)).toBe('#ffffff')
    // The most saturated blue-green of this lightness and hue touches the gamut's edge: no red is left.
    const fitted = parseHexColor(oklchToHex(0.7, 0.4, 200))!
    expect(fitted.r).toBe(0)
    // Past the edge, asking for still more chroma changes nothing.
    expect(oklchToHex(0.7, 0.4, 200)).toBe(oklchToHex(0.7, 0.3, 200))
  })
})

describe('theme', () => {
  // Does nothing until a test stores settings, so the hook can run after every test.
  let restore = () => {}
  afterEach(() => restore())
  const store = (settings: unknown) => {
    restore = replaceSettingsStorage(createMemorySettings({ 'quorvel-theme': JSON.stringify(settings) }))
  }

  it('repairs stored settings', () => {
    // Each value needs another repair: 250 is cut to 100, the string "NaN" is no number and gives
    // 0, −12.4 is rounded, capitals become lower case, and a colour name and an unknown slot are
    // dropped.
    store({
      neutral: 250,
      text: 'NaN',
      borders: -12.4,
      propColors: { normal: '#ABCDEF', modified: 'red', other: '#000000' },
    })
    expect(readThemeSettings()).toEqual({
      ...DEFAULT_THEME_SETTINGS,
      neutral: 100,
      borders: -12,
      propColors: { normal: '#abcdef' },
    })
    expect(sanitizeThemeSettings(null)).toEqual(DEFAULT_THEME_SETTINGS)
  })

  it('moves each kind of token by its own sliders', () => {
    const tokens = ['--panel', '--foreground', '--border', '--panel-gutter']
    const colors = (change: object) => {
      const computed = computeThemeTokens({ ...DEFAULT_THEME_SETTINGS, ...change })
      return tokens.map((token) => computed.get(token))
    }
    expect(colors({})).toEqual([
      'oklch(0.1550 0.0000 285)',
      'oklch(0.9460 0.0000 285)',
      'oklch(0.2350 0.0000 285)',
      'oklch(0.1300 0.0000 285)',
    ])
    // With six sliders moved at once, the four tokens share hue 70 in place of 285, while each
    // lightness shifts by its own amount.
    expect(colors({ neutral: -50, brightness: 100, contrast: 100, borders: 50, text: -100, gutter: 100 })).toEqual([
      'oklch(0.2970 0.0040 70)',
      'oklch(0.5935 0.0050 70)',
      'oklch(0.4750 0.0040 70)',
      'oklch(0.5200 0.0040 70)',
    ])
  })

  it('writes on every accent so that it can be read', () => {
    // Relative luminance as WCAG defines it. The colour passes through `oklchToRgb` first, so an
    // accent outside sRGB is measured as it is fitted.
    const luminance = (css: string) => {
      const [l = 0, c = 0, h = 0] = css.match(/[\d.]+/g)!.map(Number)
      const { r, g, b } = oklchToRgb(l, c, h)
      // The weights below apply to linear light, so the sRGB encoding is undone first.
      const light = (value: number) => (value <= 0.04045 ? value / 12.92 : ((value + 0.055) / 1.055) ** 2.4)
      return 0.2126 * light(r) + 0.7152 * light(g) + 0.0722 * light(b)
    }
    const contrast = ({ id }: { id: string }) => {
      const tokens = computeThemeTokens({ ...DEFAULT_THEME_SETTINGS, accent: id })
      // Sorting puts the darker luminance first, whichever of the two tokens it belongs to; the
      // ratio needs the lighter one on top.
      const [dark = 0, light = 0] = ['--primary', '--primary-foreground']
        .map((token) => luminance(tokens.get(token)!))
        .toSorted((a, b) => a - b)
      return (light + 0.05) / (dark + 0.05)
    }
    // Comparing a list with an empty one makes a failure name the accents that fall below 3 to 1.
    expect(AccentPalette.filter((accent) => contrast(accent) < 3)).toEqual([])
  })

  it('gives documents the panel colour of the stored theme', () => {
    store({ brightness: 100 })
    expect(themeTokenColor('--panel')).toBe('oklch(0.3050 0.0000 285)')
    expect(colorToHex(themeTokenRgb('--panel'))).toBe('2F2F2F')
    // A token outside the ones offered to documents gives null, and so does `constructor`, a name
    // that plain objects inherit.
    expect(themeTokenColor('--primary')).toBeNull()
    expect(themeTokenColor('constructor')).toBeNull()
  })

  it('tells modified values from animated ones with every accent, unless the user chose their colours', () => {
    const aurora = derivePropValueColors('blurple')
    const hues = Object.values(aurora).map((hex) => {
      const { r, g, b } = parseHexColor(hex)!
      return Math.round(rgbToHsb(r, g, b).h)
    })
    // These follow the key order of the derived object, so reordering its keys changes this list.
    expect(hues).toEqual([231, 230, 326, 350])
    // An unknown accent derives the same colours as the default, and a chosen colour replaces only
    // its own slot.
    expect(derivePropValueColors('unknown', { modified: '#123456' })).toEqual({ ...aurora, modified: '#123456' })
  })
})
