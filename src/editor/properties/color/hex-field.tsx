/*
 * Shows a colour as hex digits on a button that becomes a text input when clicked. `typed` decides
 * which is drawn: null means the button, a string is the draft in the input. The colour stays with
 * the parent, which gets a new one through onCommit when the input loses focus or Enter is
 * pressed, provided the text parses. Escape drops the draft.
 */
import { useState } from 'react'
import { colorToHex, parseHexColor, type Rgb } from '../../../document/color/color-conversions.ts'
import { isComposingKey } from '../../kit/key-events.ts'
import { leaveKeyToBrowser } from '../../kit/keys.ts'
import { isOnlyAsked } from '../../kit/typed-values.ts'
import styles from './color-picker.module.css'

/** A colour's digits; a click lets the user type others. */
export function HexField({ value, onCommit }: { value: Rgb; onCommit: (color: Rgb) => void }) {
  const [typed, setTyped] = useState<string | null>(null)
  // Whoever began by key goes on by key.
  const [isByKey, setByKey] = useState(false)
  const digits = colorToHex(value)
  if (typed === null) {
    return (
      <button
        type="button"
        className={styles.hex}
        data-scope-neutral=""
        aria-label={`Hex color: ${digits}. Click to edit.`}
        autoFocus={isByKey}
        onClick={({ detail }) => {
          // A click made by key has a detail of 0; the button then takes focus again when it
          // returns.
          setByKey(detail === 0)
          setTyped(digits)
        }}
      >
        {digits}
      </button>
    )
  }
  function save(text: string) {
    const color = parseHexColor(text)
    if (color) onCommit(color)
  }
  function leave(text: string) {
    save(text)
    setTyped(null)
  }
  return (
    <input
      autoFocus
      className={styles.hex}
      data-scope-neutral=""
      aria-label="Hex color"
      spellCheck={false}
      value={typed}
      onFocus={(event) => event.currentTarget.select()}
      onChange={(event) => setTyped(event.target.value)}
      onBlur={(event) => {
        if (isOnlyAsked(event)) return save(event.currentTarget.value)
        // The user has gone elsewhere, so the returning button mustn't pull the focus back.
        setByKey(false)
        leave(event.currentTarget.value)
      }}
      onKeyDown={(event) => {
        leaveKeyToBrowser(event)
        if (isComposingKey(event.nativeEvent)) return
        if (event.key !== 'Enter' && event.key !== 'Escape') return
        // The rest of the key would press the button that takes the focus.
        event.preventDefault()
        if (event.key === 'Enter') leave(event.currentTarget.value)
        else setTyped(null)
      }}
    />
  )
}
