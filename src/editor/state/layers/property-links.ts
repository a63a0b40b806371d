import { evaluateProperty } from '../../../document/evaluation/evaluate-property.ts'
import { makeEvaluationContext } from '../../../document/evaluation/evaluation-context.ts'
import { isStyledByText, shownProperty } from '../../../document/layers/layer-values.ts'
import type { Composition } from '../../../document/records/document-types.ts'
import type { Layer } from '../../../document/records/layer-types.ts'
import type { Modifier, ModifierKind, PropertySource } from '../../../document/records/property-types.ts'
import { isModifierEnabled } from '../../../document/records/value-predicates.ts'
import { animatedPropertiesOf, type PropertyEntry } from '../properties/animated-properties.ts'
import { getPropertyAtPath, isHoldOnlyProperty } from '../properties/property-access.ts'
import { keyedProperty, sampledProperty } from '../properties/sampled-property.ts'
import { copyRecord, plainRecord } from '../working-copy.ts'
import { sourcesOfModifier } from './followed-sources.ts'

const sourceOf = (modifier: Modifier) => (modifier.type === 'parent' ? modifier.source : null)

/** Gives the links of a working copy the source that `redirect` answers: the same to leave it, null for none. */
export function redirectLinks(layer: Layer, redirect: (source: PropertySource) => PropertySource | null): void {
  for (const { path, property } of animatedPropertiesOf(plainRecord(layer))) {
    for (const [index, modifier] of (property.modifiers ?? []).entries()) {
      const source = sourceOf(modifier)
      const next = source && redirect(source)
      if (next !== source) Object.assign(getPropertyAtPath(layer, path)!.modifiers![index]!, { source: next })
    }
  }
}

/** What these make of a value depends on its keyframes. */
const KEY_READERS: ReadonlySet<ModifierKind> = new Set(['loop', 'bounce', 'overshoot', 'formula'])

/**
 * Where a modifier of a working copy is about to work otherwise, its property gets as keyframes what it was, with the
 * modifiers before it and those that would read the new keyframes. `before` is the composition in which all is as it
 * was.
 */
export function bakeModifiers(
  before: Composition,
  layer: Layer,
  isLost: (modifier: Modifier, entry: PropertyEntry) => boolean,
): void {
  const plain = plainRecord(layer)
  for (const entry of [...animatedPropertiesOf(plain)]) {
    const { path, property } = entry
    const { modifiers = [] } = property
    const lastLost = modifiers.findLastIndex((each) => isModifierEnabled(each) && isLost(each, entry))
    // The settings of a modifier go with it.
    const target = lastLost < 0 ? null : getPropertyAtPath(layer, path)
    if (!target) continue
    const last = modifiers.findLastIndex(({ type }, index) => index === lastLost || KEY_READERS.has(type))
    const kept = modifiers.slice(last + 1)
    const context = makeEvaluationContext(before, plain, path)
    const valueAt = (time: number) => {
      const shown = shownProperty(plain, path, property, time)
      // What follows a sound is held to its range, which only the property itself tells.
      const baked = kept.length > 0 ? { ...shown, modifiers: modifiers.slice(0, last + 1) } : shown
      return evaluateProperty(baked, time, context)
    }
    const easing = isHoldOnlyProperty(plain, path) ? 'hold' : 'linear'
    const keyed = sampledProperty(before, valueAt, easing)
    if (keyed.keyframes.length === 0 && isStyledByText(plain, path)) {
      Object.assign(
        keyed,
        keyedProperty([{ time: 0 }], () => keyed.value, easing),
      )
    }
    Object.assign(target, keyed, { modifiers: copyRecord(kept) })
  }
}

/** The same for links and formulas that are about to lose something that they follow. */
export function bakeLostSources(
  before: Composition,
  layer: Layer,
  isLost: (source: PropertySource, targetPath: string) => boolean,
): void {
  const plain = plainRecord(layer)
  bakeModifiers(before, layer, (modifier, entry) =>
    sourcesOfModifier(before, plain, entry, modifier).some((source) => isLost(source, entry.path)),
  )
}
