import { intrinsicMediaSize } from '../../../document/paths/path-guides.ts'
import type { Composition, Project } from '../../../document/records/document-types.ts'
import type { Layer } from '../../../document/records/layer-types.ts'

/**
 * Moves a new layer by half a pixel at most, so that each pixel of its picture lies on one of the composition. Between
 * them, thin lines and small letters of a screenshot would be blurred.
 */
export function placeOnWholePixels(layer: Layer, comp: Composition, { assets, compositions }: Project): void {
  const size = intrinsicMediaSize(layer, comp, assets, compositions)
  if (!size) return
  const { position } = layer.transform
  const onPixels = (middle: number, length: number) => Math.round(middle - length / 2) + length / 2
  position.value = {
    ...position.value,
    x: onPixels(position.value.x, size.x),
    y: onPixels(position.value.y, size.y),
  }
}
