import { ChevronDown } from 'lucide-react'
import { useEffect, useEffectEvent, useId, useRef, useState, type KeyboardEvent, type MouseEvent } from 'react'
import { classNames } from '../class-names.ts'
import { SelectList } from './select-list.tsx'
import styles from './select-menu.module.css'
import type { SelectOption } from './select-options.ts'

export interface SelectMenuProps<Value extends string | number = string> {
  value: Value
  options: readonly SelectOption<Value>[]
  onChange: (value: Value) => void
  /** Names the button, the list and its search field. */
  ariaLabel: string
  title?: string
  disabled?: boolean
  className?: string
  /** Of each row and of the button's text. */
  optionClassName?: string
  /** Shown instead of the current option. */
  buttonLabel?: string
  searchable?: boolean
  /**
   * Told the option under the pointer or the highlight while the user looks around, and null when that ends, which
   * is always before `onChange`.
   */
  onPreview?: (value: Value | null) => void
  /** "text" is a compact link, aligned to the right, for dense rows. */
  appearance?: 'field' | 'text'
  menuMinWidth?: number
}

/** Choice from a list that opens at the button. */
export function SelectMenu<Value extends string | number>(props: SelectMenuProps<Value>) {
  const { value, options, onChange, ariaLabel, buttonLabel, onPreview, appearance = 'field' } = props
  const listId = useId()
  const [openedFrom, setOpenedFrom] = useState<HTMLButtonElement | null>(null)
  const { shownValue, freeze, preview, endPreview, isPreviewing } = usePreview(value, onPreview)
  const shown = options.find((option) => option.value === shownValue) ?? options[0]

  function open(button: HTMLButtonElement) {
    freeze()
    setOpenedFrom(button)
  }

  function close() {
    endPreview()
    setOpenedFrom(null)
  }

  function choose(chosen: Value) {
    close()
    onChange(chosen)
  }

  function openByKey(event: KeyboardEvent<HTMLButtonElement>) {
    // An open list has taken the key already, and may be closed by now.
    if (event.defaultPrevented || openedFrom || !['ArrowDown', 'Enter', ' '].includes(event.key)) return
    event.preventDefault()
    event.stopPropagation()
    open(event.currentTarget)
  }

  return (
    <>
      <button
        type="button"
        role="combobox"
        aria-expanded={openedFrom !== null}
        aria-haspopup="listbox"
        aria-controls={openedFrom ? listId : undefined}
        aria-label={ariaLabel}
        title={props.title}
        disabled={props.disabled}
        className={classNames(styles.button, styles[appearance], props.className)}
        onPointerDown={(event) => event.stopPropagation()}
        onMouseDown={keepFocus}
        onClick={(event) => {
          event.stopPropagation()
          if (openedFrom) close()
          else open(event.currentTarget)
        }}
        onKeyDown={openByKey}
      >
        {buttonLabel === undefined && shown?.icon && <span className={styles.icon}>{shown.icon}</span>}
        <span className={classNames(styles.label, props.optionClassName)}>{buttonLabel ?? shown?.label ?? ''}</span>
        {appearance === 'field' && <ChevronDown className={styles.chevron} aria-hidden />}
      </button>
      {openedFrom && (
        <SelectList
          id={listId}
          button={openedFrom}
          options={options}
          startValue={value}
          selectedValue={shownValue}
          ariaLabel={ariaLabel}
          optionClassName={props.optionClassName}
          searchable={props.searchable}
          minWidth={props.menuMinWidth ?? 140}
          alignRight={appearance === 'text'}
          onPreview={preview}
          onPreviewEnd={endPreview}
          isPreviewing={isPreviewing}
          onChoose={choose}
          onClose={close}
        />
      )}
    </>
  )
}

function keepFocus(event: MouseEvent) {
  event.preventDefault()
  event.stopPropagation()
}

/**
 * While options are previewed, the owner's value follows them. The value from before stays on the button until the
 * first preview ends.
 */
function usePreview<Value>(value: Value, onPreview?: (value: Value | null) => void) {
  const [frozen, setFrozen] = useState<{ value: Value } | null>(null)
  const isActive = useRef(false)

  function endPreview() {
    setFrozen(null)
    if (!isActive.current) return
    isActive.current = false
    onPreview?.(null)
  }

  const endWhenGone = useEffectEvent(() => {
    if (isActive.current) onPreview?.(null)
  })
  useEffect(() => () => endWhenGone(), [])

  return {
    shownValue: frozen ? frozen.value : value,
    freeze: () => setFrozen(onPreview ? { value } : null),
    preview: (highlighted: Value) => {
      if (!onPreview) return
      isActive.current = true
      onPreview(highlighted)
    },
    endPreview,
    isPreviewing: () => isActive.current,
  }
}
