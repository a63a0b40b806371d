import { Timer } from 'lucide-react'
import type { MouseEvent } from 'react'
import { classNames } from '../../kit/class-names.ts'
import { valueStateIconClass } from '../../kit/scrub-field/value-state.ts'
import styles from './property-row.module.css'

interface StopwatchProps {
  isKeyed: boolean
  hasModifiers?: boolean
  label: string
  /** Follows the tooltip. */
  hint?: string
  disabled?: boolean
  onClick: (event: MouseEvent) => void
  onContextMenu?: (event: MouseEvent) => void
}

/**
 * `hint` is joined directly to the tooltip, so it must bring its own space or punctuation. The
 * remaining props, `disabled` and the mouse handlers, go straight to the button.
 */
export function Stopwatch({ isKeyed, hasModifiers = false, label, hint = '', ...button }: StopwatchProps) {
  return (
    <button
      type="button"
      className={classNames(styles.stopwatch, valueStateIconClass(isKeyed, hasModifiers))}
      aria-pressed={isKeyed}
      aria-label={`${isKeyed ? 'Disable' : 'Enable'} animation for ${label}`}
      title={(isKeyed ? 'Animation on, click to remove all keyframes' : 'Enable keyframe animation') + hint}
      {...button}
    >
      <Timer aria-hidden />
    </button>
  )
}

interface KeyframeToggleProps {
  animated: boolean
  label: string
  onToggle: () => void
  disabled?: boolean
}

/** The stopwatch for controls that aren't property rows. */
export function KeyframeToggle({ animated, label, onToggle, disabled }: KeyframeToggleProps) {
  return <Stopwatch isKeyed={animated} label={label} disabled={disabled} onClick={onToggle} />
}

/** Takes the room of a stopwatch. */
export function StopwatchPlace() {
  return <span className={styles.place} aria-hidden />
}
