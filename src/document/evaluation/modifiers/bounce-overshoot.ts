import type { BounceModifier, OvershootModifier } from '../../records/property-types.ts'
import type { PropertyValue } from '../../records/value-types.ts'
import { addScaledValue, scaleValue, valueMagnitude } from '../value-arithmetic.ts'
import { roundsAt, settingAt } from './drift.ts'

/** The moving value as it is before it bounces or overshoots. */
export interface Motion {
  /** The last time at or before `t` at which the value arrives at a key; null when there is none. */
  lastArrival: (t: number) => number | null
  sample: (t: number) => PropertyValue
}

/** Seconds of the first bounce. */
const FIRST_BOUNCE = 0.4

/** The change per second just before a time. */
function valueVelocity(motion: Motion, t: number, step: number): PropertyValue {
  const end = t - 0.0005
  return scaleValue(addScaledValue(motion.sample(end), motion.sample(end - step), -1), 1 / step)
}

function velocityStep(fps: number | undefined): number {
  return fps ? 1 / (10 * fps) : 1 / 600
}

/** Throws the value back against the way it came, in ever lower arcs. */
export function applyBounce(
  value: PropertyValue,
  t: number,
  modifier: BounceModifier,
  motion: Motion,
  fps: number | undefined,
): PropertyValue {
  const arrival = motion.lastArrival(t)
  if (arrival === null || t <= arrival) return value
  const amplitude = Math.max(0, settingAt(modifier.amplitude, t))
  const maxBounces = Math.max(0, Math.round(settingAt(modifier.maxBounces, t)))
  if (amplitude < 1e-6 || maxBounces === 0) return value
  const throwBack = scaleValue(valueVelocity(motion, arrival, velocityStep(fps)), (-amplitude / 100) * 6)
  const speed = valueMagnitude(throwBack)
  if (speed < 1e-9) return value
  const gravity = (2 * speed) / FIRST_BOUNCE
  const damping = Math.exp(-Math.max(0, settingAt(modifier.decay, t)) / 8)
  const elapsed = t - arrival
  let start = 0
  let width = FIRST_BOUNCE
  let end = FIRST_BOUNCE
  let liftOff = speed
  let count = 1
  while (end < elapsed && count <= maxBounces) {
    liftOff *= damping
    width *= damping
    start = end
    end += width
    count++
  }
  if (count > maxBounces) return value
  const inArc = elapsed - start
  return addScaledValue(value, throwBack, (inArc * (liftOff - (gravity * inArc) / 2)) / speed)
}

/** Swings the value past its key and back, in ever smaller waves. */
export function applyOvershoot(
  value: PropertyValue,
  t: number,
  modifier: OvershootModifier,
  motion: Motion,
  fps: number | undefined,
): PropertyValue {
  const arrival = motion.lastArrival(t)
  if (arrival === null || t <= arrival) return value
  const elapsed = t - arrival
  const amplitude = settingAt(modifier.amplitude, t)
  const decay = settingAt(modifier.decay, t)
  if (Math.abs(amplitude) < 1e-9 || decay * elapsed > 8) return value
  const rounds = roundsAt(modifier.frequency, t) - roundsAt(modifier.frequency, arrival)
  const swing = ((amplitude / 100) * Math.sin(rounds * 2 * Math.PI)) / Math.exp(decay * elapsed)
  return addScaledValue(value, valueVelocity(motion, arrival, velocityStep(fps)), swing)
}
