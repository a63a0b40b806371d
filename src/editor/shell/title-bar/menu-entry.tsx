import { Check } from 'lucide-react'
import type { ReactNode } from 'react'
import { classNames } from '../../kit/class-names.ts'
import { ShortcutKeycaps } from '../../kit/context-menu/shortcut-keycaps.tsx'
import menuStyles from '../../kit/context-menu/context-menu.module.css'
import type { ShortcutCommandId } from '../../commands/shortcut-commands.ts'
import { shortcutLabel, useShortcutOverrides } from '../../commands/shortcuts.ts'
import styles from './title-bar.module.css'

interface MenuEntryProps {
  label: ReactNode
  icon?: ReactNode
  onChoose: () => void
  role?: 'menuitem' | 'menuitemradio' | 'menuitemcheckbox'
  checked?: boolean
  disabled?: boolean
  title?: string
  /** Its keys are shown at the end. */
  command?: ShortcutCommandId
  /** For menus that open while the button is still held: letting go over an entry chooses it. */
  choosesOnRelease?: boolean
}

export function MenuEntry(props: MenuEntryProps) {
  const { label, icon, onChoose, role = 'menuitem', checked, disabled, command } = props
  return (
    <button
      type="button"
      role={role}
      aria-checked={role === 'menuitem' ? undefined : (checked ?? false)}
      disabled={disabled}
      title={props.title}
      className={classNames(menuStyles.row, styles.entry)}
      onClick={onChoose}
      onPointerUp={(event) => {
        // A click follows only when the press began here too.
        if (props.choosesOnRelease && event.button === 0 && !event.currentTarget.matches(':active')) onChoose()
      }}
    >
      {role !== 'menuitem' && <Check className={styles.check} data-checked={checked} aria-hidden />}
      {icon && (
        <span className={menuStyles.icon} aria-hidden>
          {icon}
        </span>
      )}
      <span className={menuStyles.label}>{label}</span>
      {command && <CommandKeys command={command} />}
    </button>
  )
}

function CommandKeys({ command }: { command: ShortcutCommandId }) {
  return <ShortcutKeycaps label={shortcutLabel(command, useShortcutOverrides())} />
}

export function MenuSeparator() {
  return <div role="separator" className={menuStyles.separator} />
}

export function MenuHeading({ children }: { children: ReactNode }) {
  return (
    <div role="presentation" className={menuStyles.header}>
      {children}
    </div>
  )
}
