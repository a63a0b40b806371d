import { generateId } from '../../base/ids.ts'
import { isSameValue } from '../../base/same-value.ts'
import type { TextProps, TextStyleSnapshot } from '../records/layer-types.ts'
import type { Keyframe } from '../records/property-types.ts'
import { applyRunStyle, STYLE_RUN_KEYS, type StylePatch, uniformRunStyle } from './style-runs.ts'

// While a layer's text is keyed, each text has a style of its own, stored by the id of its key. What changes a text
// record here changes it in place: the store's working copy.

/** How far a time may lie from a key and still mean it. */
const SAME_TIME = 1e-4

function deepCloneJson<T>(value: T): T {
  return value === undefined ? value : (JSON.parse(JSON.stringify(value)) as T)
}

/** The key whose text shows at a time. */
export function contentKeyframeAt(text: TextProps, t: number): Keyframe<string> | null {
  const { keyframes } = text.content
  return keyframes.findLast((key) => key.time <= t + SAME_TIME) ?? keyframes[0] ?? null
}

/** The style in effect at a time; null when the layer's own counts. */
export function styleSnapshotAt(text: TextProps, t: number): TextStyleSnapshot | null {
  if (!text.styleStates) return null
  const key = contentKeyframeAt(text, t)
  return key && Object.hasOwn(text.styleStates, key.id) ? text.styleStates[key.id]! : null
}

/** The style runs in effect at a time. */
export function styleRunsAt(text: TextProps, t: number): TextProps['styleRuns'] {
  const snapshot = styleSnapshotAt(text, t)
  return snapshot ? snapshot.styleRuns : text.styleRuns
}

const PLAIN_MEMBERS = [
  'fontFamily',
  'fontWeight',
  'italic',
  'lineHeight',
  'align',
  'verticalAlign',
  'strokeOverFill',
] as const
const COPIED_MEMBERS = ['styleRuns', 'fontAxes', 'fillPaint', 'strokePaint'] as const
const ANIMATED_MEMBERS = ['fontSize', 'fill', 'letterSpacing'] as const

type StyleMembers = Pick<TextStyleSnapshot, (typeof PLAIN_MEMBERS)[number] | (typeof COPIED_MEMBERS)[number]>

/** Copies the members that are set, and removes the others. */
function copyMembers(from: StyleMembers, to: Partial<StyleMembers>) {
  for (const name of [...PLAIN_MEMBERS, ...COPIED_MEMBERS]) {
    if (from[name] === undefined) delete to[name]
    else Object.assign(to, { [name]: deepCloneJson(from[name]) })
  }
}

export function captureTextStyle(text: TextProps): TextStyleSnapshot {
  const snapshot: Partial<TextStyleSnapshot> = {}
  copyMembers(text, snapshot)
  for (const name of ANIMATED_MEMBERS) Object.assign(snapshot, { [name]: deepCloneJson(text[name].value) })
  return snapshot as TextStyleSnapshot
}

/** Gives the text record the style that belongs to a time, if that time has one. */
export function applyStyleSnapshot(text: TextProps, t: number): void {
  const snapshot = styleSnapshotAt(text, t)
  if (!snapshot) return
  copyMembers(snapshot, text)
  for (const name of ANIMATED_MEMBERS) text[name].value = deepCloneJson(snapshot[name])
}

/** Keeps the record's style for the text of a time, which gets a key of its own if it has none. */
export function recordStyleSnapshot(text: TextProps, t: number): void {
  const { keyframes } = text.content
  if (keyframes.length === 0) return
  let key = keyframes.find(({ time }) => Math.abs(time - t) <= SAME_TIME)
  if (!key) {
    key = { id: generateId('kf'), time: t, value: contentKeyframeAt(text, t)!.value, easing: 'hold' }
    keyframes.push(key)
    keyframes.sort((a, b) => a.time - b.time)
  }
  text.styleStates ??= {}
  text.styleStates[key.id] = captureTextStyle(text)
}

/** A style and the length of its text. */
interface StyledLength {
  style: TextStyleSnapshot
  length: number
}

/** Changes a style as that of another text was changed; there, what was done to single characters doesn't count. */
export function followStyleChange(target: StyledLength, before: TextStyleSnapshot, { style, length }: StyledLength) {
  const changed: Partial<TextStyleSnapshot> = { ...target.style }
  for (const name of [...PLAIN_MEMBERS, ...COPIED_MEMBERS, ...ANIMATED_MEMBERS]) {
    if (name !== 'styleRuns' && !isSameValue(before[name], style[name])) Object.assign(changed, { [name]: style[name] })
  }
  const patch: StylePatch = {}
  for (const key of STYLE_RUN_KEYS) {
    const value = uniformRunStyle(style.styleRuns, 0, length, key)
    const isNew = !isSameValue(value, uniformRunStyle(before.styleRuns, 0, length, key))
    if (value !== undefined && isNew) Object.assign(patch, { [key]: value })
  }
  if (Object.keys(patch).length > 0) {
    Object.assign(changed, { styleRuns: applyRunStyle(changed.styleRuns, 0, target.length, patch) })
  }
  return deepCloneJson(changed) as TextStyleSnapshot
}

/** Drops the styles of keys that are gone. */
export function pruneStyleSnapshots(text: TextProps): void {
  const { styleStates } = text
  if (!styleStates) return
  const ids = new Set(text.content.keyframes.map(({ id }) => id))
  for (const id of Object.keys(styleStates)) if (!ids.has(id)) delete styleStates[id]
  if (Object.keys(styleStates).length === 0) delete text.styleStates
}
