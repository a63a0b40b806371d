/*
 * Holds the palette of label colours and answers which one a layer, effect or tracker is shown in.
 * An item's own colour wins, after older texts are translated to today's; layers then fall back to
 * the user's choice for their kind and to a built-in default, effects and trackers to a colour
 * derived from their id. The user's choices sit in a store that holds only palette colours
 * differing from the defaults when set through `setColor`.
 */
import { createStore, type ReadableStore } from '../../base/observable-store.ts'
import type { EffectInstance, Layer, LayerType } from '../../document/records/layer-types.ts'
import type { Tracker } from '../../document/records/tracking-types.ts'
import { isBornAdjustment } from '../../document/records/value-predicates.ts'

/** The palette, in menu order. Projects store these texts, and they are compared as they stand. */
export const LABEL_COLORS = [
  { name: 'Red', color: 'oklch(0.6 0.1323 25)' },
  { name: 'Orange', color: 'oklch(0.68 0.1207 55)' },
  { name: 'Sand', color: 'oklch(0.68 0.1012 49)' },
  { name: 'Brown', color: 'oklch(0.52 0.0805 55)' },
  { name: 'Yellow', color: 'oklch(0.74 0.1207 92)' },
  { name: 'Lime', color: 'oklch(0.7 0.1207 125)' },
  { name: 'Green', color: 'oklch(0.6 0.1092 150)' },
  { name: 'Mint', color: 'oklch(0.7 0.0862 170)' },
  { name: 'Teal', color: 'oklch(0.62 0.0862 195)' },
  { name: 'Sky', color: 'oklch(0.68 0.092 225)' },
  { name: 'Blue', color: 'oklch(0.62 0.1092 255)' },
  { name: 'Indigo', color: 'oklch(0.56 0.115 275)' },
  { name: 'Purple', color: 'oklch(0.62 0.115 295)' },
  { name: 'Magenta', color: 'oklch(0.6 0.1323 320)' },
  { name: 'Pink', color: 'oklch(0.66 0.1207 340)' },
  { name: 'Slate', color: 'oklch(0.6 0.023 250)' },
] as const

type LabelColorName = (typeof LABEL_COLORS)[number]['name']

/**
 * `Object.fromEntries` forgets the names, so the cast brings them back and a misspelt colour name
 * fails to compile.
 */
export const LABEL_COLOR_BY_NAME = Object.fromEntries(LABEL_COLORS.map(({ name, color }) => [name, color])) as Readonly<
  Record<LabelColorName, string>
>

const byName = LABEL_COLOR_BY_NAME
/**
 * `hashOfId` gives an index into this list, so it must keep at least eight entries, and a new
 * order would recolour effects that have no colour of their own.
 */
const EIGHT_COLORS = [
  byName.Orange,
  byName.Sand,
  byName.Yellow,
  byName.Green,
  byName.Teal,
  byName.Blue,
  byName.Purple,
  byName.Pink,
]
/**
 * Red comes first, which shifts the others by one: the same hash gives trackers another colour
 * than effects.
 */
const NINE_COLORS = [byName.Red, ...EIGHT_COLORS]

export const SLATE_LABEL_COLOR = byName.Slate
/** Of markers without a colour of their own. */
export const DEFAULT_MARKER_COLOR = SLATE_LABEL_COLOR
/** Of the path layers that other layers are converted into. No colour of the palette. */
export const PATH_LAYER_LABEL_COLOR = '#5865F2'

export type LabelKind = LayerType | 'null' | 'adjustment'

/**
 * The record type demands an entry for each kind, and reading from storage walks its keys, so a
 * new kind is accepted there once it has a default.
 */
const DEFAULT_LABEL_COLORS: Readonly<Record<LabelKind, string>> = {
  solid: byName.Green,
  shape: byName.Blue,
  connector: byName.Red,
  convexHull: byName.Red,
  text: byName.Purple,
  image: byName.Teal,
  video: byName.Teal,
  audio: byName.Pink,
  precomp: byName.Sand,
  camera: byName.Orange,
  null: byName.Red,
  adjustment: byName.Orange,
}

/** What earlier versions stored. */
const OLDER_COLORS: ReadonlyMap<string, string> = new Map([
  ['oklch(0.6 0.115 25)', byName.Red],
  ['oklch(0.68 0.105 55)', byName.Orange],
  ['#c58867', byName.Sand],
  ['oklch(0.74 0.105 92)', byName.Yellow],
  ['oklch(0.6 0.095 150)', byName.Green],
  ['oklch(0.62 0.075 195)', byName.Teal],
  ['oklch(0.62 0.095 255)', byName.Blue],
  ['oklch(0.62 0.1 295)', byName.Purple],
  ['oklch(0.66 0.105 340)', byName.Pink],
  ['oklch(0.62 0.17 255)', byName.Blue],
  ['oklch(0.72 0.17 55)', byName.Orange],
  ['oklch(0.7 0.17 150)', byName.Green],
  ['oklch(0.7 0.17 340)', byName.Pink],
])

/**
 * The overloads promise a string for a string, so callers with a certain colour need no check for
 * undefined.
 */
export function normalizeLabelColor(color: string): string
export function normalizeLabelColor(color: string | undefined): string | undefined
export function normalizeLabelColor(color: string | undefined): string | undefined {
  // A text that is not in the map passes through unchanged, whether it is in the palette or not.
  return color === undefined ? undefined : (OLDER_COLORS.get(color) ?? color)
}

/**
 * Compares the exact text; the same colour written differently does not count.
 */
function isPaletteColor(color: string): boolean {
  return LABEL_COLORS.some((entry) => entry.color === color)
}

export type LabelColorChoices = Partial<Record<LabelKind, string>>

/** Keeps of a stored value what names a kind of layer and a colour of the palette. */
export function normalizeLabelColorOverrides(stored: unknown): LabelColorChoices {
  // A map of the own entries cannot find inherited members. Null, text and numbers count as empty.
  const entries = new Map<string, unknown>(Object.entries(typeof stored === 'object' && stored ? stored : {}))
  const choices: LabelColorChoices = {}
  for (const kind of Object.keys(DEFAULT_LABEL_COLORS) as LabelKind[]) {
    const color = entries.get(kind)
    // What is not a string becomes an empty text, which the palette does not contain, so the kind
    // is skipped.
    const normalized = typeof color === 'string' ? normalizeLabelColor(color) : ''
    if (isPaletteColor(normalized)) choices[kind] = normalized
  }
  return choices
}

const choices = createStore<{ colors: LabelColorChoices }>({ colors: {} })

/** The user's own default colours. Setting null, or the default itself, takes a choice back. */
export const LabelColorOverrides: ReadableStore<{ colors: LabelColorChoices }> & {
  readonly setColor: (kind: LabelKind, color: string | null) => void
  readonly reset: () => void
  /** For the choices read from storage. */
  readonly restore: (stored: unknown) => void
} = {
  ...choices,
  setColor(kind, color) {
    // Older texts are refused as well, since nothing is translated here.
    if (color !== null && !isPaletteColor(color)) return
    // Splits off the kind's present choice, so that `others` can serve as the new record when the
    // choice is taken back.
    const { [kind]: previous, ...others } = choices.get().colors
    const isDefault = color === null || color === DEFAULT_LABEL_COLORS[kind]
    // Nothing is set when nothing would change: taking back a choice that was never made, or
    // making the same one twice.
    if (isDefault ? previous === undefined : previous === color) return
    // For text, whose default is Purple, Pink stores { text: Pink } and Purple afterwards leaves
    // {}.
    choices.set({ colors: isDefault ? others : { ...others, [kind]: color } })
  },
  reset: () => choices.set({ colors: {} }),
  restore: (stored) => choices.set({ colors: normalizeLabelColorOverrides(stored) }),
}

/** Components pass the choices that they selected from `LabelColorOverrides`, so that they follow them. */
export function typeLabelColor(kind: LabelKind, colors: LabelColorChoices = choices.get().colors): string {
  // The default argument is read at each call, so a call without `colors` sees the latest choices.
  return colors[kind] ?? DEFAULT_LABEL_COLORS[kind]
}

export function layerLabelColor(layer: Layer, colors?: LabelColorChoices): string {
  if (layer.labelColor) return normalizeLabelColor(layer.labelColor)
  // Asked before the type, since a null layer also has a type, whose colour would otherwise be
  // shown.
  if (layer.isNull) return typeLabelColor('null', colors)
  return typeLabelColor(isBornAdjustment(layer) ? 'adjustment' : layer.type, colors)
}

/** 0 to 7, always the same for an id. */
function hashOfId(id: string): number {
  let hash = 0
  // `Math.imul` and `| 0` keep the hash within 32 bits, so long ids lose no precision. For 'abc'
  // it runs 97, 3105, 96354.
  for (let index = 0; index < id.length; index++) hash = (Math.imul(hash, 31) + id.charCodeAt(index)) | 0
  // The hash may be negative, and the remainder would be too, so the sign goes first.
  return Math.abs(hash) % 8
}

export function effectLabelColor(instanceId: string, effect?: EffectInstance): string {
  // The lock wins even over a colour of the effect's own.
  if (effect?.locked) return byName.Red
  // `||` lets an empty text fall through to the derived colour, as undefined does.
  return normalizeLabelColor(effect?.labelColor) || EIGHT_COLORS[hashOfId(instanceId)]!
}

export function trackerLabelColor(tracker: Pick<Tracker, 'id' | 'color'>): string {
  return normalizeLabelColor(tracker.color) || NINE_COLORS[hashOfId(tracker.id)]!
}

export function randomLabelColor(): string {
  // `Math.random` stays below 1, so the index runs from 0 to 8.
  return NINE_COLORS[Math.floor(Math.random() * NINE_COLORS.length)]!
}
