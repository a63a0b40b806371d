import { classNames } from '../class-names.ts'
import { NumberField, type NumberFieldProps, type ScrubChangeSource } from './number-field.tsx'
import { formatSignedInteger, joinRevolutions, spokenRevolutions, splitRevolutions } from './revolutions.ts'
import styles from './scrub-field.module.css'
import { decimalText, normalizeScrubValue } from './scrub-values.ts'
import { valueStateClass } from './value-state.ts'

const PX_PER_REVOLUTION = 20

const roundedDegrees = (angle: number) => String(Math.round(splitRevolutions(angle).degrees))
const exactDegrees = (angle: number) => decimalText(splitRevolutions(angle).degrees)

/** An angle as whole revolutions and degrees, side by side. */
export function RotationField(props: NumberFieldProps & { rotationClassName?: string }) {
  // What is kept from one drawing to the next is compared by ===, to which the revolutions of −25° and 25° are the same.
  'use no memo'
  const { value, rawValue = value, label, min, max, animated = false, hasModifiers = false, graphHighlight } = props
  const raw = splitRevolutions(rawValue)
  const send = (angle: number, source: ScrubChangeSource) =>
    props.onChange(normalizeScrubValue(angle, { min, max, rotation: true }), source)
  /** A minus typed before the degrees makes the whole angle negative, a plus makes it positive. */
  function joinTyped(degrees: number, text: string) {
    const turns = Math.abs(raw.revs)
    const revs = degrees < 0 ? -turns : text.trim().startsWith('+') ? turns : raw.revs
    // Adding 0 turns minus zero into zero, so that the next number typed is positive.
    return joinRevolutions({ revs, degrees: Math.abs(degrees) }) + 0
  }
  const look = { animated, hasModifiers, graphHighlight, className: props.className }
  return (
    <span
      role="group"
      aria-label={`${label}: ${spokenRevolutions(value)}°, as revolutions and degrees`}
      className={classNames(styles.rotation, valueStateClass(animated, hasModifiers), props.rotationClassName)}
    >
      <NumberField
        {...look}
        integer
        hasSignedZero
        label={`${label} revolutions`}
        value={splitRevolutions(value).revs}
        rawValue={raw.revs}
        perPixel={1 / PX_PER_REVOLUTION}
        formatValue={formatSignedInteger}
        formatEdit={formatSignedInteger}
        onChange={(revs, source) => send(joinRevolutions({ revs, degrees: raw.degrees }), source)}
      />
      <span className={styles.times} aria-hidden>
        ×
      </span>
      <NumberField
        {...look}
        rotation
        label={`${label} degrees`}
        value={value}
        rawValue={rawValue}
        unit="°"
        snapDrag={10}
        formatValue={roundedDegrees}
        formatEdit={exactDegrees}
        joinTyped={joinTyped}
        onChange={send}
      />
    </span>
  )
}
