import { propertyRowMarkers } from '../element-markers.ts'
import type { TimelinePropertyRowProps } from '../layers/property-row-types.ts'

/** The line of one property of an expanded layer. So far it shows only the name. */
export function TimelinePropertyRow({
  layerId,
  path,
  label,
  labelWidth,
  indent = 0,
  locked,
}: TimelinePropertyRowProps) {
  return (
    <div
      {...propertyRowMarkers({ layerId, path, isSelectable: false, isLocked: locked ?? false })}
      style={{ height: 24, width: labelWidth, paddingLeft: 40 + indent, position: 'sticky', left: 0 }}
    >
      {label}
    </div>
  )
}
