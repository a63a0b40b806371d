/*
 * Runs the diagnosis against fake fonts and checks which verdict comes out. The fonts come either
 * from a fake desktop bridge with files or from a stubbed queryLocalFonts. Both are globals that
 * diagnoseFont looks up at each call, so a test can swap them between two calls. The last test
 * covers the console function and the order of its output.
 */
import { afterEach, expect, it, vi } from 'vitest'
import { createFakeDesktopBridge } from '../../../bridge/testing/fake-desktop-bridge.ts'
import { setFamilyContinuity } from '../../../render/content/fonts/font-registry.ts'
import { fontFile } from '../../../render/testing/font-fixture.ts'
import { installFontDiagnostic } from './font-console.ts'
import { diagnoseFont } from './font-diagnostic.ts'

const axes = [{ tag: 'wght', min: 100, initial: 400, max: 900 }]
/**
 * The empty gvar table is enough for the parser to count this file as continuous. The other one
 * has neither axes nor deltas.
 */
const variable = fontFile({ axes, names: [{ id: 1, text: 'Moorburg' }], emptyTables: ['gvar'] })
const fixed = fontFile({ names: [{ id: 1, text: 'Moorburg' }] })

function useHost(files: Record<string, Uint8Array<ArrayBuffer> | null>) {
  globalThis.quorvel = createFakeDesktopBridge({
    listFontFiles: async () => Object.keys(files).map((path) => ({ path, size: 1000 })),
    // A path that maps to null is listed but can't be read.
    readFontFile: async (path) => files[path] ?? null,
  }).bridge
}

function useInstalled(fonts: [family: string, file: Uint8Array<ArrayBuffer>][]) {
  const listed = fonts.map(([family, file]) => ({ family, style: 'Regular', blob: async () => new Blob([file]) }))
  vi.stubGlobal('queryLocalFonts', async () => listed)
}

afterEach(() => {
  // The bridge is assigned directly and not stubbed, so unstubAllGlobals wouldn't remove it.
  globalThis.quorvel = undefined
  vi.unstubAllGlobals()
})

it('compares the files of the host with what the registry knows', async () => {
  useHost({ '/f/Moorburg[wght].ttf': variable, '/f/Moorburg-Bold.ttf': null })
  const { desktopFiles, desktopFilesConsidered, verdict } = await diagnoseFont('Moorburg')
  expect(desktopFilesConsidered).toBe(2)
  expect(desktopFiles).toMatchObject([
    { continuous: true, familyNames: ['Moorburg'], parsedAxes: ['wght 100..900 (default 400)'], error: null },
    { error: 'read returned null (outside the font directories, or unreadable)' },
  ])
  // Has to run before the continuity is set below, as the registry keeps that for the calls that
  // follow.
  expect(verdict).toMatch(/^CAUSE 5 .*continuity as undefined for "Moorburg"/)
  setFamilyContinuity('Moorburg', true)
  // The registry now agrees on the continuity but still knows no axes, which is the next thing to
  // be checked.
  expect((await diagnoseFont('Moorburg')).verdict).toMatch(/^CAUSE 6/)

  // Both files are listed, but neither ranks for this name.
  expect((await diagnoseFont('Xylo')).verdict).toMatch(/^CAUSE 3 .*none of the 2 installed/)
  useHost({ '/f/Moorburg.ttf': fixed })
  expect((await diagnoseFont('Moorburg')).verdict).toMatch(/^CAUSE 4 .*1 file/)
})

it('looks at the installed fonts when there is no host', async () => {
  const verdictOf = async (family: string) => (await diagnoseFont(family)).verdict
  expect(await diagnoseFont('Acme')).toMatchObject({ desktopFiles: null, desktopFilesConsidered: null })
  expect(await verdictOf('Acme')).toMatch(/unavailable/)
  useInstalled([])
  expect(await verdictOf('Acme')).toMatch(/zero fonts/)
  useInstalled([
    ['Acme', fixed],
    ['Niederau Text', variable],
  ])
  expect(await verdictOf('Xylo')).toMatch(/^Nothing enumerated/)
  expect(await verdictOf('Acme')).toMatch(/^CAUSE 2a/)
  // The query is part of "Niederau Text" without being equal to it, so one record is related and
  // none is exact.
  expect(await verdictOf('Niederau')).toMatch(/^CAUSE 1 .*1 related/)
  const { records, verdict } = await diagnoseFont('Niederau Text')
  expect(records).toMatchObject([{ signature: 'sfnt (TrueType 1.0)', hasFvarTable: true, error: null }])
  expect(verdict).toMatch(/^Axes parsed fine .*wght 100\.\.900/)
  // A rejected enumeration leaves no fonts. Its error is put before the verdict, parted by a bar.
  vi.stubGlobal('queryLocalFonts', async () => Promise.reject(new TypeError('not now')))
  expect(await verdictOf('Acme')).toMatch(/^Enumeration threw TypeError: not now \| /)
})

it('prints its report in the console', async () => {
  const lines: unknown[][] = []
  vi.spyOn(console, 'log').mockImplementation((...line) => void lines.push(line))
  vi.spyOn(console, 'table').mockImplementation(() => {})
  installFontDiagnostic()
  const report = await globalThis.__fontDiagnostic!('Acme')
  expect(lines.at(-1)).toEqual(['[zel] VERDICT:', report.verdict])
  vi.restoreAllMocks()
})
