import { Volume, Volume1, Volume2, VolumeX } from 'lucide-react'
import { createElement, useState, type KeyboardEvent, type PointerEvent } from 'react'
import { useDragRunner } from '../../kit/drag-runner.ts'
import styles from './audio-section.module.css'

interface PreviewVolumeKnobProps {
  value: number
  onChange: (value: number) => void
  size?: number
}

const ARC = 270
/** From the lower left, clockwise to the lower right, in a box of 100. */
const ARC_PATH = 'M 21.716 78.284 A 40 40 0 1 1 78.284 78.284'

const snapVolume = (value: number): number => Math.min(1, Math.max(0, Math.round(value * 100) / 100))

function speakerIcon(value: number) {
  if (value === 0) return VolumeX
  if (value < 0.34) return Volume
  return value < 0.67 ? Volume1 : Volume2
}

/** Drag it sideways to set the volume of the preview, click it for silence and back. */
export function PreviewVolumeKnob({ value, onChange, size = 32 }: PreviewVolumeKnobProps) {
  const [remembered, setRemembered] = useState(value || 1)
  if (value !== 0 && value !== remembered) setRemembered(value)
  const runner = useDragRunner()
  const [isDragging, setIsDragging] = useState(false)
  const isMuted = value === 0
  const icon = createElement(speakerIcon(value), {
    'aria-hidden': true,
    style: { width: size * 0.36, height: size * 0.36 },
  })
  const toggleMute = () => onChange(isMuted ? remembered : 0)

  function press(event: PointerEvent<HTMLElement>) {
    if (event.button !== 0) return
    const startX = event.clientX
    runner.begin(
      {
        hasBegun: (dx) => Math.abs(dx) >= 3,
        start: () => setIsDragging(true),
        apply: ({ clientX, shiftKey }) => onChange(snapVolume(value + (clientX - startX) / (shiftKey ? 640 : 160))),
        restore: () => onChange(value),
        end(outcome, hasMoved) {
          if (outcome === 'released' && !hasMoved) toggleMute()
          setIsDragging(false)
        },
      },
      event,
      event.currentTarget,
    )
  }
  function takeKey(event: KeyboardEvent) {
    const step = event.shiftKey ? 0.01 : 0.05
    const actions: Record<string, () => void> = {
      ArrowRight: () => onChange(snapVolume(value + step)),
      ArrowUp: () => onChange(snapVolume(value + step)),
      ArrowLeft: () => onChange(snapVolume(value - step)),
      ArrowDown: () => onChange(snapVolume(value - step)),
      Home: () => onChange(0),
      End: () => onChange(1),
      Enter: toggleMute,
      ' ': toggleMute,
      m: toggleMute,
      M: toggleMute,
    }
    const action = actions[event.key]
    if (!action || event.ctrlKey || event.metaKey || event.altKey) return
    event.preventDefault()
    event.stopPropagation()
    action()
  }

  return (
    <div
      role="slider"
      tabIndex={0}
      aria-label="Preview volume"
      aria-valuemin={0}
      aria-valuemax={100}
      aria-valuenow={Math.round(100 * value)}
      aria-valuetext={isMuted ? 'Muted' : `${Math.round(100 * value)}%`}
      title="Drag left or right to set volume · Click to mute"
      className={styles.knob}
      data-muted={isMuted || undefined}
      style={{ width: size, height: size }}
      {...runner.handlers}
      onPointerDown={press}
      onKeyDown={takeKey}
    >
      <svg viewBox="0 0 100 100" aria-hidden>
        <path d={ARC_PATH} className={styles.track} />
        <path
          d={ARC_PATH}
          pathLength={ARC}
          className={styles.level}
          strokeDasharray={`${ARC * (isMuted ? remembered : value)} 999`}
          style={{ transition: isDragging ? 'none' : undefined }}
        />
      </svg>
      {icon}
    </div>
  )
}
