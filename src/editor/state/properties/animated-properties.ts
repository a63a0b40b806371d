import { isAnimatedProperty } from '../../../document/records/discrete-properties.ts'
import type { EffectInstance, Layer } from '../../../document/records/layer-types.ts'
import type { AnimatedProperty } from '../../../document/records/property-types.ts'

export interface PropertyEntry {
  path: string
  property: AnimatedProperty
}

/** Records among a layer's own members that hold animated properties themselves. */
const NESTED_RECORDS = new Set(['props.video.opticalFlow', 'props.video.tracking', 'props.video.tracking.stabilize'])

function* propertiesOfRecord(record: object, path: string): Generator<PropertyEntry> {
  for (const [key, value] of Object.entries(record) as [string, unknown][]) {
    const memberPath = `${path}.${key}`
    if (isAnimatedProperty(value)) yield* withModifierFields({ path: memberPath, property: value })
    else if (value && NESTED_RECORDS.has(memberPath)) yield* propertiesOfRecord(value, memberPath)
  }
}

function* withModifierFields(entry: PropertyEntry): Generator<PropertyEntry> {
  yield entry
  for (const modifier of entry.property.modifiers ?? []) {
    for (const [field, value] of Object.entries(modifier) as [string, unknown][]) {
      if (isAnimatedProperty(value)) yield { path: `${entry.path}.mod.${modifier.id}.${field}`, property: value }
    }
  }
}

/** Every animated property of a layer, those of its effects and modifiers included, with its path. */
export function* animatedPropertiesOf(layer: Layer): Generator<PropertyEntry> {
  if (isAnimatedProperty(layer.blendMode)) yield* withModifierFields({ path: 'blendMode', property: layer.blendMode })
  yield* propertiesOfRecord(layer.transform, 'transform')
  for (const [kind, record] of Object.entries(layer.props) as [string, unknown][]) {
    if (typeof record === 'object' && record) yield* propertiesOfRecord(record, `props.${kind}`)
  }
  for (const effect of layer.effects) yield* animatedPropertiesOfEffect(effect)
}

export function animatedPropertiesOfEffect({
  id,
  params,
}: Pick<EffectInstance, 'id' | 'params'>): Generator<PropertyEntry> {
  return propertiesOfRecord(params, `effects.${id}`)
}
