import type { Composition } from '../../../document/records/document-types.ts'
import { fontFamiliesOf } from '../../../document/text/font-families.ts'
import { BUILTIN_FAMILIES } from './builtin-fonts.ts'
import { loadFontFamilyBytes } from './font-bytes.ts'
import { listLocalFonts } from './font-discovery.ts'

/** Of several scripts, since not every font has Latin letters. */
const SAMPLE = 'Wil@1 \u0416\u0456 \u05d0\u05e9 \u0628\u0633\u0645 \u0915 \u0e01'
/** What a canvas draws in place of a font that it doesn't have. */
const FALLBACKS = ['monospace', 'serif', 'sans-serif']
/** Texts are drawn in these anyway where no font is found. */
const ALWAYS_THERE = new Set([...BUILTIN_FAMILIES, 'system-ui', 'sans-serif'])

/** Those of the families for which texts are drawn in another font, as neither the system nor the program has them. */
export async function missingFonts(families: Iterable<string>): Promise<string[]> {
  const suspects = [...new Set(families)].filter((family) => !ALWAYS_THERE.has(family) && looksLikeFallback(family))
  if (suspects.length === 0) return []
  // A font of signs alone may look like the fallback, and a variable one be known only by its file.
  const listed = new Set((await listLocalFonts())?.map(({ family }) => family))
  const unlisted = suspects.filter((family) => !listed.has(family))
  const files = await Promise.all(unlisted.map(loadFontFamilyBytes))
  return unlisted.filter((_family, index) => !files[index])
}

/** The missing fonts of all texts that are visible in the compositions. */
export function missingFontsIn(compositions: readonly Composition[]): Promise<string[]> {
  const texts = compositions.flatMap(({ layers }) => layers.filter(({ visible }) => visible))
  return missingFonts(texts.flatMap((layer) => [...fontFamiliesOf(layer)]))
}

function looksLikeFallback(family: string): boolean {
  const canvas = typeof OffscreenCanvas === 'function' ? new OffscreenCanvas(1, 1).getContext('2d') : null
  if (!canvas) return false
  const widthIn = (font: string) => {
    canvas.font = `100px ${font}`
    return canvas.measureText(SAMPLE).width
  }
  return FALLBACKS.every((fallback) => widthIn(`${JSON.stringify(family)}, ${fallback}`) === widthIn(fallback))
}
