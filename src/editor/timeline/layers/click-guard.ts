import { useState } from 'react'

/** Keeps the click that follows a drag, or a press that was answered at once, from selecting. */
export interface ClickGuard {
  readonly ignoreNextClick: () => void
  /** Answers whether this click is to be ignored. */
  readonly takesClick: () => boolean
  /** A new press: a click that never came after the last one isn't waited for any more. */
  readonly reset: () => void
}

function createClickGuard(): ClickGuard {
  let ignoresNext = false
  return {
    ignoreNextClick() {
      ignoresNext = true
    },
    takesClick() {
      const answer = ignoresNext
      ignoresNext = false
      return answer
    },
    reset() {
      ignoresNext = false
    },
  }
}

export function useClickGuard(): ClickGuard {
  const [guard] = useState(createClickGuard)
  return guard
}
