import type { ReactNode } from 'react'
import { classNames } from '../class-names.ts'
import styles from './check-marks.module.css'

type Size = 'md' | 'lg'

export function CheckMark({ checked, size = 'md' }: { checked: boolean; size?: Size }) {
  return (
    <span className={classNames(styles.check, styles[size])} data-checked={checked} aria-hidden>
      <svg viewBox="0 0 16 16">
        <polyline points="3.5,8.5 6.5,11.5 12.5,4.5" pathLength={1} />
      </svg>
    </span>
  )
}

export function RadioDot({ selected, size = 'md' }: { selected: boolean; size?: Size }) {
  return <span className={classNames(styles.radio, styles[size])} data-selected={selected} aria-hidden />
}

interface CheckboxLabelProps {
  checked: boolean
  onChange: (checked: boolean) => void
  label: ReactNode
  title?: string
  size?: Size
  className?: string
  children?: ReactNode
}

/** A check box whose whole row can be clicked. */
export function CheckboxLabel({ checked, onChange, label, title, size, className, children }: CheckboxLabelProps) {
  return (
    <label className={classNames(styles.row, className)} title={title} data-checked={checked}>
      <input type="checkbox" checked={checked} onChange={(event) => onChange(event.target.checked)} />
      <CheckMark checked={checked} size={size} />
      <span>{label}</span>
      {children}
    </label>
  )
}
