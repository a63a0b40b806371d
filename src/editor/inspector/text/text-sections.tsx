import { useEffect, type MouseEvent } from 'react'
import { useStore } from '../../kit/use-store.ts'
import { sectionKey, useExpansion } from '../properties-panel/expansion.ts'
import { SearchableGroup } from '../properties-panel/searchable-section.tsx'
import { StyleToggles, TextMetrics } from './character-controls.tsx'
import { watchFontAxes } from './font-axes.ts'
import { FontAxisRows } from './font-axis-rows.tsx'
import { fontCatalogs, loadFontCatalog, retryFontCatalogOnGesture } from './font-catalog.ts'
import { ALIGNMENT_SEARCH_LABELS, ParagraphAlignment } from './paragraph-alignment.tsx'
import { useShownTextStyle } from './shown-text-style.ts'
import { PaintOrderRow, StrokePositionRow, StrokeWidthRow, TextPaintRow } from './stroke-rows.tsx'
import { FontFamilyMenu, FontStyleMenu } from './text-menus.tsx'
import { isTextEntryElement } from '../../state/text-entry.ts'

const FONT_SEARCH_LABELS = [
  'Font Family',
  'Font Style',
  'Font size',
  'Leading (line height)',
  'Tracking (letter spacing)',
  'Character width (%)',
  'Bold',
  'Italic',
  'Underline',
  'All caps',
  'Small caps',
  'Superscript',
  'Subscript',
]
const FILL_STROKE_SEARCH_LABELS = [
  'Fill',
  'Fill color',
  'Stroke',
  'Stroke color',
  'Stroke width',
  'Stroke position',
  'Paint order (fill/stroke stacking)',
]
export const TEXT_SEARCH_LABELS = [...FONT_SEARCH_LABELS, ...FILL_STROKE_SEARCH_LABELS, ...ALIGNMENT_SEARCH_LABELS]

/** Where a text is typed in the picture, the focus stays with it. */
function keepFocus(event: MouseEvent) {
  if (!isTextEntryElement(event.target)) event.preventDefault()
}

/** How a text looks: its font, its colours and how it is aligned. */
export function TextFontSection({ layerId }: { layerId: string }) {
  const font = useExpansion(`layer:${layerId}:text:font`)
  const paints = useExpansion(`layer:${layerId}:text:fill-stroke`, false)
  const paragraph = useExpansion(sectionKey(layerId, 'text:paragraph'), false)
  return (
    <div onMouseDown={keepFocus}>
      <SearchableGroup title="Font" searchLabels={FONT_SEARCH_LABELS} {...font}>
        <FontControls layerId={layerId} />
      </SearchableGroup>
      <SearchableGroup title="Fill & Stroke" searchLabels={FILL_STROKE_SEARCH_LABELS} {...paints}>
        <TextPaintRow layerId={layerId} slot="textFill" label="Fill" />
        <TextPaintRow layerId={layerId} slot="textStroke" label="Stroke" />
        <StrokeWidthRow layerId={layerId} />
        <StrokePositionRow layerId={layerId} />
        <PaintOrderRow layerId={layerId} />
      </SearchableGroup>
      <SearchableGroup title="Paragraph" searchLabels={ALIGNMENT_SEARCH_LABELS} {...paragraph}>
        <ParagraphAlignment layerId={layerId} />
      </SearchableGroup>
    </div>
  )
}

function FontControls({ layerId }: { layerId: string }) {
  useFontSearch(useShownTextStyle(layerId, (style) => style.fontFamily))
  return (
    <>
      <FontFamilyMenu layerId={layerId} />
      <FontStyleMenu layerId={layerId} />
      <FontAxisRows layerId={layerId} />
      <StyleToggles layerId={layerId} />
      <TextMetrics layerId={layerId} />
    </>
  )
}

/** Finds out which fonts there are, and what the one that is shown can do. */
function useFontSearch(family: string | null) {
  const { catalog } = useStore(fontCatalogs)
  const isComplete = catalog?.complete === true
  useEffect(() => void loadFontCatalog(), [])
  useEffect(() => (isComplete ? undefined : retryFontCatalogOnGesture()), [isComplete])
  useEffect(() => (catalog && family ? watchFontAxes(catalog, family) : undefined), [catalog, family])
}
