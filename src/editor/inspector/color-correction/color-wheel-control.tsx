import { clamp } from '../../../base/clamp.ts'
import { COLOR_CORRECTION_AMOUNT_LIMIT as LIMIT } from '../../../document/effects/color-correction-limits.ts'
import type { EffectDefinition } from '../../../document/effects/effect-types.ts'
import { isVec2 } from '../../../document/records/value-predicates.ts'
import type { PropertyValue, Vec2 } from '../../../document/records/value-types.ts'
import { KeyframeToggle } from '../../properties/rows/keyframe-toggle.tsx'
import { panelTime } from '../../properties/rows/panel-time.ts'
import { usePropertyReading } from '../../properties/rows/property-reading.ts'
import { useSearchMatch } from '../../properties/rows/property-search.ts'
import { toggleStopwatchOnSelection, setPropertyOnSelection } from '../../state/multi-edit/property-edits.ts'
import { runInUndoBatch } from '../../state/undo-history.ts'
import styles from './color-correction.module.css'
import { wheelSearchLabels } from './correction-layout.ts'
import { useNudgeControl } from './use-nudge-control.ts'

const CENTER: Vec2 = { x: 0, y: 0 }
/** The drags that take the puck from the centre to the rim, and the luminance from end to end. */
const WHEEL_PIXELS = 300
const LUMINANCE_PIXELS = 280

interface WheelProps {
  layerId: string
  fxId: string
  definition: EffectDefinition
  wheelId: string
  lumId: string
  label: string
  disabled: boolean
}

function useParam({ layerId, fxId }: WheelProps, paramId: string) {
  const path = `effects.${fxId}.${paramId}`
  const reading = usePropertyReading(layerId, path)
  const commit = (value: PropertyValue, isDragged = false) =>
    setPropertyOnSelection(layerId, path, value, panelTime(), { interactive: isDragged })
  return { path, value: reading?.rawValue, isKeyed: reading?.isKeyed ?? false, commit }
}

/** The tint and the luminance of shadows, midtones or highlights. */
export function ColorWheelControl(props: WheelProps) {
  const { layerId, definition, wheelId, label, disabled } = props
  const wheel = useParam(props, wheelId)
  const luminance = useParam(props, props.lumId)
  if (!useSearchMatch(...wheelSearchLabels(label))) return null
  const isAnimated = wheel.isKeyed || luminance.isKeyed
  function toggle() {
    // Both end up alike, also when only one of them had keyframes.
    const changing = [wheel, luminance].filter(({ isKeyed }) => isKeyed === isAnimated)
    runInUndoBatch(() => {
      for (const { path } of changing) toggleStopwatchOnSelection(layerId, path, panelTime())
    })
  }
  return (
    <div className={styles.control} data-wheel={wheelId} inert={disabled}>
      <LuminanceBar label={label} value={Number(luminance.value ?? 0)} commit={luminance.commit} />
      <Wheel label={label} value={isVec2(wheel.value) ? wheel.value : CENTER} commit={wheel.commit} />
      <div className={styles.footer}>
        <KeyframeToggle animated={isAnimated} label={label} onToggle={toggle} />
        <span title={definition.params.find(({ id }) => id === wheelId)?.tooltip}>{label}</span>
      </div>
    </div>
  )
}

interface PartProps<Value> {
  label: string
  value: Value
  commit: (value: Value, isDragged?: boolean) => void
}

function LuminanceBar({ label, value, commit }: PartProps<number>) {
  const control = useNudgeControl({
    value,
    center: 0,
    dragged: (from, { y }) => clamp(from + (y * 2 * LIMIT) / LUMINANCE_PIXELS, -LIMIT, LIMIT),
    stepped: (from, { y }) => (y === 0 ? null : clamp(from + y, -LIMIT, LIMIT)),
    commit: (next, isDragged) => commit(Math.round(next) + 0, isDragged),
  })
  return (
    <div
      {...control}
      className={styles.luminance}
      aria-label={`${label} luminance`}
      aria-orientation="vertical"
      aria-valuemin={-LIMIT}
      aria-valuemax={LIMIT}
      aria-valuenow={value}
    >
      <span style={{ top: `${50 - (50 * clamp(value, -LIMIT, LIMIT)) / LIMIT}%` }} />
    </div>
  )
}

function movedWithinDisc(from: Vec2, by: Vec2, scale: number): Vec2 {
  const [x, y] = [from.x + by.x * scale, from.y + by.y * scale]
  const length = Math.max(1, Math.hypot(x, y))
  return { x: x / length, y: y / length }
}

function Wheel({ label, value, commit }: PartProps<Vec2>) {
  const control = useNudgeControl({
    value,
    center: CENTER,
    dragged: (from, pixels) => movedWithinDisc(from, pixels, 1 / WHEEL_PIXELS),
    stepped: (from, direction, isFine) => movedWithinDisc(from, direction, isFine ? 0.002 : 0.01),
    commit,
  })
  const puck = movedWithinDisc(value, CENTER, 0)
  return (
    <div
      {...control}
      className={styles.wheel}
      aria-label={`${label} color wheel`}
      aria-valuemin={-1}
      aria-valuemax={1}
      aria-valuenow={Number(Math.hypot(puck.x, puck.y).toFixed(2))}
    >
      <span style={{ left: `${50 + 48 * puck.x}%`, top: `${50 - 48 * puck.y}%` }} />
    </div>
  )
}
