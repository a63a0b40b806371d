import { Link, Unlink } from 'lucide-react'
import type { AxisName, Modifier } from '../../../document/records/property-types.ts'
import { classNames } from '../../kit/class-names.ts'
import styles from './modifier-card.module.css'

const AXES: readonly AxisName[] = ['x', 'y', 'z']

interface AxisToggleGroupProps {
  value: readonly AxisName[]
  onChange: (axes: AxisName[]) => void
  label: string
  /** There is a third axis. */
  threeD: boolean
  /** Several axes at once, or none. */
  multiple?: boolean
}

export function AxisToggleGroup({ value, onChange, label, threeD, multiple = true }: AxisToggleGroupProps) {
  function toggle(axis: AxisName) {
    if (!multiple) {
      if (!value.includes(axis)) onChange([axis])
      return
    }
    const isOn = value.includes(axis)
    onChange(AXES.filter((other) => (other === axis ? !isOn : value.includes(other))))
  }
  return (
    <span role="group" aria-label={label} className={styles.axes}>
      {AXES.map((axis) => {
        const isMissing = axis === 'z' && !threeD && !value.includes('z')
        return (
          <button
            key={axis}
            type="button"
            aria-pressed={value.includes(axis)}
            aria-label={`${label} ${axis.toUpperCase()}`}
            title={isMissing ? 'Z requires a 3D property' : undefined}
            disabled={isMissing}
            onClick={() => toggle(axis)}
          >
            {axis.toUpperCase()}
          </button>
        )
      })}
    </span>
  )
}

type AxisSettings = Pick<Modifier, 'axis' | 'axes'>

const isLetter = (axis: Modifier['axis']): axis is AxisName => axis === 'x' || axis === 'y' || axis === 'z'

/** The components that a modifier changes. */
function effectiveAxes({ axes }: AxisSettings, mode: Modifier['axis'], threeD: boolean): AxisName[] {
  if (axes) return [...axes]
  if (isLetter(mode)) return [mode]
  return threeD ? ['x', 'y', 'z'] : ['x', 'y']
}

interface AxisLinkControlProps {
  modifier: AxisSettings
  mode: Modifier['axis']
  threeD: boolean
  label: string
  onChange: (patch: AxisSettings) => void
  /** The axes can share their settings. */
  linkable?: boolean
}

/** Which axes a modifier changes, and whether they share its settings. */
export function AxisLinkControl({ modifier, mode, threeD, label, onChange, linkable = true }: AxisLinkControlProps) {
  const axes = effectiveAxes(modifier, mode, threeD)
  const isLinked = mode === 'linked'
  const Icon = isLinked ? Link : Unlink
  return (
    <span className={styles.axisControl}>
      {linkable && (
        <button
          type="button"
          className={classNames(styles.linkAxes)}
          aria-label={`${label}: link axes`}
          aria-pressed={isLinked}
          title={isLinked ? 'Linked axes: share parameters' : 'Independent axes: separate parameters'}
          onClick={() => onChange({ axis: isLinked ? 'unlinked' : 'linked', axes })}
        >
          <Icon aria-hidden />
        </button>
      )}
      <AxisToggleGroup
        value={axes}
        label={label}
        threeD={threeD}
        onChange={(next) => onChange({ axis: isLetter(mode) ? 'linked' : mode, axes: next })}
      />
    </span>
  )
}
