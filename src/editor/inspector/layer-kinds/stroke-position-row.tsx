import { evaluateProperty } from '../../../document/evaluation/evaluate-property.ts'
import { heldDiscreteValue } from '../../../document/evaluation/held-value.ts'
import { effectiveStrokePosition } from '../../../document/paths/path-bounds.ts'
import type { Layer } from '../../../document/records/layer-types.ts'
import { useStoreWhenOnScreen } from '../../kit/on-screen.ts'
import { panelTime } from '../../properties/rows/panel-time.ts'
import { PropertyRow } from '../../properties/rows/property-row.tsx'
import type { PropertyRowProps } from '../../properties/rows/row-types.ts'
import { findActiveLayer } from '../../state/document-lookups.ts'

function hasClosedOutline({ props }: Layer, time: number): boolean {
  if (props.type === 'connector') return heldDiscreteValue(props.shape.closed ?? false, time)
  if (props.type !== 'shape' || props.shape.kind !== 'path' || !props.shape.path) return true
  return effectiveStrokePosition(evaluateProperty(props.shape.path, time), 'outside') !== 'center'
}

/** Only a closed outline has an inside and an outside. */
export function StrokePositionRow(row: PropertyRowProps) {
  const isClosed = useStoreWhenOnScreen((state) => {
    const layer = findActiveLayer(state.project, row.layerId)
    return !layer || hasClosedOutline(layer, panelTime(state))
  })
  const title = isClosed
    ? 'Where the stroke sits relative to the outline'
    : 'Open paths always stroke centered, close the path to use Inside or Outside'
  return <PropertyRow {...row} title={title} disabled={!isClosed} />
}
