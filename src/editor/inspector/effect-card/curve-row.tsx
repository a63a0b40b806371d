import { RotateCcw } from 'lucide-react'
import { isSameValue } from '../../../base/same-value.ts'
import type { PropertyValue, Vec2 } from '../../../document/records/value-types.ts'
import { curvePath, toneCurvePoints } from '../../../render/effects/catalogue/curve-values.ts'
import { ICON_BUTTON_CLASS } from '../../kit/button-classes.ts'
import { usePropertyReading } from '../../properties/rows/property-reading.ts'
import { commitRowValue } from '../../properties/rows/row-edits.ts'
import { CurveEditor } from './curve-editor.tsx'
import { ParameterRow, paramPath, type ParameterProps } from './parameter-row.tsx'

const STROKES: ReadonlyMap<string, string> = new Map([
  ['redCurve', 'oklch(0.65 0.22 25)'],
  ['greenCurve', 'oklch(0.7 0.19 150)'],
  ['blueCurve', 'oklch(0.65 0.19 255)'],
])

const IDENTITY = toneCurvePoints(undefined)

/** A curve parameter: its line, and the curve under it. */
export function CurveRow(props: ParameterProps) {
  const { layerId, param, disabled } = props
  const path = paramPath(props)
  const value: PropertyValue | undefined = usePropertyReading(layerId, path)?.rawValue
  const points = toneCurvePoints(value)
  const commit = (next: readonly Vec2[], isDragged = false) =>
    commitRowValue({ layerId, path, label: param.name, disabled }, curvePath(...next), isDragged ? 'drag' : 'typed')
  const reset = (
    <button
      type="button"
      className={ICON_BUTTON_CLASS}
      aria-label={`Reset ${param.name}`}
      title="Reset"
      disabled={disabled || isSameValue(points, IDENTITY)}
      onClick={() => commit(IDENTITY)}
    >
      <RotateCcw aria-hidden />
    </button>
  )
  const stroke = STROKES.get(param.id) ?? 'var(--foreground)'
  const editor = <CurveEditor {...{ points, stroke, disabled }} label={param.name} onChange={commit} />
  return <ParameterRow {...props} more={{ renderControl: () => reset, below: () => editor }} />
}
