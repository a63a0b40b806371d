import type { FocusEvent as FieldFocusEvent } from 'react'
import { flushSync } from 'react-dom'

/** Fields hand over a number or a name when they lose the focus. They are only told so, and go on taking the keys. */
export function askForTyped(field: HTMLInputElement): void {
  flushSync(() => field.dispatchEvent(new FocusEvent('focusout', { bubbles: true })))
}

/** Whether a field was only asked for what is typed in it, and stays open. */
export const isOnlyAsked = ({ nativeEvent }: FieldFocusEvent): boolean => !nativeEvent.isTrusted
