/*
 * Exercises colour management from name lookup to drawn pixels, on a real GPU context from the
 * pass bench. One configuration is loaded before all tests, and its default settings are the base
 * from which the tests derive variants. The name and effect description tests need no drawing; the
 * others upload a tiny float picture, run it through an `OcioGpuProcessor` and read back single
 * pixels. There, the matching prepare call has to come before a transform is asked for.
 */
import { afterEach, beforeAll, describe, expect, it, vi } from 'vitest'
import { bytesToBase64 } from '../../../base/base64.ts'
import type { Asset, ColorConfigRef, ColorManagementSettings } from '../../../document/records/document-types.ts'
import { passBench, picture, pixelAt, type Pixel } from '../../testing/pass-bench.ts'
import { DEFAULT_OCIO_CONFIG, loadColorConfig, ocioConfigKey, type LoadedColorConfig } from './color-configs.ts'
import { ocioEffectTransformSpec } from './color-effects.ts'
import {
  ACES_AP1_SPACES,
  assetColorSpaceName,
  defaultColorManagementSettings,
  findColorSpaceName,
  firstKnownColorSpace,
  resolveDisplayView,
  workingColorSpaceName,
} from './color-space-names.ts'
import { OcioGpuProcessor } from './ocio-gpu-processor.ts'

const ref: ColorConfigRef = { kind: 'builtin', name: DEFAULT_OCIO_CONFIG }
const { gl, upload, target, read } = passBench()
const black = { r: 0, g: 0, b: 0, a: 0 }
let loaded: LoadedColorConfig
let settings: ColorManagementSettings

// Both are unset while the `describe` bodies run, so read them only inside tests or in functions
// that tests call.
beforeAll(async () => {
  loaded = await loadColorConfig(ref)
  settings = defaultColorManagementSettings(loaded.info, ref)
})
// Brings `console.warn` back even when an expectation fails before its test ends.
afterEach(() => vi.restoreAllMocks())

const text = (value: string) => bytesToBase64(new TextEncoder().encode(value))
/** Twice as bright, by a 3D table of two entries a side. */
const cube = `LUT_3D_SIZE 2
${[0, 1, 2, 3, 4, 5, 6, 7].map((at) => `${(at & 1) * 2} ${(at >> 1) & 1} ${at >> 2}`).join('\n')}
`
/**
 * The table runs through red fastest and doubles red alone: entry 1 is `2 0 0`, entry 6 is `0 1
 * 1`.
 */
const lut = { id: '0123456789abcdef01234567', name: 'my lut (final).cube', data: text(cube) }

describe('names', () => {
  it('are found in any letter case and by alias, roles only among candidates', () => {
    expect(['ACEScg', 'acescg', 'lin_ap1'].map((name) => findColorSpaceName(loaded, name))).toEqual(
      Array(3).fill('ACEScg'),
    )
    // The same role resolves one line below, because only `firstKnownColorSpace` goes on to the
    // roles after the names.
    expect(findColorSpaceName(loaded, 'scene_linear')).toBeUndefined()
    expect(firstKnownColorSpace(loaded, ['', 'scene_linear'])).toBe('ACEScg')
    expect(firstKnownColorSpace(loaded, ACES_AP1_SPACES)).toBe('ACEScg')
  })

  it('fall back to what the configuration has', () => {
    // The working space in these settings exists, but it is passed over while `enabled` is false.
    const srgb = workingColorSpaceName(loaded, { ...settings, enabled: false })
    expect(settings.workingSpace).toBe('ACEScg')
    expect(srgb).toBe('sRGB Encoded Rec.709 (sRGB)')
    expect(assetColorSpaceName(loaded, { hdr: { format: 'exr', primaries: 'ap1' } })).toBe('ACEScg')
    // Without `hdr` the candidates are the sRGB texture spaces, the same list that gave `srgb`
    // above.
    expect(assetColorSpaceName(loaded, { colorSpace: 'gone' })).toBe(srgb)
    const { display, view } = settings
    expect(resolveDisplayView(loaded, 'gone', 'gone')).toEqual({ display, view })
  })
})

it('keeps the files of a custom configuration apart, and inside their folder', async () => {
  const config = text(
    'ocio_profile_version: 2\nroles: {default: raw}\ndisplays:\n  sRGB:\n    - !<View> {name: Raw, colorspace: raw}\ncolorspaces:\n  - !<ColorSpace> {name: raw}\n',
  )
  const own = (path: string, note: string): ColorConfigRef => ({
    kind: 'custom',
    name: 'Studio',
    configPath: '/config.ocio',
    files: [
      { path: 'config.ocio', data: config },
      { path, data: text(note) },
    ],
  })
  // Path and length are equal here, so the key has to depend on what the files contain.
  expect(ocioConfigKey(own('a.txt', '1'))).not.toBe(ocioConfigKey(own('a.txt', '2')))
  expect((await loadColorConfig(own('luts/a.txt', '1'))).info.colorSpaces.map(({ name }) => name)).toEqual(['raw'])
  await expect(loadColorConfig(own('../../luts/a.txt', '1'))).rejects.toThrow('outside its folder')
  // The later `files` replaces the one from the spread; its YAML list is never closed, so parsing
  // fails.
  const broken = loadColorConfig({
    ...own('a.txt', '1'),
    files: [{ path: 'config.ocio', data: text('a: [') }],
  } as ColorConfigRef)
  await expect(broken).rejects.toThrow(/^Loading the OCIO profile 'config.ocio' failed/)
})

describe('effects', () => {
  // Reads `loaded` at the call, after `beforeAll` has filled it.
  const spec = (effectId: string, params: Record<string, unknown>) =>
    ocioEffectTransformSpec(loaded, undefined, effectId, params, [lut])

  it('do nothing with equal spaces, an unknown look or a missing file', () => {
    expect(spec('ocio-colorspace', { inputSpace: '', outputSpace: 7 })).toBeNull()
    expect(spec('ocio-look', { look: 'gone' })).toBeNull()
    expect(spec('lut', { file: 'gone' })).toBeNull()
    expect(spec('blur', {})).toBeNull()
    // Unlike a look or a file, an unknown display is replaced by the configuration's own, so a
    // transform is still described.
    expect(spec('ocio-display', { display: 'gone', view: '' })?.key).toContain(settings.view)
  })

  it('go to the space of a file from the working space of the moment', async () => {
    const processor = new OcioGpuProcessor(gl)
    const source = upload(
      picture(1, 1, () => [0.5, 0.5, 0.5, 1]),
      'rgba32f',
    )
    const output = target(1, 1, 'rgba32f')
    // These parameters stay the same in both runs; only the settings given to `prepareEffects`
    // change.
    const params = { file: lut.id, workingSpace: 'ACEScg' }
    const redIn = async (workingSpace: string) => {
      await processor.prepareEffects({ ...settings, enabled: true, workingSpace }, true)
      processor.runEffect(processor.effectTransform('ocio-file', params, [lut])!, source.texture, output, 1)
      return pixelAt(read(output), 0, 0)[0]!
    }
    // Transforms are remembered by key, so this also fails if the key leaves out the working
    // space: the second run would then reuse the first one's transform.
    expect(Math.abs((await redIn('ACEScg')) - (await redIn('ACEScct')))).toBeGreaterThan(0.05)
    processor.destroy()
  })

  it('apply a LUT file with their mix, and report a damaged one once', async () => {
    const processor = new OcioGpuProcessor(gl)
    // Effects need a loaded configuration even without settings; until then `effectTransform`
    // answers null.
    await processor.prepareEffects(undefined, true)
    const source = upload(
      picture(1, 1, () => [0.25, 0.5, 0.5, 0.5]),
      'rgba32f',
    )
    const output = target(1, 1, 'rgba32f')
    processor.runEffect(processor.effectTransform('lut', { file: lut.id }, [lut])!, source.texture, output, 0.5)
    // Red 0.25 becomes 0.5 by the table, and a mix of 0.5 lands halfway, at 0.375. Green, blue and
    // alpha keep their values.
    expect(pixelAt(read(output), 0, 0)).toEqual([
      expect.closeTo(0.375, 4),
      expect.closeTo(0.5),
      expect.closeTo(0.5),
      0.5,
    ])

    const warn = vi.spyOn(console, 'warn').mockImplementation(() => {})
    const broken = { id: 'broken', name: '..', data: text('no table') }
    // The first call fails while building and stores null under the key. The second finds that
    // null and returns before building, so there is no second warning.
    for (let time = 0; time < 2; time++) {
      expect(processor.effectTransform('lut', { file: 'broken' }, [broken])).toBeNull()
    }
    expect(warn.mock.calls).toEqual([[expect.stringMatching(/^\[ocio\] lut: /)]])
    processor.destroy()
  })
})

describe('a managed frame', () => {
  const assets: Asset[] = [
    { id: 'photo', name: 'photo.png', type: 'image' },
    { id: 'render', name: 'render.exr', type: 'image', colorSpace: 'ACEScg' },
    { id: 'song', name: 'song.wav', type: 'audio' },
  ]

  it('takes pictures and colours into the working space and shows them as they were', async () => {
    const processor = new OcioGpuProcessor(gl)
    // A tone mapping view would change the colours, and the comparison with the original at the
    // end could not hold.
    const untoned = loaded.info.views[settings.display]!.find((view) => /un-?tone/i.test(view))!
    expect(await processor.prepare({ ...settings, view: untoned }, assets)).toBe(true)
    // This asset is in the working space already, so there is no pass to run.
    expect(processor.inputFor('render')).toBeNull()
    const color: Pixel = [0.8, 0.4, 0.2, 1]
    const source = upload(
      picture(2, 1, (x) => (x === 0 ? color : [1, 1, 1, 0])),
      'rgba32f',
    )
    const working = target(2, 1, 'rgba32f')
    processor.runInput(processor.inputFor('photo')!, source.texture, working)
    // The same colour converted without the GPU, to compare the shader's result with.
    const { r, g, b } = processor.toWorking({ r: 0.8, g: 0.4, b: 0.2, a: 1 })
    expect(pixelAt(read(working), 0, 0)).toEqual([r, g, b, 1].map((value) => expect.closeTo(value, 3)))
    // Rules out a conversion that does nothing, which would leave red at 0.8 and still pass the
    // comparison above.
    expect(r).toBeLessThan(0.6)
    // The source pixel is white with zero alpha; none of its colour may remain.
    expect(pixelAt(read(working), 1, 0)).toEqual([0, 0, 0, 0])

    const shown = target(2, 1)
    processor.runDisplay(working.texture, { fbo: shown.fbo, width: 2, height: 1 }, black)
    // A precision of 1.9 allows a difference of about 0.0063, some 1.6 steps of an 8-bit channel.
    expect(pixelAt(read(shown), 0, 0)).toEqual(color.map((value) => expect.closeTo(value, 1.9)))
    expect(pixelAt(read(shown), 1, 0)).toEqual([0, 0, 0, 0])

    expect(await processor.prepare({ ...settings, enabled: false }, assets)).toBe(false)
    expect(processor.active).toBe(false)
    // The name is checked before the new state is stored, so a failed `prepare` leaves the
    // processor as it was, here inactive.
    await expect(processor.prepare({ ...settings, workingSpace: 'gone' }, assets)).rejects.toThrow(
      'OCIO working space "gone" does not exist in the active config.',
    )
    processor.destroy()
  })
})
