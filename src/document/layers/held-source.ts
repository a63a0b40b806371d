import { isSameValue } from '../../base/same-value.ts'
import type { Composition } from '../records/document-types.ts'
import type { Layer } from '../records/layer-types.ts'
import { defaultTransform } from './layer-factory.ts'

/**
 * The shape or text that was moved out of a layer into the composition that it shows. Its box is that of the layer, as
 * long as nothing else shows there and it stays where it was put.
 */
export function heldSourceOf({ props }: Layer, child: Composition | undefined): Layer | null {
  if (props.type !== 'precomp' || !props.precomp.holdsSource || !child) return null
  const [source, ...others] = child.layers.filter(({ visible }) => visible)
  if (others.length > 0 || (source?.type !== 'shape' && source?.type !== 'text')) return null
  return isSameValue(source.transform, defaultTransform({ x: child.width / 2, y: child.height / 2 })) ? source : null
}
