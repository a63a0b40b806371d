import { useEffectEvent, useLayoutEffect, useRef, useState, type FocusEvent, type KeyboardEvent } from 'react'
import { flushSync } from 'react-dom'
import { classNames } from '../class-names.ts'
import { useKeyHistoryGesture } from '../history-gesture.ts'
import { isComposingKey } from '../key-events.ts'
import { isOnlyAsked } from '../typed-values.ts'
import { activateNumericField, findNextNumericField } from './numeric-focus.ts'
import styles from './scrub-field.module.css'
import { editText, normalizeScrubValue, parseScrubInput, type NumberRules } from './scrub-values.ts'

interface Props {
  rules: NumberRules
  value: number
  label: string
  className: string
  minWidth: number
  /** Where the text is only a part of the value: makes the value of what was typed. */
  joinTyped?: (typed: number, text: string) => number
  onTyped: (value: number) => void
  onRestore: (value: number) => void
  /** Told whether Enter or Escape ended it. */
  onEnd: (isByKey: boolean) => void
}

/**
 * Takes a number as text. It sends what was typed exactly once: on Enter, Tab or loss of focus, or when it goes. A
 * number that was only looked at is sent by Enter alone: it may go to many layers, and become a keyframe.
 */
export function NumberEditBox({
  rules,
  value,
  label,
  className,
  minWidth,
  joinTyped = (typed) => typed,
  onTyped,
  onRestore,
  onEnd,
}: Props) {
  const inputRef = useRef<HTMLInputElement>(null)
  const textBefore = useRef<HTMLTextAreaElement>(null)
  const [initial, setInitial] = useState(() => ({ value, text: editText(value, rules) }))
  const edit = useRef({ isDone: false, hasStepped: false, hasTyped: false })
  const stepGesture = useKeyHistoryGesture()
  const isTimecode = rules.timecodeFps !== undefined

  /** The value from before, with decimals that the text doesn't show. */
  const restore = () => onRestore(normalizeScrubValue(initial.value, { ...rules, rotation: true }))

  function valueOf(text: string): number | null {
    const typed = parseScrubInput(text, rules)
    return typed === null ? null : joinTyped(normalizeScrubValue(typed, rules), text)
  }

  function commit(text: string, isConfirmed = false) {
    const { isDone, hasStepped, hasTyped } = edit.current
    if (isDone) return
    edit.current.isDone = true
    if (text === initial.text) {
      // A time that was only looked at stays as it is, also on Enter.
      if (hasStepped || hasTyped || (isConfirmed && !isTimecode)) restore()
      return
    }
    const typed = valueOf(text)
    if (typed !== null) onTyped(typed)
  }

  function cancel() {
    edit.current.isDone = true
    if (edit.current.hasStepped) restore()
    onEnd(true)
  }

  function step(input: HTMLInputElement, direction: 1 | -1, isBig: boolean) {
    stepGesture.open()
    const typed = parseScrubInput(input.value, rules)
    if (typed === null) return
    const unit = rules.timecodeFps === undefined ? 1 : 1 / rules.timecodeFps
    const stepped = normalizeScrubValue(joinTyped(typed, input.value) + direction * unit * (isBig ? 10 : 1), rules)
    input.value = editText(stepped, rules)
    edit.current.hasStepped = true
    onTyped(stepped)
  }

  function moveOn(event: KeyboardEvent<HTMLInputElement>) {
    const target = findNextNumericField(event.currentTarget, event.shiftKey)
    if (!target) return
    event.preventDefault()
    const text = event.currentTarget.value
    // At once: the next key is meant for the next field, if the number that was typed leaves it there.
    flushSync(() => {
      commit(text)
      onEnd(false)
    })
    if (target.isConnected) flushSync(() => activateNumericField(target))
  }

  function handleKey(event: KeyboardEvent<HTMLInputElement>) {
    if (isComposingKey(event.nativeEvent)) return
    const input = event.currentTarget
    if (event.key === 'Tab') return moveOn(event)
    const action = {
      Enter: () => {
        commit(input.value, true)
        onEnd(true)
      },
      Escape: cancel,
      ArrowUp: () => step(input, 1, event.shiftKey),
      ArrowDown: () => step(input, -1, event.shiftKey),
    }[event.key]
    if (!action) return
    event.preventDefault()
    action()
  }

  function takeCommas(input: HTMLInputElement) {
    if (isTimecode || !input.value.includes(',')) return
    const { selectionStart, selectionEnd } = input
    input.value = input.value.replaceAll(',', '.')
    input.setSelectionRange(selectionStart, selectionEnd)
  }

  function leave(event: FocusEvent<HTMLInputElement>) {
    const text = event.currentTarget.value
    const typed = valueOf(text)
    commit(text)
    // A text that was being written takes the next keys instead.
    if (!isOnlyAsked(event) || textBefore.current) return onEnd(false)
    edit.current = { isDone: false, hasStepped: false, hasTyped: false }
    // Sent again later, it could become a keyframe at another time, or bring back what was undone.
    if (typed !== null && text !== initial.text) setInitial({ value: typed, text })
  }

  const commitWhenGone = useEffectEvent(commit)
  useLayoutEffect(() => {
    const input = inputRef.current!
    const focused = document.activeElement
    textBefore.current = focused instanceof HTMLTextAreaElement ? focused : null
    input.focus()
    input.select()
    return () => {
      commitWhenGone(input.value)
      // Whoever was writing a text goes on with it.
      if (document.activeElement === input) textBefore.current?.focus({ preventScroll: true })
    }
  }, [])

  return (
    <input
      ref={inputRef}
      className={classNames(styles.edit, className)}
      style={{ minWidth }}
      defaultValue={initial.text}
      inputMode="decimal"
      autoComplete="off"
      spellCheck={false}
      aria-label={`${label}. Arrow keys step by 1, Shift+arrows by 10.`}
      data-numeric-edit="true"
      data-scope-neutral=""
      onInput={(event) => {
        edit.current.hasTyped = true
        if (!(event.nativeEvent as InputEvent).isComposing) takeCommas(event.currentTarget)
      }}
      onKeyDown={handleKey}
      onBlur={leave}
    />
  )
}
