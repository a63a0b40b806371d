import type { ReactNode } from 'react'
import { useChoiceKeys } from '../choice-keys.ts'
import styles from './tool-windows.module.css'

interface Tab<Id extends string> {
  id: Id
  label: string
  icon?: ReactNode
}

interface TabStripProps<Id extends string> {
  tabs: readonly Tab<Id>[]
  value: Id
  onChange: (id: Id) => void
  ariaLabel: string
  /** Another text for a tab; its label when empty. */
  labelFor?: (tab: Tab<Id>) => string | undefined
}

export function TabStrip<Id extends string>({ tabs, value, onChange, ariaLabel, labelFor }: TabStripProps<Id>) {
  const choiceKeys = useChoiceKeys()
  return (
    <div role="tablist" aria-label={ariaLabel} className={styles.tabs} {...choiceKeys}>
      {tabs.map((tab) => {
        const text = labelFor?.(tab) || tab.label
        return (
          <button
            key={tab.id}
            type="button"
            role="tab"
            aria-selected={tab.id === value}
            title={text}
            className={styles.tab}
            onClick={() => onChange(tab.id)}
          >
            {tab.icon}
            <span className={styles.tabLabel}>{text}</span>
          </button>
        )
      })}
    </div>
  )
}
