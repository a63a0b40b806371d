import { isLayerActiveAt, isLayerDrawn } from '../geometry/draw-rules.ts'
import type { Composition } from '../records/document-types.ts'
import { findLayer } from '../records/layer-lookup.ts'
import type { Layer } from '../records/layer-types.ts'
import { videoTrackers } from '../records/property-paths.ts'
import { hasReached } from '../records/time-reached.ts'
import { mediumOf } from '../records/value-predicates.ts'
import { timeOfSteps } from './open-shutter.ts'

/** Whether both were one layer before a cut. */
function isCutFrom(other: Layer, layer: Layer): boolean {
  return layer.cutGroup !== undefined && other.cutGroup === layer.cutGroup
}

/**
 * The same for those who follow its sound or trackers. It may show another medium by now, such as a new take of a
 * sentence, but not a composition that took its place.
 */
function isPieceOf(other: Layer, layer: Layer): boolean {
  return isCutFrom(other, layer) && !mediumOf(other) === !mediumOf(layer)
}

/** A layer and all that was cut from the same one, for those who need its picture: compositions have one, too. */
export function picturePiecesOf(layer: Layer, layers: readonly Layer[]): Layer[] {
  return layers.filter((other) => other === layer || isCutFrom(other, layer))
}

/** A layer and all that was cut from the same one, for those who need its sound or trackers. */
export function piecesOf(layer: Layer, layers: readonly Layer[]): Layer[] {
  // Asked for in each frame by all that follow a sound.
  if (layer.cutGroup === undefined) return [layer]
  return layers.filter((other) => other === layer || isPieceOf(other, layer))
}

/** Those that are there at a time: more than one while they cross fade. */
export function activePiecesOf(layer: Layer, layers: readonly Layer[], t: number): Layer[] {
  const pieces = layer.cutGroup === undefined ? [layer] : layers
  return pieces.filter((other) => isLayerActiveAt(other, t) && (other === layer || isPieceOf(other, layer)))
}

/**
 * What those who follow a layer find at a time: they go on with the pieces that were cut from it. While the shutter is
 * open they stay with the piece that the frame shows, or they would be seen at the places of both.
 */
export function activePieceOf(layer: Layer, layers: readonly Layer[], t: number): Layer {
  const frameTime = timeOfSteps(t)
  if (layer.cutGroup === undefined || isLayerActiveAt(layer, frameTime)) return layer
  return layers.find((other) => isLayerActiveAt(other, frameTime) && isPieceOf(other, layer)) ?? layer
}

/**
 * The picture that a layer which names another one finds at a time: that one or a piece cut from it. One that was cut
 * from the same layer means just the piece that it names, and never finds itself.
 */
export function namedPieceOf(comp: Composition, layer: Layer, layerId: string | null | undefined, t: number) {
  const named = findLayer(comp, layerId)
  const frameTime = timeOfSteps(t)
  if (!named?.cutGroup || isCutFrom(layer, named) || isLayerActiveAt(named, frameTime)) return named
  return comp.layers.find((other) => isCutFrom(other, named) && isLayerActiveAt(other, frameTime)) ?? named
}

/** The same; null when it isn't there. */
export function activeLayerOf(comp: Composition, layer: Layer, layerId: string | null | undefined, t: number) {
  const piece = namedPieceOf(comp, layer, layerId, t)
  return piece && isLayerActiveAt(piece, timeOfSteps(t)) ? piece : null
}

/** Of pieces, the one at any time: before all of them the first and behind them the last one, and `layer` in a gap. */
function pieceNear(layer: Layer, pieces: readonly Layer[], t: number): Layer {
  const present = pieces.find((piece) => isLayerActiveAt(piece, t))
  if (present) return present
  const first = pieces.reduce((a, b) => (b.inPoint < a.inPoint ? b : a), layer)
  if (!hasReached(t, first.inPoint)) return first
  const last = pieces.reduce((a, b) => (b.outPoint > a.outPoint ? b : a), layer)
  return hasReached(t, last.outPoint) ? last : layer
}

/** What those who follow a layer find when they look back or ahead: it may have moved in another way before a cut. */
export function pieceAtOtherTime(layer: Layer, layers: readonly Layer[], t: number): Layer {
  const frameTime = timeOfSteps(t)
  if (layer.cutGroup === undefined || isLayerActiveAt(layer, frameTime)) return layer
  return pieceNear(layer, piecesOf(layer, layers), frameTime)
}

/** What was seen of a layer at a time, for its own echoes: those of the pieces before it stay where they were. */
export function seenPieceOf(comp: Composition, layer: Layer, t: number): Layer {
  if (layer.cutGroup === undefined || hasReached(t, layer.inPoint)) return layer
  const wasSeen = (other: Layer) =>
    isCutFrom(other, layer) && hasReached(layer.inPoint, other.outPoint) && isLayerDrawn(other, comp)
  return pieceNear(layer, comp.layers.filter(wasSeen), t)
}

/**
 * The film that is followed at a time by those who follow a tracker of one, or its steadied picture: they go on in the
 * same way. A piece that was tracked anew has other trackers.
 */
export function trackedPieceOf(film: Layer, trackerId: string | null, layers: readonly Layer[], t: number): Layer {
  const piece = activePieceOf(film, layers, t)
  return trackerId === null || hasTracker(piece, trackerId) ? piece : film
}

export function hasTracker(layer: Layer, trackerId: string): boolean {
  return videoTrackers(layer).some(({ id }) => id === trackerId)
}

export function parentAt(comp: Composition, { parentId, parentTrackerId, parentStabilized }: Layer, t: number) {
  const parent = findLayer(comp, parentId)
  const followsFilm = parent && (parentTrackerId || parentStabilized)
  return followsFilm ? trackedPieceOf(parent, parentTrackerId ?? null, comp.layers, t) : parent
}
