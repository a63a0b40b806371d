import type { KeyboardEvent } from 'react'
import { isComposingKey } from '../key-events.ts'

export const BEGIN_EDIT_EVENT = 'scrub:begin-edit'

/** Everything of a panel that takes a number. */
const NUMERIC_FIELD_SELECTOR =
  '[data-scrub-field], [data-numeric-edit="true"], input[type="number"], input[inputmode="decimal"], input[inputmode="numeric"]'

const SCOPE_SELECTOR = '[role="dialog"], [data-dock-panel], [data-floating-window]'

/** The next numeric control, or with Shift the one before, of the same panel or window; null at its end. */
export function findNextNumericField(current: Element, isBackwards: boolean): HTMLElement | null {
  const scope = current.closest(SCOPE_SELECTOR) ?? document
  const fields = [...scope.querySelectorAll<HTMLElement>(NUMERIC_FIELD_SELECTOR)].filter(
    (field) =>
      field === current || (!field.matches(':disabled') && field.checkVisibility({ visibilityProperty: true })),
  )
  const index = fields.findIndex((field) => field === current)
  return index === -1 ? null : (fields[index + (isBackwards ? -1 : 1)] ?? null)
}

/** Opens a scrub field for typing; focuses any other control with its text selected. */
export function activateNumericField(control: HTMLElement) {
  if (control.matches('[data-scrub-field]')) {
    control.dispatchEvent(new Event(BEGIN_EDIT_EVENT))
    return
  }
  control.focus()
  if (control instanceof HTMLInputElement) control.select()
}

/** The Tab key of plain number inputs. At either end of the panel it keeps its usual effect. */
export function focusNextNumericField(event: KeyboardEvent<HTMLElement>) {
  if (event.key !== 'Tab' || isComposingKey(event.nativeEvent)) return
  const target = findNextNumericField(event.currentTarget, event.shiftKey)
  if (!target) return
  event.preventDefault()
  event.currentTarget.blur()
  activateNumericField(target)
}
