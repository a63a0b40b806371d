import { ChartSpline } from 'lucide-react'
import type { AnimatedProperty } from '../../../document/records/property-types.ts'
import { useStoreWhenOnScreen } from '../../kit/on-screen.ts'
import { keepPointerEvents } from '../../kit/popup-owner.ts'
import { useStore } from '../../kit/use-store.ts'
import { findActiveLayer } from '../../state/document-lookups.ts'
import { isHoldOnlyProperty } from '../../state/properties/property-access.ts'
import { isSamePropertyRow } from '../../state/selection-records.ts'
import { graphChannelsOf } from '../../state/graph/graph-channels.ts'
import { GraphEditorStore } from '../../state/graph/graph-editor-store.ts'
import styles from './keyframes.module.css'

interface GraphToggleButtonProps {
  layerId: string
  path: string
  label: string
  prop: AnimatedProperty
  disabled: boolean
}

function titleFor(label: string, { isHoldOnly, isPlottable, isInGraph }: Record<string, boolean>): string {
  if (isHoldOnly) return 'Hold-only properties have no graph'
  if (!isPlottable && !isInGraph) return 'This property has no plottable values'
  return `${isInGraph ? 'Disable' : 'Enable'} graph toggle for ${label}`
}

/** Shows a property's curves in the graph editor, whatever is selected, or no longer. */
export function GraphToggleButton({ layerId, path, label, prop, disabled }: GraphToggleButtonProps) {
  const target = { layerId, path }
  const isInGraph = useStore(GraphEditorStore, ({ graphs }) =>
    graphs.some((graph) => isSamePropertyRow(graph.target, target)),
  )
  const isHoldOnly = useStoreWhenOnScreen(({ project }) => {
    const layer = findActiveLayer(project, layerId)
    return layer !== null && isHoldOnlyProperty(layer, path)
  })
  const isPlottable = !isHoldOnly && graphChannelsOf(prop) !== null
  return (
    <button
      {...keepPointerEvents}
      type="button"
      className={styles.graphToggle}
      aria-pressed={isInGraph && isPlottable}
      aria-label={`Show ${label} in graph`}
      title={titleFor(label, { isHoldOnly, isPlottable, isInGraph })}
      disabled={disabled || isHoldOnly || (!isPlottable && !isInGraph)}
      onClick={(event) => {
        event.stopPropagation()
        GraphEditorStore.toggleProperty(target, label)
      }}
    >
      <ChartSpline aria-hidden />
    </button>
  )
}
