import { isAnimatedProperty } from '../../document/records/discrete-properties.ts'
import type { Layer } from '../../document/records/layer-types.ts'

/** What a layer's record says of others. */
interface LayerReferences {
  /** The texts in it, ids of other layers among them, wherever they stand. */
  texts: ReadonlySet<string>
  /** Formulas can read any layer, by name or number. */
  hasFormula: boolean
}

/** Longer texts are no ids. */
const MAX_ID_LENGTH = 64
/** By list of the record: an edit replaces few of them. */
const known = new WeakMap<object, LayerReferences>()

export function layerReferences(layer: Layer): LayerReferences {
  return known.get(layer) ?? remember(layer)
}

function remember(branch: object): LayerReferences {
  const texts = new Set<string>()
  const found = { texts, hasFormula: false }
  for (const value of Object.values(branch)) collect(value, found, texts)
  known.set(branch, found)
  return found
}

function collect(value: unknown, found: { hasFormula: boolean }, texts: Set<string>): void {
  if (typeof value === 'string') {
    if (value.length <= MAX_ID_LENGTH) texts.add(value)
    return
  }
  if (typeof value !== 'object' || value === null) return
  if (Array.isArray(value)) {
    const inner = known.get(value) ?? remember(value)
    for (const text of inner.texts) texts.add(text)
    found.hasFormula ||= inner.hasFormula
    return
  }
  const record = value as Record<string, unknown>
  if (record['type'] === 'formula' && record['enabled'] !== false) found.hasFormula = true
  // Keyframes of numbers, points and paths name nothing, and they are nearly all of a large project.
  const nameless = isAnimatedProperty(value) && typeof value.value !== 'string' ? value.keyframes : null
  for (const member of Object.values(record)) if (member !== nameless) collect(member, found, texts)
}
