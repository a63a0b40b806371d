import { GLOBAL_TOOLTIP_ROWS, SYNONYMOUS_LABELS } from './global-tooltip-texts.ts'
import { SCOPED_TOOLTIP_ROWS } from './scoped-tooltip-texts.ts'

/** The form in which labels and scopes are compared. */
export function normalizeTooltipLabel(label: string): string {
  return label
    .trim()
    .replace(/(…|\.\.\.)$/, '')
    .replace(/\s+/g, ' ')
    .trim()
    .toLowerCase()
}

function normalizeKeys(rows: readonly (readonly [string, string])[]): ReadonlyMap<string, string> {
  return new Map(rows.map(([label, text]) => [normalizeTooltipLabel(label), text]))
}

const ownTexts = normalizeKeys(GLOBAL_TOOLTIP_ROWS)
const GLOBAL_TOOLTIPS: ReadonlyMap<string, string> = new Map([
  ...ownTexts,
  ...SYNONYMOUS_LABELS.map(
    ([label, sameAs]) => [normalizeTooltipLabel(label), ownTexts.get(normalizeTooltipLabel(sameAs))!] as const,
  ),
])

const SCOPED_TOOLTIPS: ReadonlyMap<string, ReadonlyMap<string, string>> = new Map(
  Object.entries(SCOPED_TOOLTIP_ROWS).map(([scope, rows]) => [
    normalizeTooltipLabel(scope),
    normalizeKeys(Object.entries(rows)),
  ]),
)

const TOOLTIP_SCOPE_ALIASES: ReadonlyMap<string, string> = new Map([
  ['fill type', 'paint type'],
  ['background color type', 'paint type'],
  ['color space', 'gradient color space'],
  ['interpolation', 'gradient interpolation'],
  ['stroke alignment', 'stroke position'],
  ['preview quality', 'preview resolution'],
])

const SHORTCUT_AT_END = /^(.+) \((?:(?:Ctrl|Shift|Alt|Cmd|Meta|Control|Command)\+)*[A-Za-z0-9]+\)$/

type Pattern = readonly [pattern: RegExp, text: (...captured: string[]) => string]

/** For labels that name something of the user's. The first that matches gives the text. */
const PATTERNS: readonly Pattern[] = [
  [/^search (.+?)(?:…|\.\.\.)?$/i, (name) => `Filter the ${name.toLowerCase()} list by the text you enter.`],
  [
    /^anchor (top|middle|bottom) (left|center|right)$/i,
    (row, column) => anchorText(`${row.toLowerCase()} ${column.toLowerCase()}`),
  ],
  [/^anchor\s+center$/i, () => anchorText('center')],
  [
    /^enable animation for (.+)$/i,
    (property) => `Create a keyframe at the playhead so ${property} can change over time.`,
  ],
  [
    /^disable animation for (.+)$/i,
    (property) => `Remove all keyframes from ${property} and keep a single unanimated value.`,
  ],
  [/^solo (.+)$/i, (layer) => `Isolate ${layer} with the other soloed layers for viewing and editing.`],
  [/^unsolo (.+)$/i, (layer) => `Remove ${layer} from the group of isolated layers.`],
  [/^delete preset (.+)$/i, (name) => `Remove the saved preset ${name} from the preset list.`],
  [/^delete workspace (.+)$/i, (name) => `Remove the saved workspace ${name} without changing project content.`],
  [/^reset (.+)$/i, (thing) => `Restore ${thing} to its default setting.`],
]

function anchorText(place: string): string {
  return `Move the layer's pivot to the ${place} of its bounds while keeping its artwork in place.`
}

function frameRateText(label: string): string | null {
  const key = normalizeTooltipLabel(label)
  if (key.startsWith('match composition')) return "Use the composition's own frame rate for the rendered output."
  if (!/^\d+(\.\d+)? fps$/.test(key)) return null
  return `Write ${label.trim()} to the output video without changing the composition's timing.`
}

/**
 * The description of a label. Choices (options, tabs, radio buttons and the like) belong to their group: where the
 * group is known, they get its texts or none.
 */
export function lookupTooltipText(label: string, scope = '', isChoice = false): string | null {
  const key = normalizeTooltipLabel(label)
  const scopeKey = normalizeTooltipLabel(scope)
  const scoped = SCOPED_TOOLTIPS.get(TOOLTIP_SCOPE_ALIASES.get(scopeKey) ?? scopeKey)
  const scopedText = scoped?.get(key) ?? (isChoice ? scoped?.get(key.split(' · ')[0]!) : undefined)
  if (scopedText) return scopedText
  if (scoped && isChoice) return null
  const presetText = isChoice && scopeKey === 'frame rate preset' ? frameRateText(label) : null
  return presetText ?? GLOBAL_TOOLTIPS.get(key) ?? textWithoutShortcut(label) ?? textByPattern(label.trim())
}

function textWithoutShortcut(label: string): string | undefined {
  const [, plain] = SHORTCUT_AT_END.exec(label.trim()) ?? []
  return plain === undefined ? undefined : GLOBAL_TOOLTIPS.get(normalizeTooltipLabel(plain))
}

function textByPattern(label: string): string | null {
  for (const [pattern, text] of PATTERNS) {
    const [match, ...captured] = pattern.exec(label) ?? []
    if (match !== undefined) return text(...captured)
  }
  return null
}
