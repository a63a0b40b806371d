import { ChevronDown } from 'lucide-react'
import { useId, useRef, useState, type KeyboardEvent } from 'react'
import { isFocusedByKey } from '../../kit/focus-origin.ts'
import { keepPointerEvents } from '../../kit/popup-owner.ts'
import { LinkList } from './link-list.tsx'
import { chosenLabel, type LinkOption } from './link-options.ts'
import styles from './link-picker.module.css'

interface LinkPickerProps {
  /** Empty for no link. */
  value: string
  /** A function is only called when the list opens. */
  options: readonly LinkOption[] | (() => readonly LinkOption[])
  /** What the button says; without it, the chosen option of a given list. */
  selectedLabel?: string
  /** The choice of no link. */
  placeholder: string
  onChange: (value: string) => void
  disabled?: boolean
  label: string
  title: string
}

/** A compact list of layers to link to. A layer that can be linked in several ways opens them beside the list. */
export function LinkPicker(props: LinkPickerProps) {
  const { value, options, selectedLabel, placeholder, onChange, disabled, label, title } = props
  const listId = useId()
  const buttonRef = useRef<HTMLButtonElement>(null)
  const [opened, setOpened] = useState<readonly LinkOption[] | null>(null)
  const given = typeof options === 'function' ? [] : options
  const text = selectedLabel === undefined ? chosenLabel(given, value, placeholder) : selectedLabel || placeholder

  function open() {
    const found = typeof options === 'function' ? options() : options
    setOpened([{ value: '', label: placeholder }, ...found])
  }

  function openByKey(event: KeyboardEvent) {
    // After a choice with the pointer, arrow keys nudge layers again.
    if (!isFocusedByKey() || !['ArrowDown', 'Enter', ' '].includes(event.key)) return
    event.preventDefault()
    event.stopPropagation()
    open()
  }

  function choose(next: string) {
    setOpened(null)
    buttonRef.current!.focus({ preventScroll: true })
    onChange(next)
  }

  return (
    <span {...keepPointerEvents} className={styles.picker}>
      <button
        ref={buttonRef}
        type="button"
        role="combobox"
        aria-haspopup="listbox"
        aria-expanded={opened !== null}
        aria-controls={opened ? listId : undefined}
        aria-label={label}
        title={title}
        disabled={disabled}
        className={styles.button}
        data-empty={value === '' ? '' : undefined}
        onClick={() => (opened ? setOpened(null) : open())}
        onKeyDown={openByKey}
      >
        <span className={styles.label}>{text}</span>
        <ChevronDown aria-hidden />
      </button>
      {opened && (
        <LinkList
          id={listId}
          buttonRef={buttonRef}
          options={opened}
          value={value}
          label={label}
          onChoose={choose}
          onClose={() => setOpened(null)}
        />
      )}
    </span>
  )
}
