import { expect, it } from 'vitest'
import { DEFAULT_OCIO_CONFIG, loadColorConfig } from './color-configs.ts'
import { colorSpaceProcessor, transformColor } from './color-transforms.ts'
import { briefErrorMessage, OcioFailure } from './ocio-module.ts'

it('converts colours without a browser too', async () => {
  const loaded = await loadColorConfig({ kind: 'builtin', name: DEFAULT_OCIO_CONFIG })
  const toLinear = colorSpaceProcessor(loaded, 'sRGB Encoded Rec.709 (sRGB)', 'Linear Rec.709 (sRGB)')
  expect(transformColor(toLinear, [0.5, 0, 1])).toEqual([0.21404, 0, 1].map((value) => expect.closeTo(value, 4)))
})

it('only shortens what the colour library says', () => {
  const text = 'The picture is too large. Lower the resolution.'
  expect(briefErrorMessage(new Error(text))).toBe(text)
  const failure = new OcioFailure(new Error("Error: The file '/luts/7f/a.cube' could not be loaded. At line (2): x."))
  expect(briefErrorMessage(failure)).toBe("The file 'a.cube' could not be loaded. See line 2.")
})
