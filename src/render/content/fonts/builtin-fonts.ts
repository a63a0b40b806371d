import cyrillicUrl from '@fontsource-variable/inter/files/inter-cyrillic-wght-normal.woff2?url'
import cyrillicExtUrl from '@fontsource-variable/inter/files/inter-cyrillic-ext-wght-normal.woff2?url'
import greekUrl from '@fontsource-variable/inter/files/inter-greek-wght-normal.woff2?url'
import greekExtUrl from '@fontsource-variable/inter/files/inter-greek-ext-wght-normal.woff2?url'
import latinExtUrl from '@fontsource-variable/inter/files/inter-latin-ext-wght-normal.woff2?url'
import vietnameseUrl from '@fontsource-variable/inter/files/inter-vietnamese-wght-normal.woff2?url'
import unicodeRanges from '@fontsource-variable/inter/unicode.json'
import { hasFontFaces, loadFontFace } from './font-platform.ts'
import { bumpFamilyRevision, FONT_LOADER_PRIORITY, registerFontLoader } from './font-registry.ts'

const FONT_PATH = '/fonts/inter-variable-latin.woff2'
/** Fractions such as ⅓, ← and → and ≈ ≠ ≤ ≥ of the whole InterVariable.woff2 (npm inter-ui 4.1.1, opsz 14). */
const SIGNS_PATH = '/fonts/inter-variable-signs.woff2'
/** What the first file lacks, such as Polish, Czech and Turkish letters. */
const MORE_LETTERS = [
  [SIGNS_PATH, 'U+2150-215E, U+2189, U+2190, U+2192, U+2248, U+2260, U+2264-2265'],
  [cyrillicExtUrl, unicodeRanges['cyrillic-ext']],
  [cyrillicUrl, unicodeRanges.cyrillic],
  [greekExtUrl, unicodeRanges['greek-ext']],
  [greekUrl, unicodeRanges.greek],
  [vietnameseUrl, unicodeRanges.vietnamese],
  [latinExtUrl, unicodeRanges['latin-ext']],
] as const
const ALL_WEIGHTS = { weight: '100 900', style: 'normal' } as const
/** Both are drawn by the same variable font, in every weight. */
export const BUILTIN_FAMILIES = ['Inter', 'Geist']

let isRegistered = false

/** A worker's own address may be a blob, against which paths can't be resolved. */
const fullUrl = (path: string) => new URL(path, globalThis.location.origin).href

/** Makes the fonts that every project can count on known to this thread; the page and each worker call it once. */
export function registerBuiltinFonts(): void {
  if (isRegistered || !hasFontFaces()) return
  isRegistered = true
  const url = fullUrl(FONT_PATH)
  for (const family of BUILTIN_FAMILIES) {
    const load = async () => {
      const response = await fetch(url)
      return response.ok ? response.arrayBuffer() : null
    }
    registerFontLoader(family, load, { priority: FONT_LOADER_PRIORITY.variableFile, continuous: true })
    const more = MORE_LETTERS.map(([path, unicodeRange]) =>
      loadFontFace(family, `url(${fullUrl(path)})`, { ...ALL_WEIGHTS, unicodeRange }),
    )
    // Of faces that have the same letter, the last one draws it.
    loadFontFace(family, `url(${url})`, ALL_WEIGHTS).then(
      () => bumpFamilyRevision(family),
      () => undefined,
    )
    void Promise.allSettled(more).then(() => bumpFamilyRevision(family))
  }
}
