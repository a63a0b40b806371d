import { settingAt } from '../evaluation/modifiers/drift.ts'
import type { StyleRun } from '../records/layer-types.ts'
import type { AnimatedProperty, TextVariableModifier } from '../records/property-types.ts'
import { isModifierEnabled } from '../records/value-predicates.ts'
import { type TextVariableMap, identityTextMap, rawToDisplayEnd, rawToDisplayStart } from './text-variable-map.ts'

const NO_VARIABLES: readonly TextVariableModifier[] = []

/** The variables that a text may name. */
export function textVariableModifiers(content: AnimatedProperty<string>): readonly TextVariableModifier[] {
  if (!content.modifiers?.length) return NO_VARIABLES
  return content.modifiers.filter(
    (modifier): modifier is TextVariableModifier => modifier.type === 'textvar' && isModifierEnabled(modifier),
  )
}

/**
 * Keeps a time that lies on a frame or a hundredth from showing the one before, and a counter that lies halfway between
 * two numbers from showing now the upper, now the lower one.
 */
const NUDGE = 1e-6

const pad = (value: number, digits = 2) => String(value).padStart(digits, '0')

function formatTime(seconds: number, format: string | undefined): string {
  const time = Math.max(0, seconds) + NUDGE
  const whole = Math.floor(time)
  switch (format) {
    case 'hh:mm:ss':
      return [Math.floor(whole / 3600), Math.floor((whole % 3600) / 60), whole % 60].map((part) => pad(part)).join(':')
    case 'ss':
      return String(whole)
    case 'ss.d':
      return `${whole}.${pad(Math.floor((time % 1) * 100))}`
    default:
      return `${pad(Math.floor(whole / 60))}:${pad(whole % 60)}`
  }
}

function clampDigits(digits: number | undefined, max: number): number {
  return Math.min(max, Math.max(0, Math.round(digits ?? 0) || 0))
}

function formatCounter(value: number, decimals: number, hasSeparator: boolean): string {
  const digits = (Math.abs(value) + NUDGE / 10 ** decimals).toFixed(decimals)
  // A counter on its way through zero has no "-0".
  const sign = value < 0 && /[1-9]/.test(digits) ? '-' : ''
  if (!hasSeparator) return sign + digits
  const [whole = '', ...fraction] = digits.split('.')
  return sign + [whole.replace(/\B(?=(?:\d{3})+$)/g, ','), ...fraction].join('.')
}

/** What a variable shows at a time; null for a kind that this program doesn't know. */
export function formatTextVariable(variable: TextVariableModifier, t: number, fps: number): string | null {
  switch (variable.mode) {
    case 'time':
      return formatTime(t + settingAt(variable.timeOffset, t), variable.timeFormat)
    case 'counter':
      return formatCounter(settingAt(variable.counterValue, t), clampDigits(variable.decimals, 6), variable.separator)
    case 'frames': {
      const frame = Math.max(0, Math.round(t * fps + settingAt(variable.frameOffset, t)))
      return pad(frame, clampDigits(variable.padding, 10))
    }
    default:
      return null
  }
}

interface ExpandedText {
  text: string
  styleRuns: readonly StyleRun[] | undefined
  map: TextVariableMap
}

/** In characters, as code is mostly indented. */
const TAB_STOPS = 4

/** Whether a text may be shown in other characters than it is stored in. */
export function mayShowOtherText(text: string, variables: readonly TextVariableModifier[]): boolean {
  return variables.length > 0 || text.includes('\t')
}

/**
 * Puts values in the place of names like "<time>", and blanks in the place of tabs. A value has the style of its name,
 * and can't be split.
 */
export function expandTextVariables(
  text: string,
  styleRuns: readonly StyleRun[] | undefined,
  variables: readonly TextVariableModifier[],
  t: number,
  fps: number,
): ExpandedText {
  const named = new Map(variables.map((variable) => [variable.varName, variable]))
  const map: TextVariableMap = { segments: [], rawLength: text.length, displayLength: 0, atomicRanges: [] }
  let display = ''
  let lineStart = 0
  let rawEnd = 0
  const append = (shown: string, end: number, atomic: boolean) => {
    const dispStart = display.length
    const lineBreak = shown.lastIndexOf('\n')
    if (lineBreak >= 0) lineStart = dispStart + lineBreak + 1
    display += shown
    map.segments.push({ rawStart: rawEnd, rawEnd: end, dispStart, dispEnd: display.length, atomic })
    if (atomic) map.atomicRanges.push({ start: dispStart, end: display.length })
    rawEnd = end
  }
  for (const { 0: token, 1: name, index } of text.matchAll(/\t|<([a-z]+)>/g)) {
    const variable = name && named.get(name)
    const value = variable ? formatTextVariable(variable, t, fps) : null
    if (name && value === null) continue
    if (index > rawEnd) append(text.slice(rawEnd, index), index, false)
    const blanks = TAB_STOPS - ((display.length - lineStart) % TAB_STOPS)
    append(value ?? ' '.repeat(blanks), index + token.length, true)
  }
  if (map.atomicRanges.length === 0) return { text, styleRuns, map: identityTextMap(text.length) }
  if (rawEnd < text.length) append(text.slice(rawEnd), text.length, false)
  map.displayLength = display.length
  const shownRuns = styleRuns
    ?.map((run) => ({ ...run, start: rawToDisplayStart(map, run.start), end: rawToDisplayEnd(map, run.end) }))
    .filter((run) => run.end > run.start)
  return { text: display, styleRuns: shownRuns, map }
}
