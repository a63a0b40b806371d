import type { ReactNode } from 'react'
import styles from './property-row.module.css'
import { initRowCompaction } from './row-compaction.ts'
import { StopwatchPlace } from './keyframe-toggle.tsx'

interface RowLineProps {
  label: string
  title?: string
  disabled?: boolean
  children?: ReactNode
}

/** A line between property rows whose control is none for a property. It aligns with them and narrows like them. */
export function RowLine({ label, title, disabled, children }: RowLineProps) {
  return (
    <div
      ref={initRowCompaction}
      className={styles.line}
      data-disabled={disabled || undefined}
      aria-disabled={disabled || undefined}
    >
      <StopwatchPlace />
      <span className={styles.label} title={title} data-property-label="">
        {label}
      </span>
      <span className={styles.values} inert={disabled}>
        {children}
      </span>
    </div>
  )
}
