import { useState, type ReactNode } from 'react'
import { CheckMark } from '../../kit/panel/check-marks.tsx'
import { CollapsibleSection, SECTION_TAG_RED, SectionRow } from '../../kit/panel/sections.tsx'
import { ScrubField } from '../../kit/scrub-field/scrub-field.tsx'
import { SelectMenu } from '../../kit/select-menu/select-menu.tsx'
import type { SelectOption } from '../../kit/select-menu/select-options.ts'
import styles from './panels.module.css'

// A row gets the value of each layer that it edits. It starts from the first, and shows a dash where they differ.

const MIXED = '—'

export function isMixed(values: readonly unknown[]): boolean {
  return values.some((value) => value !== values[0])
}

interface SettingsGroupProps {
  title: string
  dimmed?: boolean
  headerExtra?: ReactNode
  children: ReactNode
}

export function SettingsGroup(props: SettingsGroupProps) {
  const [isOpen, setOpen] = useState(true)
  return <CollapsibleSection {...props} color={SECTION_TAG_RED} open={isOpen} onToggle={() => setOpen(!isOpen)} />
}

interface RowProps {
  label: string
  /** Of the control, for screen readers. */
  name: string
  title?: string
  disabled?: boolean
}

export interface NumberSetting extends RowProps {
  min: number
  max: number
  step?: number
  unit?: string
  integer?: boolean
}

export const PERCENT = { min: 0, max: 100, unit: '%' } as const
export const DIRECTION = { min: -3600, max: 3600, unit: '°' } as const

function NumberRow(props: NumberSetting & { values: readonly number[]; onChange: (value: number) => void }) {
  const { label, name, title, disabled, values, onChange, unit, step = 1, ...rules } = props
  const shown = isMixed(values) ? { formatValue: () => MIXED } : { unit }
  return (
    <SectionRow label={label} title={title} disabled={disabled}>
      <ScrubField
        {...rules}
        {...shown}
        label={name}
        value={values[0]!}
        step={step}
        perPixel={rules.integer ? 0.1 : step}
        onChange={onChange}
      />
    </SectionRow>
  )
}

interface NumberRowsProps<Key extends string> {
  /** One row for each, by the member that it edits. */
  settings: Readonly<Record<Key, NumberSetting>>
  records: readonly Readonly<Record<NoInfer<Key>, number>>[]
  onPatch: (patch: Partial<Record<NoInfer<Key>, number>>) => void
}

export function NumberRows<Key extends string>({ settings, records, onPatch }: NumberRowsProps<Key>) {
  return (Object.keys(settings) as Key[]).map((key) => (
    <NumberRow
      key={key}
      {...settings[key]}
      values={records.map((record) => record[key])}
      onChange={(value) => onPatch({ [key]: value } as Partial<Record<Key, number>>)}
    />
  ))
}

interface SelectRowProps<Value extends string> extends RowProps {
  values: readonly Value[]
  options: readonly SelectOption<Value>[]
  onChange: (value: Value) => void
}

export function SelectRow<Value extends string>(props: SelectRowProps<Value>) {
  const { label, name, title, disabled, values, options, onChange } = props
  return (
    <SectionRow label={label} title={title} disabled={disabled}>
      <SelectMenu<Value | typeof MIXED>
        ariaLabel={name}
        className={styles.select}
        value={isMixed(values) ? MIXED : values[0]!}
        buttonLabel={isMixed(values) ? MIXED : undefined}
        options={options}
        onChange={(value) => value !== MIXED && onChange(value)}
      />
    </SectionRow>
  )
}

export function CheckRow(props: RowProps & { checked: boolean; onChange: (checked: boolean) => void }) {
  const { label, name, title, disabled, checked, onChange } = props
  return (
    <SectionRow label={label} title={title} disabled={disabled}>
      <button
        type="button"
        role="checkbox"
        aria-checked={checked}
        aria-label={name}
        title={title}
        className={styles.check}
        onClick={() => onChange(!checked)}
      >
        <CheckMark checked={checked} />
      </button>
    </SectionRow>
  )
}
