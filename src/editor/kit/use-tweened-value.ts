import { useEffect, useState } from 'react'
import { isReducedMotion } from './reduced-motion.ts'

interface TweenedValue<Value> {
  /** Null while nothing moves. */
  tweened: Value | null
  /** Answers whether it moves: not when the values are the same, nor when the user wants less motion. */
  animateTo: (from: Value, to: Value) => boolean
  cancel: () => void
  /** Shows a value until the next call. */
  hold: (value: Value) => void
}

type Lerp<Value> = (from: Value, to: Value, progress: number) => Value
type IsSame<Value> = (a: Value, b: Value) => boolean

function createTween<Value>(
  show: (value: Value | null) => void,
  lerp: Lerp<Value>,
  isSame: IsSame<Value>,
  durationMs: number,
) {
  let frame = 0
  const stop = () => cancelAnimationFrame(frame)
  function cancel() {
    stop()
    show(null)
  }
  function animateTo(from: Value, to: Value): boolean {
    cancel()
    if (isReducedMotion() || isSame(from, to)) return false
    const start = performance.now()
    const step = (now: number) => {
      const progress = Math.max(0, now - start) / durationMs
      if (progress >= 1) return show(null)
      show(lerp(from, to, 1 - (1 - progress) ** 3))
      frame = requestAnimationFrame(step)
    }
    show(from)
    frame = requestAnimationFrame(step)
    return true
  }
  function hold(value: Value) {
    stop()
    show(value)
  }
  return { stop, cancel, animateTo, hold }
}

/** Lets the drawing of a value follow it smoothly. The owner keeps the value itself, which changes at once. */
export function useTweenedValue<Value>(
  lerp: Lerp<Value>,
  isSame: IsSame<Value>,
  durationMs = 260,
): TweenedValue<Value> {
  const [shown, setShown] = useState<{ value: Value } | null>(null)
  const [tween] = useState(() =>
    createTween<Value>((value) => setShown(value === null ? null : { value }), lerp, isSame, durationMs),
  )
  useEffect(() => tween.stop, [tween])
  return { tweened: shown && shown.value, animateTo: tween.animateTo, cancel: tween.cancel, hold: tween.hold }
}
