import { memo } from 'react'
import { canPickProperty } from '../../properties/formulas/property-picks.ts'
import { classNames } from '../../kit/class-names.ts'
import { useStoreWhenOnScreen } from '../../kit/on-screen.ts'
import { findActiveLayer, getActiveComp } from '../../state/document-lookups.ts'
import type { PropertyRowRef } from '../../state/editor-store-types.ts'
import type { EditorState } from '../../state/editor-store.ts'
import { isHoldOnlyProperty } from '../../state/properties/property-access.ts'
import { propertyRowMarkers } from '../element-markers.ts'
import type { TimelinePropertyRowProps } from '../layers/property-row-types.ts'
import { KeyframeStrip } from './keyframe-strip.tsx'
import { RowGutter, type PickFit } from './row-gutter.tsx'
import { isRowSelected } from './row-label-clicks.ts'
import { useSelectedIds } from './selected-keyframes.ts'
import styles from './keyframes.module.css'

function pickFit({ propPickTarget: pick, project }: EditorState, row: PropertyRowRef): PickFit {
  if (!pick) return null
  return canPickProperty(getActiveComp(project)?.layers ?? [], pick, row) ? 'target' : 'unfit'
}

/** The line of one property of an expanded layer: its controls and value at the left, its keyframes in time. */
export const TimelinePropertyRow = memo(function TimelinePropertyRow(props: TimelinePropertyRowProps) {
  const { layerId, path, label, prop, pxPerSec, trackPad, labelWidth, locked: isLocked = false } = props
  const row = { layerId, path }
  const selectedIds = useSelectedIds(layerId, path)
  const isSelected = useStoreWhenOnScreen((state) => isRowSelected(state, row))
  const fit = useStoreWhenOnScreen((state) => pickFit(state, row))
  const isHoldOnly = useStoreWhenOnScreen(({ project }) => {
    const layer = findActiveLayer(project, layerId)
    return layer !== null && isHoldOnlyProperty(layer, path)
  })
  const isSelectable = !isLocked && (prop.keyframes.length > 0 || !!prop.modifiers?.length)
  return (
    <div
      {...propertyRowMarkers({ layerId, path, isSelectable, isLocked })}
      role="row"
      data-prop-label={label}
      className={classNames(styles.row, fit === 'unfit' && styles.unfit)}
    >
      <RowGutter
        {...{ layerId, path, label, prop, labelWidth, isLocked, isSelectable, isSelected, fit }}
        indent={props.indent ?? 0}
        allowModifiers={props.allowModifiers ?? true}
        expandable={props.expandable ?? false}
        modExpanded={props.modExpanded ?? false}
        onToggleModExpanded={props.onToggleModExpanded}
      />
      <KeyframeStrip
        {...{ layerId, path, selectedIds, isHoldOnly, isLocked, pxPerSec, trackPad, labelWidth }}
        keyframes={prop.keyframes}
      />
    </div>
  )
})
