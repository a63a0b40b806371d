/*
 * Checks how render settings are read back, how output names and frame counts are formed, and
 * which outputs are refused. Each test starts with a memory store in place of the settings
 * storage, so the cases that read settings depend on nothing kept by the browser.
 */
import { afterEach, beforeEach, describe, expect, it } from 'vitest'
import { createMemorySettings, replaceSettingsStorage } from '../../base/settings-storage.ts'
import { matchingPreset } from './output-formats.ts'
import { frameFileName, sanitizeOutputName } from './output-names.ts'
import {
  openingFormat,
  outputFrameCount,
  readRenderSettings,
  RENDER_SETTINGS_KEY,
  renderSettingsError,
} from './render-settings.ts'

let restore: () => void
const store = (value: unknown) => {
  restore = replaceSettingsStorage(createMemorySettings({ [RENDER_SETTINGS_KEY]: JSON.stringify(value) }))
}
beforeEach(() => store({}))
afterEach(() => restore())

it('takes over of the stored settings what is still valid', () => {
  store({
    mode: 'audio',
    format: 'mp4',
    resIdx: 2.5,
    videoBitrateMbps: 0,
    guideSize: 500,
    guideColor: '#ABCDEF',
    jpegQuality: 50,
  })
  // Dropped are 2.5 as it is no whole number, 0 Mbps as it is below 1, and 500 as it is above 400.
  // The mode and the format are each valid alone, so the clash between them is left for
  // openingFormat to settle.
  expect(readRenderSettings()).toEqual({ mode: 'audio', format: 'mp4', guideColor: '#ABCDEF', jpegQuality: 50 })
  expect(openingFormat(readRenderSettings())).toEqual({ mode: 'audio', format: 'wav' })
  // An array also passes for an object, so it needs a refusal of its own.
  store([1])
  expect(readRenderSettings()).toEqual({})
})

// The long names are limited by UTF-8 bytes, not letters: 115 two-byte letters make 230 bytes, and
// after a one-byte "a" only 114 more fit, making 229. COM3 and CON are reserved device names on
// Windows.
it.each([
  ['  My Comp: Final ', 'My-Comp-Final'],
  ['a / b', 'a-b'],
  ['Title...', 'Title'],
  ['   ', 'render'],
  ['COM3', 'COM3_'],
  ['con.x', 'con_.x'],
  ['é'.repeat(200), 'é'.repeat(115)],
  [`a${'é'.repeat(200)}`, `a${'é'.repeat(114)}`],
])('makes a file name of %j', (text, name) => {
  expect(sanitizeOutputName(text)).toBe(name)
})

it('counts frames, and numbers their files', () => {
  const count = (end: number, fps: number) => outputFrameCount({ start: 0, end }, fps)
  // A begun frame counts: 1.001 s at 30 fps is 30.03, hence 31, and 10 s at 29.97 fps is 299.7,
  // hence 300.
  expect([count(1, 30), count(1.001, 30), count(10, 29.97), count(NaN, 30), count(0, 30)]).toEqual([30, 31, 300, 0, 0])
  expect(frameFileName('clip', 0, 12_000, 'png')).toBe('clip_00001.png')
})

describe('a render starts only', () => {
  const output = {
    mode: 'video',
    format: 'mp4',
    width: 1920,
    height: 1080,
    fps: 30,
    range: { start: 0, end: 5 },
  } as const
  const comp = { fps: 30, duration: 10 }
  // Each change is laid over the valid output above. 8192 x 4098 has two allowed sides but
  // 33,570,816 pixels, just over the limit.
  it.each([
    [{}, null],
    [{ width: 1921 }, 'even'],
    [{ width: 1921, format: 'png' }, null],
    [{ height: 12.5 }, 'whole numbers'],
    [{ width: 8192, height: 4098 }, 'megapixels'],
    [{ fps: 31 }, 'Frame rate must be between 0.001 and 30 fps.'],
    [{ fps: 31, mode: 'audio' }, null],
    [{ range: { start: 3, end: 3 } }, 'after the start'],
    [{ range: { start: 3, end: 11 } }, 'within the composition'],
  ] as const)('with valid settings: %j', (change, message) => {
    const error = renderSettingsError({ ...output, ...change }, comp)
    // Without an error the optional call yields undefined, so both members tell a pass from a
    // refusal.
    expect([error === null, error?.includes(message ?? '')]).toEqual([message === null, message ? true : undefined])
  })
})

it('tells which quality preset holds', () => {
  const standard = { videoBitrateMbps: 32, audioBitrateKbps: 192, jpegQuality: 92 }
  expect(matchingPreset(standard, 'video-audio', 'mp4')).toBe('standard')
  expect(matchingPreset({ ...standard, audioBitrateKbps: 1 }, 'video-audio', 'mp4')).toBeNull()
  expect(matchingPreset(standard, 'video', 'png')).toBeNull()
})
