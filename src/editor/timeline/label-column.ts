import { settingsStorage } from '../../base/settings-storage.ts'
import type { LabelColumn } from './element-markers.ts'
import type { LinkMode } from './layer-row-types.ts'

const STORAGE_KEY = 'quorvel:timeline-gutter-width'

/** What the time area keeps of the panel. */
const TIME_AREA_WIDTH = 160
const SWITCH_WIDTH = 22
const ICON_WIDTH = 27

/** What each cell gives up before columns are hidden. */
const SHRINKS = { leadGap: 12, nameWidth: 74, linkWidth: 16 }

/** In the order in which they go, after the icon. */
const HIDEABLE_COLUMNS: readonly LabelColumn[] = ['sampling', 'solo', 'lock']

interface LabelColumnLayout {
  labelWidth: number
  nameWidth: number
  linkWidth: number
  leadGap: number
  hidden: readonly LabelColumn[]
}

/** The width with all columns. The two switches of stencils come on top. */
export function baseLabelWidth(linkMode: LinkMode): number {
  return linkMode === 'parent' ? 556 : 600
}

export function minLabelWidth(base: number): number {
  const { leadGap, nameWidth, linkWidth } = SHRINKS
  return base - leadGap - nameWidth - linkWidth - ICON_WIDTH - SWITCH_WIDTH * HIDEABLE_COLUMNS.length
}

/** `panelWidth` is 0 before the panel is measured. */
export function maxLabelWidth(base: number, panelWidth: number): number {
  return Math.max(minLabelWidth(base), panelWidth > 0 ? panelWidth - TIME_AREA_WIDTH : base)
}

/**
 * Fits the label column into the panel, or to the width that the user has chosen. Extra width goes to the names; what is
 * missing is taken from the gap, the names and the links, then whole columns go.
 */
export function labelColumnLayout(base: number, panelWidth: number, chosenWidth: number | null): LabelColumnLayout {
  const full = { labelWidth: base, nameWidth: 138, linkWidth: 92, leadGap: 12, hidden: [] }
  if (panelWidth <= 0) return full
  const overflow = Math.ceil(base - (panelWidth - TIME_AREA_WIDTH))
  const extra = chosenWidth === null ? 0 : Math.floor(Math.min(chosenWidth - base, -overflow))
  if (extra > 0) return { ...full, labelWidth: base + extra, nameWidth: full.nameWidth + extra }
  const missing = Math.max(0, overflow, chosenWidth === null ? 0 : Math.ceil(base - chosenWidth))
  return missing === 0 ? full : shrunkLayout(full, missing)
}

function shrunkLayout(full: LabelColumnLayout, missing: number): LabelColumnLayout {
  let left = missing
  const taken = { leadGap: 0, nameWidth: 0, linkWidth: 0 }
  for (const cell of ['leadGap', 'nameWidth', 'linkWidth'] as const) {
    taken[cell] = Math.min(left, SHRINKS[cell])
    left -= taken[cell]
  }
  const hidden: LabelColumn[] = []
  for (const column of ['icon', ...HIDEABLE_COLUMNS] as const) {
    if (left <= 0) break
    hidden.push(column)
    left -= column === 'icon' ? ICON_WIDTH : SWITCH_WIDTH
  }
  // A hidden column frees more than was missing.
  for (const cell of ['nameWidth', 'linkWidth', 'leadGap'] as const) {
    const back = Math.min(Math.max(0, -left), taken[cell])
    taken[cell] -= back
    left += back
  }
  return {
    labelWidth: full.labelWidth - missing + left,
    nameWidth: full.nameWidth - taken.nameWidth,
    linkWidth: full.linkWidth - taken.linkWidth,
    leadGap: full.leadGap - taken.leadGap,
    hidden,
  }
}

/** The width that the user has chosen, if any. */
export function readGutterWidth(): number | null {
  const stored = Number(settingsStorage.get(STORAGE_KEY) ?? '')
  return Number.isFinite(stored) && stored > 0 ? stored : null
}

export function storeGutterWidth(width: number | null): void {
  if (width === null) settingsStorage.remove(STORAGE_KEY)
  else settingsStorage.set(STORAGE_KEY, String(Math.round(width)))
}
