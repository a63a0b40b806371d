import { hasFontFaces, loadFontFace } from './font-platform.ts'
import { bumpFamilyRevision, FONT_LOADER_PRIORITY, registerFontLoader } from './font-registry.ts'

const FONT_PATH = '/fonts/inter-variable-latin.woff2'
/** Both are drawn by the same variable font, in every weight. */
export const BUILTIN_FAMILIES = ['Inter', 'Geist']

let isRegistered = false

/** Makes the fonts that every project can count on known to this thread; the page and each worker call it once. */
export function registerBuiltinFonts(): void {
  if (isRegistered || !hasFontFaces()) return
  isRegistered = true
  // A worker's own address may be a blob, against which paths can't be resolved.
  const url = new URL(FONT_PATH, globalThis.location.origin).href
  for (const family of BUILTIN_FAMILIES) {
    const load = async () => {
      const response = await fetch(url)
      return response.ok ? response.arrayBuffer() : null
    }
    registerFontLoader(family, load, { priority: FONT_LOADER_PRIORITY.variableFile, continuous: true })
    loadFontFace(family, `url(${url})`, { weight: '100 900', style: 'normal' }).then(
      () => bumpFamilyRevision(family),
      () => undefined,
    )
  }
}
