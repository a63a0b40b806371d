import { useEffect, useState, useSyncExternalStore, type PointerEvent } from 'react'
import { nonDefaultAxisValues } from '../../../render/content/fonts/axis-values.ts'
import { fontRegistryVersion, subscribeFontRegistry } from '../../../render/content/fonts/font-registry.ts'
import { missingFonts } from '../../../render/content/fonts/missing-fonts.ts'
import { SelectMenu } from '../../kit/select-menu/select-menu.tsx'
import { useStore } from '../../kit/use-store.ts'
import { useSearchMatch } from '../../properties/rows/property-search.ts'
import { cachedFontAxes, resolveFontAxes } from './font-axes.ts'
import {
  currentFontCatalog,
  fontStylesOf,
  fontCatalogs,
  loadFontCatalog,
  loadSystemVariableFonts,
  offeredFontFamilies,
  presumedFontStyles,
} from './font-catalog.ts'
import { distinctStyleNames, nearestStyleName, styleNameToWeight } from './font-styles.ts'
import { useShownTextStyle, type ShownTextStyle } from './shown-text-style.ts'
import { applyBaseStyle, previewTextEdit } from './text-style-edits.ts'
import styles from './text-sections.module.css'

function subscribeOffered(listener: () => void): () => void {
  const stops = [fontCatalogs.subscribe(listener), subscribeFontRegistry(listener)]
  return () => stops.forEach((stop) => stop())
}

/** Gives a text another family in the weight and slant that it has. */
const familyEdit = (fontFamily: string) => (shown: ShownTextStyle) => ({
  fontFamily,
  fontWeight: shown.fontWeight,
  italic: shown.italic,
  fontAxes: null,
})

/** Fonts may have become readable since the page started. */
function findFonts(event: PointerEvent) {
  if (event.button !== 0) return
  void loadFontCatalog()
  void loadSystemVariableFonts()
}

/** Whether texts show another font in place of this one. */
function useIsFontMissing(family: string): boolean {
  const version = useSyncExternalStore(subscribeFontRegistry, fontRegistryVersion)
  const [missing, setMissing] = useState<string | undefined>()
  useEffect(() => {
    let isCurrent = true
    void missingFonts(family ? [family] : []).then(([name]) => isCurrent && setMissing(name))
    return () => void (isCurrent = false)
  }, [family, version])
  return family !== '' && missing === family
}

export function FontFamilyMenu({ layerId }: { layerId: string }) {
  const family = useShownTextStyle(layerId, (style) => style.fontFamily) ?? ''
  const offered = useSyncExternalStore(subscribeOffered, offeredFontFamilies)
  const families = offered.includes(family) ? offered : [family, ...offered]
  const isMissing = useIsFontMissing(family)
  if (!useSearchMatch('Font Family')) return null
  return (
    <div onPointerDownCapture={findFonts}>
      <SelectMenu
        value={family}
        options={families.map((name) => ({
          value: name,
          label: isMissing && name === family ? `${name} (missing)` : name,
          style: { fontFamily: `"${name}", var(--font)` },
        }))}
        searchable
        ariaLabel="Font family"
        title="Font family"
        className={styles.wideMenu}
        onPreview={(name) =>
          previewTextEdit(layerId, name === null ? null : () => applyBaseStyle(layerId, familyEdit(name)))
        }
        onChange={(name) => {
          void resolveFontAxes(currentFontCatalog(), name)
          applyBaseStyle(layerId, familyEdit(name))
        }}
      />
    </div>
  )
}

/** Variable fonts have the style's weight on their axis as well. */
function styleEdit(name: string) {
  const { weight, italic } = styleNameToWeight(name)
  return ({ fontFamily, fontAxes }: ShownTextStyle) => {
    const axes = cachedFontAxes(fontFamily)
    const hasWeight = axes?.some(({ tag }) => tag === 'wght')
    const values = hasWeight ? nonDefaultAxisValues({ ...fontAxes, wght: weight }, axes!) : fontAxes
    return { fontWeight: weight, italic, fontAxes: values ?? null }
  }
}

export function FontStyleMenu({ layerId }: { layerId: string }) {
  const shown = useShownTextStyle(layerId, ({ fontFamily, fontWeight, italic }) => ({ fontFamily, fontWeight, italic }))
  const installed = useStore(fontCatalogs, ({ catalog }) => shown && fontStylesOf(catalog, shown.fontFamily))
  const isFound = useSearchMatch('Font Style')
  if (!shown || !isFound) return null
  const names = installed
    ? distinctStyleNames(installed)
    : presumedFontStyles({ weight: shown.fontWeight, italic: shown.italic })
  if (names.length === 1) return null
  return (
    <SelectMenu
      value={nearestStyleName(names, { weight: shown.fontWeight, italic: shown.italic })}
      options={names.map((name) => ({ value: name, label: name }))}
      ariaLabel="Font style"
      title="Font style"
      className={styles.wideMenu}
      onPreview={(name) =>
        previewTextEdit(layerId, name === null ? null : () => applyBaseStyle(layerId, styleEdit(name)))
      }
      onChange={(name) => applyBaseStyle(layerId, styleEdit(name))}
    />
  )
}
