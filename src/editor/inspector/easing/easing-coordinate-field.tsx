import { useEffect, useRef, useState, type InputEvent, type KeyboardEvent } from 'react'
import { isComposingKey } from '../../kit/key-events.ts'
import { leaveKeyToBrowser } from '../../kit/keys.ts'
import { BEGIN_EDIT_EVENT, focusNextNumericField } from '../../kit/scrub-field/numeric-focus.ts'
import { isOnlyAsked } from '../../kit/typed-values.ts'
import { clampEaseCoordinate } from './cubic-ease.ts'
import styles from './easing.module.css'

interface EasingCoordinateFieldProps {
  /** At rest. */
  value: number
  editValue: number
  label: string
  disabled: boolean
  onEdit: () => void
  onCommit: (value: number) => void
}

/** A number from 0 to 1, which a click opens for typing. */
export function EasingCoordinateField(props: EasingCoordinateFieldProps) {
  const { value, label, disabled, onEdit } = props
  const [isEditing, setIsEditing] = useState(false)
  const buttonRef = useRef<HTMLButtonElement>(null)
  useEffect(() => {
    const button = buttonRef.current
    const begin = () => setIsEditing(true)
    button?.addEventListener(BEGIN_EDIT_EVENT, begin)
    return () => button?.removeEventListener(BEGIN_EDIT_EVENT, begin)
  }, [isEditing])
  if (isEditing && !disabled) return <CoordinateInput {...props} onEnd={() => setIsEditing(false)} />
  return (
    <button
      ref={buttonRef}
      type="button"
      className={styles.coordinate}
      data-scrub-field=""
      aria-label={`Edit ${label}: ${value.toFixed(2)}`}
      title={`${label}, click to edit (0–1)`}
      disabled={disabled}
      onClick={() => {
        onEdit()
        setIsEditing(true)
      }}
    >
      {value.toFixed(2)}
    </button>
  )
}

/** What can still become a number with two decimals. */
const UNFINISHED = /^\d*[.,]?\d{0,2}$/

/** Refused before it is there, so that what is selected stays selected. */
function refuseOthers(event: InputEvent<HTMLInputElement>) {
  const { value, selectionStart, selectionEnd } = event.currentTarget
  const typed = value.slice(0, selectionStart ?? 0) + event.data + value.slice(selectionEnd ?? value.length)
  if (!UNFINISHED.test(typed)) event.preventDefault()
}

function CoordinateInput({ editValue, label, onCommit, onEnd }: EasingCoordinateFieldProps & { onEnd: () => void }) {
  const [shownFirst] = useState(() => editValue.toFixed(2))
  const [text, setText] = useState(shownFirst)
  const isDone = useRef(false)
  function save() {
    const typed = Number(text)
    // What was only looked at may lie beyond 0 and 1, or have more decimals.
    if (text === shownFirst) onCommit(editValue)
    else if (text !== '' && Number.isFinite(typed)) onCommit(clampEaseCoordinate(typed))
  }
  function finish(commits: boolean) {
    if (isDone.current) return
    isDone.current = true
    if (commits) save()
    onEnd()
  }
  function takeKey(event: KeyboardEvent<HTMLInputElement>) {
    leaveKeyToBrowser(event)
    if (isComposingKey(event.nativeEvent)) return
    if (event.key === 'Enter' || event.key === 'Escape') {
      event.preventDefault()
      finish(event.key === 'Enter')
    } else focusNextNumericField(event)
  }
  return (
    <input
      ref={selectAll}
      className={styles.coordinate}
      value={text}
      inputMode="decimal"
      autoComplete="off"
      aria-label={label}
      onBeforeInput={refuseOthers}
      onChange={({ target }) => setText(target.value.replace(',', '.'))}
      onKeyDown={takeKey}
      onBlur={(event) => (isOnlyAsked(event) ? save() : finish(true))}
    />
  )
}

function selectAll(input: HTMLInputElement | null) {
  input?.focus()
  input?.select()
}
