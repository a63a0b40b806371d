import { useMemo, useState, type CSSProperties } from 'react'
import {
  baseLabelWidth,
  labelColumnLayout,
  maxLabelWidth,
  minLabelWidth,
  readGutterWidth,
  storeGutterWidth,
} from './label-column.ts'
import type { LinkMode } from './layer-row-types.ts'

/** The label column's widths, as the panel and the user want them. `panelWidth` is 0 before it is measured. */
export function useLabelColumn(linkMode: LinkMode, panelWidth: number) {
  const [chosen, setChosen] = useState(readGutterWidth)
  const base = baseLabelWidth(linkMode)
  const layout = useMemo(() => labelColumnLayout(base, panelWidth, chosen), [base, panelWidth, chosen])
  const { nameWidth, linkWidth, leadGap, hidden } = layout
  const [min, max] = [minLabelWidth(base), maxLabelWidth(base, panelWidth)]
  return {
    labelWidth: layout.labelWidth,
    /** For the panel's root: rows and header take their widths from it. */
    rootProps: {
      'data-tl-hide': hidden.join(' ') || undefined,
      style: {
        '--tl-name-w': `${nameWidth}px`,
        '--tl-link-w': `${linkWidth}px`,
        '--tl-lead-gap': `${leadGap}px`,
      } as CSSProperties,
    },
    separatorProps: {
      value: layout.labelWidth,
      min,
      max,
      onResize: (delta: number, startWidth: number) => setChosen(Math.min(max, Math.max(min, startWidth + delta))),
      onResizeEnd: () => setChosen(storeChosenWidth),
      onDoubleClick: () => {
        setChosen(null)
        storeGutterWidth(null)
      },
    },
  }
}

function storeChosenWidth(width: number | null): number | null {
  if (width !== null) storeGutterWidth(width)
  return width
}
