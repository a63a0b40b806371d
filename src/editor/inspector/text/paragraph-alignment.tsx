/*
 * Draws the two groups of buttons that align a text, one for its paragraphs and one for its place
 * within the box. The shown values come from the text's style, and a click writes the new one back
 * through applyParagraphStyle. Both groups share one component, which also narrows the buttons to
 * those that match the search of the panel.
 */
import {
  AlignVerticalJustifyCenter,
  AlignVerticalJustifyEnd,
  AlignVerticalJustifyStart,
  type LucideIcon,
  TextAlignCenter,
  TextAlignEnd,
  TextAlignJustify,
  TextAlignJustifyCenter,
  TextAlignJustifyEnd,
  TextAlignJustifyStart,
  TextAlignStart,
} from 'lucide-react'
import { useContext } from 'react'
import type { TextProps } from '../../../document/records/layer-types.ts'
import { SegmentedControl } from '../../kit/controls/segmented-control.tsx'
import { matchesPropertySearch, PropertySearchContext } from '../../properties/rows/property-search.ts'
import { useShownTextStyle } from './shown-text-style.ts'
import { applyParagraphStyle } from './text-style-edits.ts'
import styles from './text-sections.module.css'

/**
 * The type parameter ties the values of a group to the property that it edits, so a button can't
 * offer a value which the text doesn't know.
 */
interface Alignment<Value extends string> {
  value: Value
  label: string
  icon: LucideIcon
}

/**
 * The buttons appear in the order of these rows.
 */
const PARAGRAPH: readonly Alignment<TextProps['align']>[] = [
  { value: 'left', label: 'Align left', icon: TextAlignStart },
  { value: 'center', label: 'Align center', icon: TextAlignCenter },
  { value: 'right', label: 'Align right', icon: TextAlignEnd },
  { value: 'justify-left', label: 'Justify last left', icon: TextAlignJustifyStart },
  { value: 'justify-center', label: 'Justify last center', icon: TextAlignJustifyCenter },
  { value: 'justify-right', label: 'Justify last right', icon: TextAlignJustifyEnd },
  { value: 'justify-all', label: 'Justify all', icon: TextAlignJustify },
]

const VERTICAL: readonly Alignment<NonNullable<TextProps['verticalAlign']>>[] = [
  { value: 'top', label: 'Align top', icon: AlignVerticalJustifyStart },
  { value: 'center', label: 'Align middle', icon: AlignVerticalJustifyCenter },
  { value: 'bottom', label: 'Align bottom', icon: AlignVerticalJustifyEnd },
]

/**
 * Holds the labels of all buttons and the group name "Alignment", so it covers whatever
 * AlignmentButtons can match. A label added to the tables above is included by itself.
 */
export const ALIGNMENT_SEARCH_LABELS = [
  'Alignment',
  'Justify',
  ...[...PARAGRAPH, ...VERTICAL].map(({ label }) => label),
]

export function ParagraphAlignment({ layerId }: { layerId: string }) {
  const align = useShownTextStyle(layerId, (style) => style.align)
  const verticalAlign = useShownTextStyle(layerId, (style) => style.verticalAlign)
  // Null if the layer isn't a text, which disables the vertical buttons just as a text without a
  // box does.
  const hasBox = useShownTextStyle(layerId, (style) => style.hasBox)
  return (
    <div className={styles.alignments}>
      <AlignmentButtons
        ariaLabel="Paragraph alignment"
        value={align}
        alignments={PARAGRAPH}
        onChange={(next) => applyParagraphStyle(layerId, { align: next })}
      />
      <AlignmentButtons
        ariaLabel="Vertical alignment"
        value={verticalAlign}
        alignments={VERTICAL}
        isForBoxes={!hasBox}
        onChange={(next) => applyParagraphStyle(layerId, { verticalAlign: next })}
      />
    </div>
  )
}

interface AlignmentButtonsProps<Value extends string> {
  ariaLabel: string
  /**
   * Null if the layer isn't a text.
   */
  value: Value | null
  alignments: readonly Alignment<Value>[]
  /** The text has no box, which these need. */
  isForBoxes?: boolean
  onChange: (value: Value) => void
}

function AlignmentButtons<Value extends string>(props: AlignmentButtonsProps<Value>) {
  const { ariaLabel, value, alignments, isForBoxes = false, onChange } = props
  const query = useContext(PropertySearchContext)
  // A query that matches the name of the group keeps all its buttons. Otherwise each has to match
  // by its own label: if only "Align middle" does, the vertical group shrinks to that button and
  // the paragraph group disappears.
  const isWhole = matchesPropertySearch('Alignment', query)
  const shown = alignments.filter(({ label }) => isWhole || matchesPropertySearch(label, query))
  if (shown.length === 0) return null
  return (
    <SegmentedControl
      ariaLabel={ariaLabel}
      value={value}
      options={shown.map(({ value: option, label, icon: Icon }) => ({
        value: option,
        label: <Icon aria-hidden />,
        ariaLabel: label,
        title: isForBoxes ? `${label} (box text only)` : label,
        disabled: isForBoxes,
      }))}
      onChange={onChange}
    />
  )
}
