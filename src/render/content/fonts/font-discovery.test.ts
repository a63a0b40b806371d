/*
 * Runs the font search and the system scan against a fake desktop bridge that serves nine small
 * font files from memory. The tests run in order and share the module's cached file list as well
 * as the font registry, so the last one can check that the whole file caused a single listing.
 * Several file names mislead on purpose, which shows whether a result rests on the name of a file
 * or on its contents.
 */
import { afterAll, beforeAll, describe, expect, it } from 'vitest'
import { createFakeDesktopBridge } from '../../../bridge/testing/fake-desktop-bridge.ts'
import { fontFile } from '../../testing/font-fixture.ts'
import { loadFontFamilyBytes } from './font-bytes.ts'
import { rankFontFiles, scanSystemVariableFonts } from './font-discovery.ts'
import { parseFontFile } from './font-file-parser.ts'
import { familyAxes, isContinuousFamily } from './font-registry.ts'

const axes = [{ tag: 'wght', min: 100, initial: 400, max: 900 }]
const named = (text: string) => ({ axes, names: [{ id: 1, text }] })

/** Italic files are the larger ones, and are listed first. */
const variable = (family: string, style: string) =>
  fontFile({
    axes,
    emptyTables: ['gvar'],
    names: [
      { id: 1, text: family },
      { id: 2, text: style },
    ],
  })

/**
 * "Pellworm-It" doesn't match the pattern for italic names, so only its style text gives it away.
 * "MoorburgOther" fits a search for Moorburg by file name but names itself Another, and
 * "Unrelated" is the reverse.
 */
const files = new Map([
  ['/fonts/Oberau-Italic[wght].ttf', variable('Oberau', 'Light Italic')],
  ['/fonts/Oberau[wght].ttf', variable('Oberau', 'Light')],
  ['/fonts/Pellworm-It[wght].ttf', variable('Pellworm', 'Light Italic')],
  ['/fonts/Pellworm[wght].ttf', variable('Pellworm', 'Light')],
  ['/fonts/Moorburg-Bold.ttf', fontFile({ names: [{ id: 1, text: 'Moorburg' }] })],
  ['/fonts/Moorburg[wght].ttf', fontFile({ ...named('Moorburg'), emptyTables: ['gvar'] })],
  ['/fonts/MoorburgOther[wght].ttf', fontFile({ ...named('Another'), emptyTables: ['gvar'] })],
  ['/fonts/Niederau.ttf', fontFile(named('Niederau'))],
  ['/fonts/Unrelated.ttf', fontFile({ ...named('Moorburg'), emptyTables: ['gvar'] })],
])
const fake = createFakeDesktopBridge({
  listFontFiles: async () => [...files].map(([path, { length }]) => ({ path, size: length })),
  readFontFile: async (path) => files.get(path) ?? null,
})

// The bridge is looked up anew on each call, so setting it after the imports is early enough.
beforeAll(() => void (globalThis.quorvel = fake.bridge))
afterAll(() => void (globalThis.quorvel = undefined))

it('ranks font files by how likely they hold a family', () => {
  const entries = [
    'Acme-Regular.ttf',
    'AcmeSans-Bold.ttf',
    'AcmeSans-VariableFont_wght.ttf',
    'Other.ttf',
    'AcmeSans[wght].ttf',
    'AcmeSans.ttf',
  ].map((name) => ({ path: `C:\\Fonts\\${name}`, size: 1 }))
  const names = rankFontFiles('Acme Sans', entries).map(({ path }) => path.slice(9))
  // The scores are 110, 100, 100, 35 and 25. The two at 100 have equal sizes, so they keep the
  // order in which they were listed; "Other" matches no prefix and drops out.
  expect(names).toEqual([
    'AcmeSans[wght].ttf',
    'AcmeSans-VariableFont_wght.ttf',
    'AcmeSans.ttf',
    'AcmeSans-Bold.ttf',
    'Acme-Regular.ttf',
  ])
})

describe("the system's fonts", () => {
  it('give the variable file of a family, and are read only when their names fit', async () => {
    // The length identifies the file, since the search returns bytes and no path.
    expect((await loadFontFamilyBytes('Moorburg'))?.byteLength).toBe(files.get('/fonts/Moorburg[wght].ttf')!.length)
    expect([isContinuousFamily('Moorburg'), familyAxes('Moorburg')?.length]).toEqual([true, 1])
    expect(fake.callsOf('readFontFile').flat()).not.toContain('/fonts/Unrelated.ttf')
  })

  it('tell when a family has only fixed instances', async () => {
    await loadFontFamilyBytes('Niederau')
    // The file has an axis but no "gvar" table, so the axis is known while the family doesn't
    // count as continuous.
    expect([isContinuousFamily('Niederau'), familyAxes('Niederau')?.length]).toEqual([false, 1])
  })

  const isItalic = async (family: string) => parseFontFile((await loadFontFamilyBytes(family))!).isItalic

  // Both files score 110 by name and the larger italic one is opened first. The search must go on
  // after it to reach the upright one.
  it('give the upright file of a family that is searched for', async () => {
    expect(await isItalic('Pellworm')).toBe(false)
  })

  it('are searched once for variable ones', async () => {
    const scans = await Promise.all([scanSystemVariableFonts(), scanSystemVariableFonts()])
    // Niederau is missing because its file name doesn't look variable, so the scan never opens it.
    expect(scans[0]).toEqual(['Another', 'Moorburg', 'Oberau', 'Pellworm'])
    expect([scans[1] === scans[0], fake.callsOf('listFontFiles').length]).toEqual([true, 1])
    expect([await isItalic('Oberau'), await isItalic('Pellworm')]).toEqual([false, false])
  })
})
