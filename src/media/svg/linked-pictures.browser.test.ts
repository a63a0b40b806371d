/*
 * Checks which linked files a drawing may take in, and how its text is decoded. The table of
 * addresses tests the path rule alone; the other cases send whole files through `normalizeSvgFile`
 * and read the text that comes back. One case replaces the global desktop bridge, so it is cleared
 * after each case.
 */
import { afterEach, expect, it } from 'vitest'
import { createFakeDesktopBridge } from '../../bridge/testing/fake-desktop-bridge.ts'
import { importNotices } from '../import/import-notices.ts'
import { probeMediaFile } from '../import/media-probe.ts'
import { neighbourPath } from './linked-pictures.ts'
import { normalizeSvgFile } from './svg-size.ts'

afterEach(() => {
  globalThis.quorvel = undefined
})

// Addresses are decoded before they are judged: `%2e%2e` counts as `..` and is refused, while
// `100%.png` can't be decoded and is taken as it stands. `/home/u/arts` only shares its first
// letters with the folder, so it lies outside.
it.each([
  ['my%20photo.png', '/home/u/art', '/home/u/art/my photo.png'],
  ['./links/a.JPG', '/home/u/art', '/home/u/art/links/a.JPG'],
  ['100%.png', '/', '/100%.png'],
  ['file:///home/u/art/a.png', '/home/u/art', '/home/u/art/a.png'],
  ['links\\a.png', 'C:\\art', 'C:\\art\\links\\a.png'],
  ['file:///C:/art/a.png', 'C:\\art', 'C:\\art\\a.png'],
  ['../a.png', '/home/u/art', null],
  ['links/%2e%2e/%2E%2E/a.png', '/home/u/art', null],
  ['/home/u/arts/a.png', '/home/u/art', null],
  ['file:///D:/a.png', 'C:\\art', null],
  ['http://example.org/a.png', '/home/u/art', null],
  ['//example.org/a.png', '/home/u/art', null],
  ['\\\\example.org\\share\\a.png', 'C:\\art', null],
  ['letter.txt', '/home/u/art', null],
])('looks for the picture %s of a drawing in %s only beside or below it', (address, folder, path) => {
  expect(neighbourPath(address, folder)).toBe(path)
})

it('puts linked pictures into a packed drawing, and names those that are missing', async () => {
  const asked: string[] = []
  globalThis.quorvel = createFakeDesktopBridge({
    getPathForFile: () => '/art/a.svgz',
    openMediaFile: async (path: string) => {
      asked.push(path)
      return path === '/art/a.png' ? new File(['x'], 'a.png', { type: 'image/png' }) : null
    },
  }).bridge
  const notices: unknown[] = []
  const stop = importNotices.subscribe(({ notice }) => void notices.push(notice?.text))
  // Of the two neighbours the bridge has only a.png. The data address needs no file, and the link
  // of an `a` element is no picture.
  const text = `<svg xmlns="http://www.w3.org/2000/svg" xmlns:xlink="http://www.w3.org/1999/xlink" width="9" height="9">
    <image xlink:href="a.png"/><image href="b.png"/><image href="/etc/c.png"/><image href="data:,"/><a href="d.png"/></svg>`
  const packed = await new Response(new Blob([text]).stream().pipeThrough(new CompressionStream('gzip'))).blob()
  const file = await normalizeSvgFile(new File([packed], 'a.svgz'))
  stop()
  // `eA==` is the single byte of “x”. The attribute keeps its `xlink` prefix because only its
  // value is replaced.
  expect(await file!.text()).toContain('<image xlink:href="data:image/png;base64,eA=="/><image href="b.png"/>')
  // c.png lies outside the folder, so it is never asked for, yet the notice names it.
  expect(asked).toEqual(['/art/a.png', '/art/b.png'])
  expect(notices).toEqual([expect.stringContaining('“a.svgz” only links to “b.png”, “c.png”')])
})

// The byte FC is “ü” in both stated encodings but is not valid UTF-8. C3 BC is “ü” in UTF-8, which
// is expected to win over the stated encoding.
it.each([
  ['ISO-8859-1', [0xfc]],
  ['iso-8859-1', [0xc3, 0xbc]],
  ['windows-1250', [0xfc]],
])('reads the letters of a drawing that states %s and has %j for an umlaut', async (encoding, umlaut) => {
  const head = `<?xml version="1.0" encoding="${encoding}"?>\n<svg xmlns="http://www.w3.org/2000/svg" width="9" height="9">`
  const file = new File([head, '<text>Gr', Uint8Array.from(umlaut), 'n</text></svg>'], 'a.svg')
  const shown = (await normalizeSvgFile(file))!
  expect(await shown.text()).toContain('<text>Grün</text>')
  expect(await probeMediaFile(shown, 'image')).toMatchObject({ width: 9, height: 9 })
})

it('reads a drawing in UTF-16 that has only the size of its view box', async () => {
  const text = '\uFEFF<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 40 30"><text>Grün</text></svg>'
  // The units have the machine's byte order, which the leading FEFF reveals.
  const units = Uint16Array.from(text, (letter) => letter.charCodeAt(0))
  expect(await (await normalizeSvgFile(new File([units], 'a.svg')))!.text()).toMatch(/width="40".*Grün/)
})
