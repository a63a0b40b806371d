import { staticProperty } from '../layers/layer-factory.ts'
import type { AnimatedProperty, ParentModifier } from '../records/property-types.ts'

/** A number that is what another property is. */
export function linkedTo(layerId: string, path: string): AnimatedProperty<number> {
  const link: ParentModifier = {
    id: 'link',
    type: 'parent',
    source: { layerId, path },
    multiplier: staticProperty(1),
    multiplierY: staticProperty(1),
    shift: staticProperty(0),
    shiftY: staticProperty(0),
  }
  return { ...staticProperty(0), modifiers: [link] }
}
