/*
 * Edits a discrete value with either a check box or a menu, depending on the kind of its options.
 * Both show `value`, the result after modifiers, and turn the user's choice into the type the
 * property stores before reporting it.
 */
import { canonicalEnumValue, enumValueLabel, type DiscreteOptions } from '../../../document/effects/discrete-options.ts'
import type { PropertyValue } from '../../../document/records/value-types.ts'
import { classNames } from '../../kit/class-names.ts'
import { SelectMenu } from '../../kit/select-menu/select-menu.tsx'
import { CheckmarkBox } from './checkmark-box.tsx'
import styles from './enum-or-checkbox-control.module.css'

interface EnumOrCheckboxControlProps {
  control: DiscreteOptions
  /** As modifiers make it. */
  value: PropertyValue
  /**
   * What a check box click flips, while `value` decides what is displayed.
   */
  rawValue: PropertyValue
  label: string
  disabled?: boolean
  onChange: (value: PropertyValue) => void
  onPreview?: (value: PropertyValue | null) => void
  className?: string
  selectClassName?: string
  appearance?: 'field' | 'text'
}

/** The control of a value that steps between options, or is on or off. */
export function EnumOrCheckboxControl(props: EnumOrCheckboxControlProps) {
  return props.control.kind === 'checkbox' ? <SwitchControl {...props} /> : <OptionControl {...props} />
}

/**
 * Menu options are strings. The numeric case is tested first, so "2" is stored as 2; for booleans
 * anything but "true" becomes false.
 */
function storedValue({ numeric, boolean }: DiscreteOptions, option: string): PropertyValue {
  if (numeric) return Number(option)
  return boolean ? option === 'true' : option
}

function OptionControl(props: EnumOrCheckboxControlProps) {
  const { control, value, label, onPreview, appearance = 'field' } = props
  const isText = appearance === 'text'
  // A `null` preview is passed on as it is, because converting it would turn it into a real value,
  // such as 0 for numeric options.
  return (
    <SelectMenu
      value={canonicalEnumValue(control, value)}
      options={control.options}
      ariaLabel={label}
      title={isText ? enumValueLabel(control, value) : undefined}
      disabled={props.disabled}
      appearance={appearance}
      className={classNames(!isText && styles.select, props.className, props.selectClassName)}
      onChange={(option) => props.onChange(storedValue(control, option))}
      onPreview={onPreview && ((option) => onPreview(option === null ? null : storedValue(control, option)))}
    />
  )
}

/**
 * Numbers may lie between the two states: 0.4 is off, 0.5 is on.
 */
const isOn = (value: PropertyValue) => (typeof value === 'number' ? value >= 0.5 : value === true)

/**
 * The box's own argument is ignored. With a raw 0 that modifiers raise to 0.7 the box looks
 * checked, yet a click stores 1, the opposite of the raw value.
 */
function SwitchControl({ control, value, rawValue, label, disabled, onChange }: EnumOrCheckboxControlProps) {
  return (
    <CheckmarkBox
      checked={isOn(value)}
      label={label}
      disabled={disabled}
      onChange={() => onChange(control.numeric ? (isOn(rawValue) ? 0 : 1) : !isOn(rawValue))}
    />
  )
}
