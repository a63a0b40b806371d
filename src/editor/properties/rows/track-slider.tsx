import type { KeyboardEvent, PointerEvent } from 'react'
import { clamp } from '../../../base/clamp.ts'
import { useDragRunner } from '../../kit/drag-runner.ts'
import { useKeyHistoryGesture } from '../../kit/history-gesture.ts'
import { usePressFocusGuard } from '../../kit/press-focus-guard.ts'
import styles from './track-slider.module.css'

interface TrackSliderProps {
  /** A CSS background: a colour or gradient. */
  track: string
  value: number
  min: number
  max: number
  step?: number
  label: string
  disabled?: boolean
  onCommit: (value: number, mode: 'drag' | 'typed') => void
  /** What a double click does, instead of setting the value twice. */
  onReset?: () => void
}

/** A slider on a coloured track. */
export function TrackSlider(props: TrackSliderProps) {
  const { track, value, min, max, step = 1, label, disabled, onCommit, onReset } = props
  const guard = usePressFocusGuard()
  const runner = useDragRunner()
  const stepGesture = useKeyHistoryGesture()

  function press(event: PointerEvent<HTMLElement>) {
    if (event.button !== 0) return
    const slider = event.currentTarget
    guard.markPointerPress()
    runner.begin(
      {
        apply({ clientX }) {
          const { left, width } = slider.getBoundingClientRect()
          const position = min + clamp((clientX - left) / width, 0, 1) * (max - min)
          // Without the last digits, which binary fractions leave behind.
          onCommit(clamp(Number((Math.round(position / step) * step).toPrecision(12)), min, max), 'drag')
        },
        end: () => guard.releaseAfterDrag(slider),
      },
      event,
      slider,
    )
  }

  function stepByKey(event: KeyboardEvent) {
    const direction = { ArrowLeft: -1, ArrowRight: 1 }[event.key]
    if (!direction || !guard.ownsArrowKeys()) return
    event.preventDefault()
    event.stopPropagation()
    stepGesture.open()
    onCommit(clamp(value + direction * step, min, max), 'typed')
  }

  return (
    <div
      role="slider"
      className={styles.slider}
      tabIndex={disabled ? -1 : 0}
      aria-label={label}
      aria-valuemin={min}
      aria-valuemax={max}
      aria-valuenow={value}
      aria-disabled={disabled}
      {...runner.handlers}
      onPointerDown={press}
      onDoubleClick={() => {
        if (!onReset) return
        runner.takeBackClicks()
        onReset()
      }}
      onFocus={() => guard.markFocus(runner.isRunning)}
      onBlur={guard.markBlur}
      onKeyDown={disabled ? undefined : stepByKey}
    >
      <span className={styles.track} style={{ background: track }} />
      <span className={styles.knob} style={{ left: `${((clamp(value, min, max) - min) / (max - min || 1)) * 100}%` }} />
    </div>
  )
}
