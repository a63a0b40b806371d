import { useRef, type KeyboardEvent, type PointerEvent } from 'react'
import { capturePointer } from '../capture-pointer.ts'
import styles from './tool-windows.module.css'

/** A run of frames, both ends included, that went well or didn't. */
export interface FrameSegment {
  from: number
  to: number
  ok: boolean
}

interface FrameRangeSliderProps {
  frame: number
  start: number
  end: number
  segments: readonly FrameSegment[]
  disabled?: boolean
  /** Also gets frames beyond the ends; the owner clamps them. */
  onScrub: (frame: number) => void
  ariaLabel: string
  ariaValueText?: string
  segmentTitle?: string
}

/** Shows which frames are done, and moves through them. */
export function FrameRangeSlider(props: FrameRangeSliderProps) {
  const { frame, start, end, segments, disabled = false, onScrub } = props
  const isScrubbing = useRef(false)
  const span = Math.max(1, end - start)
  const percent = (frames: number) => `${(100 * frames) / span}%`

  function scrub(event: PointerEvent<HTMLElement>) {
    const { left, width } = event.currentTarget.getBoundingClientRect()
    onScrub(start + Math.round(((event.clientX - left) / width) * span))
  }
  function press(event: PointerEvent<HTMLElement>) {
    isScrubbing.current = true
    capturePointer(event.currentTarget, event.pointerId)
    scrub(event)
  }
  function release() {
    isScrubbing.current = false
  }
  function step(event: KeyboardEvent) {
    const direction = { PageUp: -1, PageDown: 1 }[event.key]
    if (!direction || disabled) return
    event.preventDefault()
    onScrub(frame + direction * (event.shiftKey ? 10 : 1))
  }

  return (
    <div
      role="slider"
      tabIndex={0}
      aria-label={props.ariaLabel}
      aria-valuetext={props.ariaValueText}
      aria-valuemin={start}
      aria-valuemax={end}
      aria-valuenow={frame}
      aria-disabled={disabled}
      title={props.segmentTitle}
      className={styles.track}
      onPointerDown={press}
      onPointerMove={(event) => isScrubbing.current && scrub(event)}
      onPointerUp={release}
      onPointerCancel={release}
      onKeyDown={step}
    >
      <div className={styles.segments}>
        {segments.map(({ from, to, ok }) => (
          <div
            key={from}
            className={ok ? styles.doneSegment : styles.badSegment}
            style={{ left: percent(from - start), width: percent(to - from + 1) }}
          />
        ))}
      </div>
      <div className={styles.playhead} style={{ left: percent(frame - start) }} />
    </div>
  )
}
