import type { TextSelection } from '../../../document/text/text-selection.ts'
import type { TextCarets } from '../drawing/text-carets.ts'

/** A selection by the end that stays and the one that moves. */
export interface DirectedSelection {
  anchor: number
  focus: number
}

export function rangeOf({ anchor, focus }: DirectedSelection): TextSelection {
  return { start: Math.min(anchor, focus), end: Math.max(anchor, focus) }
}

type KeyPress = Pick<KeyboardEvent, 'key' | 'shiftKey' | 'ctrlKey' | 'metaKey' | 'altKey'>

/**
 * The keys that follow the lines of the picture, which a text field doesn't know. It keeps where a caret came from
 * while that goes up and down through shorter lines.
 */
export class LineKeys {
  #x: number | null = null

  /** Null for keys that mean nothing here. */
  move(event: KeyPress, { anchor, focus }: DirectedSelection, carets: TextCarets): DirectedSelection | null {
    const target = event.ctrlKey || event.metaKey || event.altKey ? null : this.#target(event, focus, carets)
    if (target === null) return null
    return { anchor: event.shiftKey ? anchor : target, focus: target }
  }

  forget(): void {
    this.#x = null
  }

  #target({ key }: KeyPress, focus: number, carets: TextCarets): number | null {
    if (key === 'ArrowUp' || key === 'ArrowDown') {
      this.#x ??= carets.xOf(focus)
      return carets.indexInNextLine(focus, key === 'ArrowUp' ? -1 : 1, this.#x)
    }
    this.#x = null
    if (key === 'Home') return carets.lineEnds(focus).start
    return key === 'End' ? carets.lineEnds(focus).end : null
  }
}
