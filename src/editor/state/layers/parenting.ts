import { invertLayerMatrix, multiplyAffine2D } from '../../../document/geometry/affine-2d.ts'
import { decomposeRotationScale, invertMat4, multiplyMat4 } from '../../../document/geometry/matrix-math.ts'
import { parentMatrix2D, parentWorldMatrixOrNull } from '../../../document/layers/parent-matrices.ts'
import { staticProperty } from '../../../document/layers/layer-factory.ts'
import { readTransform } from '../../../document/layers/transform-values.ts'
import type { Composition } from '../../../document/records/document-types.ts'
import type { Affine2D, Mat4 } from '../../../document/records/geometry-types.ts'
import type { Layer } from '../../../document/records/layer-types.ts'
import type { Vector } from '../../../document/records/value-types.ts'
import { isLayer3D } from '../../../document/records/three-d-switch.ts'
import { rebaseTransform2D, rebaseTransform3D } from '../properties/transform-rebasing.ts'
import { plainRecord } from '../working-copy.ts'

/** What a layer follows: another layer, a tracker of a video, or a video's stabilised picture. */
export type Parenting = Pick<
  Layer,
  'parentId' | 'parentTrackerId' | 'parentTrackerMode' | 'parentTrackerId2' | 'parentStabilized'
>

export function isPlainlyParented(layer: Layer): boolean {
  return !layer.parentTrackerId && !layer.parentStabilized
}

/** Replaces all of a layer's parenting; what it never had isn't written into it just to be off. */
export function setParenting(layer: Layer, parenting: Partial<Parenting>) {
  const { parentId = null, parentTrackerId, parentTrackerMode, parentTrackerId2, parentStabilized } = parenting
  layer.parentId = parentId
  if (parentTrackerId || layer.parentTrackerId) layer.parentTrackerId = parentTrackerId ?? null
  if (parentTrackerId2 || layer.parentTrackerId2) layer.parentTrackerId2 = parentTrackerId2 ?? null
  if (parentStabilized || layer.parentStabilized) layer.parentStabilized = parentStabilized ?? false
  if (parentTrackerMode) layer.parentTrackerMode = parentTrackerMode
  else delete layer.parentTrackerMode
}

/** Percent; of what is smaller, nothing is left to go by. */
const SMALLEST_SCALE = 1e-3

const hasExtent = (scale: number) => Math.abs(scale) >= SMALLEST_SCALE

/** The size in which a layer without extent comes to rest once it has grown, or rested before it shrank for good. */
function grownScale({ transform: { scale } }: Layer, axis: 'x' | 'y' | 'z', time: number): number {
  const shown = scale.keyframes
    .map(({ value, time }) => ({ time, size: { z: 100, ...value }[axis] }))
    .filter(({ size }) => hasExtent(size))
  const later = shown.filter((keyframe) => keyframe.time > time)
  const fromHere = later.length > 0 ? later : shown.toReversed()
  const rest = fromHere.find(({ size }, index) => size === fromHere[index + 1]?.size)
  return (rest ?? shown.at(-1))?.size ?? 100
}

/** The composition with all layers that have no size at the time, as before they pop up, in the size that they grow to. */
function withoutCollapsedLayers(comp: Composition, time: number): Composition {
  const layers = comp.layers.map((layer) => {
    const now = readTransform(comp, layer, layer.transform.scale, 'scale', time, true)
    const sized = (scale: number, axis: 'x' | 'y' | 'z') => (hasExtent(scale) ? scale : grownScale(layer, axis, time))
    const scale = { x: sized(now.x, 'x'), y: sized(now.y, 'y'), ...('z' in now && { z: sized(now.z, 'z') }) }
    return { ...layer, transform: { ...layer.transform, scale: staticProperty<Vector>(scale) } }
  })
  return { ...comp, layers }
}

/**
 * Gives a layer of a working copy another parent, or none, and turns its transform so that it stays where it is on
 * screen at the time. A parent without extent counts as if it had grown already: the layer would collapse with it for
 * good, or fly away when it grows.
 */
export function changeParentKeepingLook(
  comp: Composition,
  layer: Layer,
  parenting: Partial<Parenting>,
  time: number,
): void {
  const plainComp = plainRecord(comp)
  // The layer may be a plain copy itself.
  const before = { ...plainRecord(layer) }
  const after = { ...before }
  setParenting(after, parenting)
  setParenting(layer, parenting)
  /** From the old parent to the new one; null where there is neither, or no way back from the new one. */
  function passage<Matrix extends Affine2D | Mat4>(
    matrixOf: (comp: Composition, child: Layer, time: number) => Matrix | null,
    invert: (matrix: Matrix) => Matrix | null,
    multiply: (a: Matrix, b: Matrix) => Matrix,
  ) {
    const [old, next] = [before, after].map((child) => {
      const matrix = matrixOf(plainComp, child, time)
      return matrix && !invert(matrix) ? matrixOf(withoutCollapsedLayers(plainComp, time), child, time) : matrix
    }) as [Matrix | null, Matrix | null]
    const inverse = next && invert(next)
    if (next && !inverse) return null
    const matrix = old && inverse ? multiply(inverse, old) : (old ?? inverse)
    return matrix && { matrix, old }
  }
  const planar = passage(parentMatrix2D, invertLayerMatrix, multiplyAffine2D)
  if (isLayer3D(before)) {
    const spatial = passage(parentWorldMatrixOrNull, invertMat4, multiplyMat4)
    if (!spatial) return
    const { matrix, old } = spatial
    rebaseTransform3D(layer, matrix, planar && planar.matrix, !!old && decomposeRotationScale(old).scale.y < 0)
  } else if (planar) {
    const { matrix, old } = planar
    rebaseTransform2D(layer, matrix, time, !!old && old[0] * old[3] < old[1] * old[2])
  }
}

export function unparentKeepingLook(comp: Composition, layer: Layer, time: number): void {
  changeParentKeepingLook(comp, layer, {}, time)
}

/** To be called before layers leave a composition: their children stay where they are on screen. */
export function unparentChildrenOf(comp: Composition, removedIds: ReadonlySet<string>, time: number): void {
  const plainComp = plainRecord(comp)
  plainComp.layers.forEach(({ id, parentId }, index) => {
    if (parentId && removedIds.has(parentId) && !removedIds.has(id)) {
      unparentKeepingLook(plainComp, comp.layers[index]!, time)
    }
  })
}
