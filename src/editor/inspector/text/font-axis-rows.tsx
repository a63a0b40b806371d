import { useSyncExternalStore } from 'react'
import { nonDefaultAxisValues } from '../../../render/content/fonts/axis-values.ts'
import type { FontAxis } from '../../../render/content/fonts/font-file-parser.ts'
import {
  continuousFamilyFor,
  isContinuousFamily,
  subscribeFontRegistry,
} from '../../../render/content/fonts/font-registry.ts'
import { SectionNote } from '../../kit/panel/sections.tsx'
import { ScrubField } from '../../kit/scrub-field/scrub-field.tsx'
import { useSearchMatch } from '../../properties/rows/property-search.ts'
import { RowLine } from '../../properties/rows/row-line.tsx'
import { cachedFontAxes } from './font-axes.ts'
import { useShownTextStyle } from './shown-text-style.ts'
import { applyBaseStyle } from './text-style-edits.ts'

/** A drag of this many pixels goes from one end of an axis to the other. */
const DRAG_PX = 300

/** A number for each axis of a variable font. */
export function FontAxisRows({ layerId }: { layerId: string }) {
  const family = useShownTextStyle(layerId, (style) => style.fontFamily) ?? ''
  const axes = useSyncExternalStore(subscribeFontRegistry, () => cachedFontAxes(family))
  const isContinuous = useSyncExternalStore(subscribeFontRegistry, () => isContinuousFamily(family))
  const alternative = useSyncExternalStore(subscribeFontRegistry, () => continuousFamilyFor(family))
  const hasNote = useSearchMatch('Variable axes')
  if (!axes) return null
  return (
    <>
      {hasNote && isContinuous === false && (
        <SectionNote>
          {alternative
            ? `${family} only exposes fixed styles here. Choose “${alternative}”, the same typeface, with axes that interpolate.`
            : `${family} declares these axes but ships no interpolation data, so only Weight applies (snapping between installed styles).`}
        </SectionNote>
      )}
      {axes.map((axis) => (
        <AxisRow key={axis.tag} layerId={layerId} axis={axis} />
      ))}
    </>
  )
}

function AxisRow({ layerId, axis }: { layerId: string; axis: FontAxis }) {
  const { tag, name, min, max } = axis
  const isWeight = tag === 'wght'
  const value = useShownTextStyle(
    layerId,
    (style) => style.fontAxes?.[tag] ?? (isWeight ? style.fontWeight : undefined),
  )
  const isWhole = Number.isInteger(min) && Number.isInteger(max)
  function change(next: number) {
    applyBaseStyle(layerId, ({ fontFamily, fontAxes }) => {
      const values = nonDefaultAxisValues({ ...fontAxes, [tag]: next }, cachedFontAxes(fontFamily) ?? [axis])
      return { fontAxes: values ?? null, ...(isWeight && { fontWeight: next }) }
    })
  }
  if (!useSearchMatch(name)) return null
  return (
    <RowLine label={name}>
      <ScrubField
        label={name}
        value={value ?? axis.default}
        min={min}
        max={max}
        perPixel={Math.max(1, max - min) / DRAG_PX}
        precision={isWhole ? 0 : 2}
        onChange={change}
      />
    </RowLine>
  )
}
