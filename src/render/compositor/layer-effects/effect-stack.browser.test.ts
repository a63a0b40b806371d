import { describe, expect, it } from 'vitest'
import type { EffectInstance, Layer } from '../../../document/records/layer-types.ts'
import { staticProperty } from '../../../document/records/layer-factory.ts'
import type { PropertyValue } from '../../../document/records/value-types.ts'
import { installEffectCatalogue } from '../../effects/catalogue/builtin-effects.ts'
import { bytesAt, passBench } from '../../testing/pass-bench.ts'
import { box, drawFrame, scene } from '../../testing/scene-bench.ts'
import { createEngineContext } from '../engine/create-engine-context.ts'

installEffectCatalogue()

const size = { width: 8, height: 8 }
const red = { r: 1, g: 0, b: 0, a: 1 }
const engine = createEngineContext(passBench().gl)

function effect(effectId: string, params: Record<string, PropertyValue> = {}): EffectInstance {
  const properties = Object.entries(params).map(([id, value]) => [id, staticProperty(value)])
  return { id: effectId, effectId, enabled: true, params: Object.fromEntries(properties) }
}

const left = (effects: EffectInstance[], changes: Partial<Layer> = {}) =>
  box(size, { size: { x: 4, y: 8 }, color: red, effects, ...changes })

describe('the effects of a layer', () => {
  it('change its picture', () => {
    const image = drawFrame(engine, scene(8, 8, [left([effect('invert')])]))
    expect([bytesAt(image, 1, 1), bytesAt(image, 6, 1)]).toEqual([
      [0, 255, 255, 255],
      [0, 0, 0, 0],
    ])
  })
})
