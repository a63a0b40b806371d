import { NumberField, type NumberFieldProps } from './number-field.tsx'
import { RotationField } from './rotation-field.tsx'

export interface ScrubFieldProps extends NumberFieldProps {
  /** Extra class of the group that `rotation` makes. */
  rotationClassName?: string
}

/**
 * The numeric control of every panel. It holds no document logic: the owner applies what `onChange` reports.
 * Each drag, and each run of a held arrow key, is one undo step.
 */
export function ScrubField({ rotationClassName, ...props }: ScrubFieldProps) {
  return props.rotation ? (
    <RotationField {...props} rotationClassName={rotationClassName} />
  ) : (
    <NumberField {...props} />
  )
}
