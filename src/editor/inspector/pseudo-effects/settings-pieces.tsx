import type { ComponentProps, ReactNode } from 'react'
import { classNames } from '../../kit/class-names.ts'
import { CheckMark } from '../../kit/panel/check-marks.tsx'
import { ScrubField } from '../../kit/scrub-field/scrub-field.tsx'
import { SETTINGS_INPUT_CLASS, SettingsCheckbox } from '../../kit/settings/settings-form.tsx'
import styles from './settings.module.css'

const MAX_LABEL_LENGTH = 40

export function PseudoInspectorHeader({ icon, title }: { icon: ReactNode; title: string }) {
  return (
    <h3 className={styles.header}>
      {icon}
      {title}
    </h3>
  )
}

interface SectionProps {
  title: string
  action?: ReactNode
  children: ReactNode
}

export function PseudoSettingsSection({ title, action, children }: SectionProps) {
  return (
    <section className={styles.section}>
      <div className={styles.heading}>
        <h4>{title}</h4>
        {action}
      </div>
      {children}
    </section>
  )
}

interface FieldRowProps {
  label: string
  /** Both stand under the control. */
  issue?: string
  note?: string
  children: ReactNode
}

export function PseudoFieldRow({ label, issue, note, children }: FieldRowProps) {
  return (
    <div className={styles.row}>
      <span className={styles.label}>{label}</span>
      <div className={styles.controls}>{children}</div>
      {issue && <p className={styles.issue}>{issue}</p>}
      {note && <p className={styles.note}>{note}</p>}
    </div>
  )
}

export function PseudoTextField({ label, ...input }: ComponentProps<'input'> & { label: string }) {
  return (
    <input
      type="text"
      className={classNames(SETTINGS_INPUT_CLASS, styles.text)}
      aria-label={label}
      maxLength={MAX_LABEL_LENGTH}
      spellCheck={false}
      {...input}
    />
  )
}

interface NumberFieldProps {
  label: string
  value: number
  min?: number
  max?: number
  unit?: string
  integer?: boolean
  onChange: (value: number) => void
}

export function PseudoNumberField({ onChange, ...field }: NumberFieldProps) {
  return (
    <span className={styles.number}>
      <ScrubField {...field} precision={field.integer ? 0 : 2} onChange={(value) => onChange(value)} />
    </span>
  )
}

interface CheckRowProps {
  label: string
  /** Says what the box does, beside it. */
  text: string
  note?: string
  checked: boolean | undefined
  onChange: (checked: boolean) => void
}

export function PseudoCheckRow({ label, text, note, checked = false, onChange }: CheckRowProps) {
  return (
    <PseudoFieldRow label={label} note={note}>
      <label className={styles.check}>
        <SettingsCheckbox label={text} checked={checked} onChange={onChange} />
        {text}
      </label>
    </PseudoFieldRow>
  )
}

interface ChipsProps<Value> {
  label: string
  choices: readonly { value: Value; label: string }[]
  chosen: readonly Value[]
  /** Told them in the order of the choices. */
  onChange: (chosen: Value[]) => void
}

/** Any of several choices, of which one always stays. */
export function PseudoCheckChips<Value extends string>({ label, choices, chosen, onChange }: ChipsProps<Value>) {
  const toggle = (toggled: Value) =>
    onChange(choices.map(({ value }) => value).filter((value) => chosen.includes(value) !== (value === toggled)))
  return (
    <div role="group" aria-label={label} className={styles.chips}>
      {choices.map((choice) => {
        const isChecked = chosen.includes(choice.value)
        return (
          <button
            key={choice.value}
            type="button"
            role="checkbox"
            aria-checked={isChecked}
            className={styles.chip}
            disabled={isChecked && chosen.length === 1}
            onClick={() => toggle(choice.value)}
          >
            <CheckMark checked={isChecked} />
            {choice.label}
          </button>
        )
      })}
    </div>
  )
}
