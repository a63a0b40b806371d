import { evaluateProperty } from '../../../document/evaluation/evaluate-property.ts'
import { makeEvaluationContext } from '../../../document/evaluation/evaluation-context.ts'
import type { Composition } from '../../../document/records/document-types.ts'
import type { Layer } from '../../../document/records/layer-types.ts'
import type { Modifier, PropertySource } from '../../../document/records/property-types.ts'
import { animatedPropertiesOf } from '../properties/animated-properties.ts'
import { getPropertyAtPath, isHoldOnlyProperty } from '../properties/property-access.ts'
import { sampledProperty } from '../properties/sampled-property.ts'
import { copyRecord, plainRecord } from '../working-copy.ts'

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

/**
 * Where a property of a working copy is about to lose the source of a link, it gets as keyframes what the link and the
 * modifiers before it gave it. `before` is the composition in which the sources still are.
 */
export function bakeLostLinks(
  before: Composition,
  layer: Layer,
  isLost: (source: PropertySource, targetPath: string) => boolean,
): void {
  const plain = plainRecord(layer)
  for (const { path, property } of [...animatedPropertiesOf(plain)]) {
    const { modifiers = [] } = property
    const last = modifiers.findLastIndex((modifier) => {
      const source = modifier.enabled && sourceOf(modifier)
      return source && isLost(source, path)
    })
    // The settings of a modifier go with it.
    const target = last < 0 ? null : getPropertyAtPath(layer, path)
    if (!target) continue
    const linked = { ...property, modifiers: modifiers.slice(0, last + 1) }
    const context = makeEvaluationContext(before, plain, path)
    const easing = isHoldOnlyProperty(plain, path) ? 'hold' : 'linear'
    const baked = sampledProperty(before, (time) => evaluateProperty(linked, time, context), easing)
    Object.assign(target, baked, { modifiers: copyRecord(modifiers.slice(last + 1)) })
  }
}
