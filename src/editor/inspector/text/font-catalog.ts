import { createStore } from '../../../base/observable-store.ts'
import {
  listLocalFonts,
  type LocalFont,
  scanSystemVariableFonts,
} from '../../../render/content/fonts/font-discovery.ts'
import { BUILTIN_FAMILIES } from '../../../render/content/fonts/builtin-fonts.ts'
import { continuousFamilies, fontRegistryVersion } from '../../../render/content/fonts/font-registry.ts'
import { loadVariableFontFamily } from '../../../render/content/fonts/instanced-faces.ts'
import { type FontStyle, nearestStyleName } from './font-styles.ts'

/** The fonts that the platform has listed. */
export interface FontCatalog {
  /** As they are offered. */
  readonly families: readonly string[]
  readonly styles: ReadonlyMap<string, readonly string[]>
  readonly records: ReadonlyMap<string, readonly LocalFont[]>
  /** False while the platform hasn't told: it may do so after the user's next press. */
  readonly complete: boolean
}

const DEFAULT_FONT_FAMILIES = [
  'Inter',
  'Arial',
  'Verdana',
  'Georgia',
  'Times New Roman',
  'Courier New',
  'Impact',
  'system-ui',
]
/** For families of which no styles are known. */
const DEFAULT_FONT_STYLES = ['Regular', 'Italic', 'Bold', 'Bold Italic']

/** Of the fonts that come with the program; the platform doesn't list them. Their italics are slanted. */
const BUILTIN_FONT_STYLES = [
  ...['Thin', 'Extra Light', 'Light', 'Regular', 'Medium', 'Semi Bold', 'Bold', 'Extra Bold', 'Black'],
  ...['Italic', 'Bold Italic'],
]

/** The names of a family's styles; undefined while they aren't known. */
export function fontStylesOf(catalog: FontCatalog | null, family: string): readonly string[] | undefined {
  return BUILTIN_FAMILIES.includes(family) ? BUILTIN_FONT_STYLES : catalog?.styles.get(family)
}

/** What to offer while they aren't: the usual ones, and the one that a text has. */
export function presumedFontStyles(shown: FontStyle): string[] {
  return [...new Set([...DEFAULT_FONT_STYLES, nearestStyleName(BUILTIN_FONT_STYLES, shown)])]
}

/** The result of the last listing; null before the first. */
export const fontCatalogs = createStore<{ catalog: FontCatalog | null }>({ catalog: null })

export const currentFontCatalog = () => fontCatalogs.get().catalog

let pending: Promise<FontCatalog> | null = null

/** A complete catalogue holds as long as the page lives. */
export function loadFontCatalog(): Promise<FontCatalog> {
  const catalog = currentFontCatalog()
  if (catalog?.complete) return Promise.resolve(catalog)
  pending ??= listFonts().finally(() => (pending = null))
  return pending
}

async function listFonts(): Promise<FontCatalog> {
  void loadSystemVariableFonts()
  const catalog = catalogOf((await listLocalFonts()) ?? [])
  fontCatalogs.set({ catalog })
  return catalog
}

/** Makes the system's variable fonts usable under their own names. */
export async function loadSystemVariableFonts(): Promise<void> {
  for (const family of await scanSystemVariableFonts()) void loadVariableFontFamily(family)
}

function catalogOf(fonts: readonly LocalFont[]): FontCatalog {
  const styles = new Map<string, string[]>()
  const records = new Map<string, LocalFont[]>()
  for (const font of fonts) {
    const known = records.get(font.family)
    if (known) known.push(font)
    else records.set(font.family, [font])
    const names = styles.get(font.family) ?? []
    if (!names.includes(font.style)) styles.set(font.family, [...names, font.style])
  }
  return { families: fontFamilyList([...records.keys()]), styles, records, complete: records.size > 0 }
}

/** The default families, the given ones, and those of variable files that the platform doesn't list by itself. */
function fontFamilyList(families: readonly string[]): string[] {
  return [...new Set([...DEFAULT_FONT_FAMILIES, ...families.toSorted(), ...continuousFamilies()])]
}

const NO_FAMILIES: readonly string[] = []
let offered: { catalog: FontCatalog | null; version: number; families: string[] } | null = null

/** What a menu of fonts lists. It is the same list until the catalogue or the known variable fonts change. */
export function offeredFontFamilies(): readonly string[] {
  const catalog = currentFontCatalog()
  const version = fontRegistryVersion()
  if (offered?.catalog !== catalog || offered.version !== version) {
    const families = fontFamilyList(catalog?.families ?? NO_FAMILIES)
    const isSame = offered?.families.join('\n') === families.join('\n')
    offered = { catalog, version, families: isSame ? offered!.families : families }
  }
  return offered.families
}

/** Calls back on the next press of a pointer or key, anywhere in the page. Answers how to stop waiting. */
export function onNextUserGesture(callback: () => void): () => void {
  const listeners = new AbortController()
  const react = () => {
    listeners.abort()
    callback()
  }
  for (const type of ['pointerdown', 'keydown']) {
    window.addEventListener(type, react, { capture: true, signal: listeners.signal })
  }
  return () => listeners.abort()
}

/** Lists the fonts again with each press, until the platform tells them. Answers how to stop. */
export function retryFontCatalogOnGesture(callback?: (catalog: FontCatalog) => void): () => void {
  let isCancelled = false
  let stopWaiting = () => {}
  async function retry() {
    const catalog = await loadFontCatalog()
    if (isCancelled) return
    if (catalog.complete) callback?.(catalog)
    else wait()
  }
  function wait() {
    stopWaiting = onNextUserGesture(() => void retry())
  }
  wait()
  return () => {
    isCancelled = true
    stopWaiting()
  }
}
