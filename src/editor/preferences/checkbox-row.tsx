import { SettingsCheckbox, SettingsRow } from '../kit/settings/settings-form.tsx'

interface CheckboxRowProps {
  label: string
  description: string
  checked: boolean
  disabled?: boolean
  onChange: (checked: boolean) => void
}

/** A row whose checkbox has the row's own name. */
export function CheckboxRow({ label, description, checked, disabled, onChange }: CheckboxRowProps) {
  return (
    <SettingsRow label={label} description={description} disabled={disabled}>
      <SettingsCheckbox label={label} checked={checked} onChange={onChange} />
    </SettingsRow>
  )
}
