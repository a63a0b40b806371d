import { expect, it } from 'vitest'
import { missingFonts } from './missing-fonts.ts'

it('names the fonts that neither the system nor the program has', async () => {
  const families = ['Nowhere Sans', 'DejaVu Sans', 'Inter', 'DejaVu Sans Mono', 'Nowhere Sans', 'No "Such" Font']
  expect(await missingFonts(families)).toEqual(['Nowhere Sans', 'No "Such" Font'])
})
