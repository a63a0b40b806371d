import { TEXT_CURSOR_SHAPES } from '../../../../document/text/text-cursor-shapes.ts'
import { caretBoundaryBefore } from '../carets.ts'
import type { TextLayoutInput } from '../text-types.ts'
import type { AnimatorParams } from './animator-params.ts'

const NO_CURSOR = 0
const BLINKING = 1

/** Shows the beginning of the text, with a cursor behind it until all is typed. */
export function applyTypewriter(input: TextLayoutInput, params: AnimatorParams, time: number): void {
  const progress = params.number('completion', 100) / 100
  const { length } = input.content
  const shown = Math.max(0, Math.min(length, Math.round(progress * length)))
  if (shown < length) input.wholeContent ??= input.content
  input.content = input.content.slice(0, caretBoundaryBefore(input.content, shown))
  const cursor = params.whole('cursor', 1)
  if (cursor <= NO_CURSOR) return
  input.cursorGap = params.number('cursorGap', 0) / 100
  input.cursorWidth = Math.max(0, params.number('cursorWidth', 8) / 100)
  input.cursorSize = Math.max(0, params.number('cursorSize', 60) / 100)
  input.cursorShape = TEXT_CURSOR_SHAPES[params.whole('cursorShape', 0)] ?? 'Line'
  // The time of a frame can fall just short of the next blink.
  const blinks = params.number('blinks', time * params.number('blinkRate', 2))
  const isOn = cursor !== BLINKING || Math.floor(blinks * 2 + 1e-6) % 2 === 0
  if (progress < 1 && isOn) input.cursorIndex = input.content.length
}
