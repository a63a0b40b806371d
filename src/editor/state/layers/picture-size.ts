import { applyAffineLinear2D } from '../../../document/geometry/affine-2d.ts'
import { mapPathAffine2D } from '../../../document/layers/shape-outlines.ts'
import type { Composition, Project } from '../../../document/records/document-types.ts'
import type { Affine2D } from '../../../document/records/geometry-types.ts'
import type { Layer } from '../../../document/records/layer-types.ts'
import type { VideoTracking } from '../../../document/records/tracking-types.ts'
import type { Vector } from '../../../document/records/value-types.ts'
import { isPathValue } from '../../../document/records/value-predicates.ts'
import { changePositions, changeValues } from '../properties/transform-rebasing.ts'
import { plainRecord } from '../working-copy.ts'
import { layerAssetId } from './source-range.ts'

interface PictureSize {
  width?: number
  height?: number
}

/** How far apart the proportions of two versions of a picture may be, whose sizes are whole pixels. */
const PROPORTION_TOLERANCE = 0.01

/** Null unless the sizes differ and can be those of the same picture. */
function enlargement(from: PictureSize, to: PictureSize): Affine2D | null {
  const x = (to.width ?? 0) / (from.width ?? 0)
  const y = (to.height ?? 0) / (from.height ?? 0)
  const isSamePicture = x > 0 && Number.isFinite(x) && Math.abs(x / y - 1) < PROPORTION_TOLERANCE
  return isSamePicture && (x !== 1 || y !== 1) ? [x, 0, 0, y, 0, 0] : null
}

/**
 * Once layers show their picture in another size: masks, trackers, the anchor and what follows the layers go on lying
 * where they did in the picture. Pictures of other proportions are others, and change nothing.
 */
export function keepPlacesInPicture(
  { layers }: Composition,
  resizedIds: ReadonlySet<string>,
  from: PictureSize,
  to: PictureSize,
): void {
  const matrix = enlargement(from, to)
  if (!matrix) return
  for (const layer of layers) {
    const isResized = resizedIds.has(layer.id)
    if (isResized) keepOwnPlaces(layer, matrix)
    if (layer.parentId && resizedIds.has(layer.parentId)) keepPlaceInParent(layer, matrix, isResized)
  }
}

/** What shows the same picture has grown by itself. */
function keepPlaceInParent({ transform }: Layer, matrix: Affine2D, isResized: boolean) {
  const scaleVector = (vector: Vector) => ({ ...vector, ...applyAffineLinear2D(matrix, vector) })
  changePositions(transform.position, scaleVector, scaleVector)
  if (!isResized) changeValues(transform.scale, scaleVector)
}

function keepOwnPlaces(layer: Layer, matrix: Affine2D) {
  const scale = matrix[0]
  for (const { effectId, params } of layer.effects) {
    if (effectId !== 'mask') continue
    const { path, expansion } = params
    if (path) changeValues(path, (value) => (isPathValue(value) ? mapPathAffine2D(value, matrix) : value))
    if (expansion) changeValues(expansion, (value) => (typeof value === 'number' ? value * scale : value))
  }
  const scalePoint = <Point extends { x: number; y: number }>(point: Point) => ({
    ...point,
    ...applyAffineLinear2D(matrix, point),
  })
  changePositions(layer.transform.anchor, scalePoint, scalePoint)
  if (layer.props.type === 'video' && layer.props.video.tracking) scaleTracking(layer.props.video.tracking, scalePoint)
}

function scaleTracking(
  tracking: VideoTracking,
  scalePoint: <Point extends { x: number; y: number }>(p: Point) => Point,
) {
  const scale = scalePoint({ x: 1, y: 1 }).x
  if (tracking.sourceSize) tracking.sourceSize = scalePoint(plainRecord(tracking.sourceSize))
  tracking.trackers = plainRecord(tracking.trackers).map((tracker) => ({
    ...tracker,
    point: scalePoint(tracker.point),
    trackSize: Math.round(tracker.trackSize * scale),
    searchSize: scalePoint(tracker.searchSize),
    samples: Object.fromEntries(Object.entries(tracker.samples).map(([frame, sample]) => [frame, scalePoint(sample)])),
  }))
  const { camera } = tracking
  if (!camera) return
  const { x, y } = scalePoint({ x: camera.size[0], y: camera.size[1] })
  camera.size = [x, y]
  camera.frames = plainRecord(camera.frames).map((frame) => ({ ...frame, focal: frame.focal * scale }))
}

/** For all layers that show an asset, once its record has the new size. */
export function keepPlacesInAsset({ compositions, assets }: Project, assetId: string, from: PictureSize): void {
  const to = assets.find(({ id }) => id === assetId)
  if (!to || !enlargement(from, to)) return
  for (const comp of compositions) {
    const showing = comp.layers.filter((layer) => layerAssetId(layer) === assetId)
    keepPlacesInPicture(comp, new Set(showing.map(({ id }) => id)), from, to)
  }
}
