/*
 * Shows the stroke position row and disables it, with another tooltip, while the layer's outline
 * is open. Whether it is open is worked out from the document at the panel's time, so the row can
 * change as the time moves.
 */
import { evaluateProperty } from '../../../document/evaluation/evaluate-property.ts'
import { makeEvaluationContext } from '../../../document/evaluation/evaluation-context.ts'
import { heldDiscreteValue } from '../../../document/evaluation/held-value.ts'
import { effectiveStrokePosition } from '../../../document/paths/path-bounds.ts'
import type { Composition } from '../../../document/records/document-types.ts'
import type { Layer } from '../../../document/records/layer-types.ts'
import { useStoreWhenOnScreen } from '../../kit/on-screen.ts'
import { panelTime } from '../../properties/rows/panel-time.ts'
import { PropertyRow } from '../../properties/rows/property-row.tsx'
import type { PropertyRowProps } from '../../properties/rows/row-types.ts'
import { findLayer, getActiveComp } from '../../state/document-lookups.ts'

function hasClosedOutline(comp: Composition, { props }: Layer, time: number): boolean {
  const context = makeEvaluationContext(comp)
  // A connector without the setting counts as open.
  if (props.type === 'connector') return heldDiscreteValue(props.shape.closed ?? false, time, context)
  // Everything that isn't drawn from a path counts as closed, so its row stays usable.
  if (props.type !== 'shape' || props.shape.kind !== 'path' || !props.shape.path) return true
  // Asks what would become of 'outside' on this path: if it turns into 'center', the outline is
  // open.
  return effectiveStrokePosition(evaluateProperty(props.shape.path, time, context), 'outside') !== 'center'
}

/** Only a closed outline has an inside and an outside. */
export function StrokePositionRow(row: PropertyRowProps) {
  const isClosed = useStoreWhenOnScreen((state) => {
    const comp = getActiveComp(state.project)
    const layer = findLayer(comp, row.layerId)
    // With no composition or layer to judge, the row stays enabled.
    return !comp || !layer || hasClosedOutline(comp, layer, panelTime(state))
  })
  const title = isClosed
    ? 'Where the stroke sits relative to the outline'
    : 'Open paths always stroke centered, close the path to use Inside or Outside'
  return <PropertyRow {...row} title={title} disabled={!isClosed} />
}
