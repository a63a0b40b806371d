import type { Composition } from '../../document/records/document-types.ts'
import type { Layer, Marker } from '../../document/records/layer-types.ts'
import { getActiveComp } from '../state/document-lookups.ts'
import { editorStore } from '../state/editor-store.ts'
import type { KeyframeSet } from '../state/properties/keyframe-set.ts'
import { getPropertyAtPath } from '../state/properties/property-access.ts'
import { snapToRulerStep } from '../state/time-functions.ts'
import {
  LAYER_LINE_SELECTOR,
  LAYER_ROW_SELECTOR,
  PROPERTY_ROW_SELECTOR,
  propertyOfRow,
  timelineTracks,
} from './element-markers.ts'
import { GraphEditorStore } from '../state/graph/graph-editor-store.ts'

/** How near a dragged time comes to a target before it snaps, in pixels. */
const SNAP_DISTANCE = 64

interface SnapTimeOptions {
  /** The marker being dragged. */
  excludeMarker?: { ownerId: string; id: string }
  /** Their ends, markers and keyframes are no targets. */
  excludeLayerIds?: ReadonlySet<string>
  excludeKeyframes?: KeyframeSet
  includePlayhead?: boolean
}

/**
 * The times that a dragged time may snap to, none while the timeline isn't shown. Only rows in view count, but those
 * with all their keyframes, drawn or not.
 */
export function collectSnapTimes(options: SnapTimeOptions = {}): number[] {
  const tracks = timelineTracks()
  const { project, workAreas, currentTime } = editorStore.getState()
  const comp = getActiveComp(project)
  if (!tracks || !comp) return []
  const times = new Set([0, comp.duration])
  addMarkers(times, comp.id, comp.markers, options)
  const workArea = workAreas[comp.id]
  if (workArea) times.add(Math.max(0, workArea.start)).add(Math.min(workArea.end, comp.duration))
  if (options.includePlayhead) times.add(currentTime)
  addRowsInView(times, tracks, comp, options)
  return [...times]
}

function addMarkers(
  times: Set<number>,
  ownerId: string,
  markers: readonly Marker[] = [],
  { excludeMarker }: SnapTimeOptions,
) {
  for (const { id, time, duration = 0 } of markers) {
    if (excludeMarker?.ownerId === ownerId && excludeMarker.id === id) continue
    times.add(time)
    if (duration > 0) times.add(time + duration)
  }
}

function addRowsInView(times: Set<number>, tracks: HTMLElement, comp: Composition, options: SnapTimeOptions) {
  const layers = new Map(comp.layers.map((layer) => [layer.id, layer]))
  const isInView = inViewOf(tracks)
  const showsGraphs = GraphEditorStore.get().open
  const inGraphs = showsGraphs ? GraphEditorStore.get().visibleChannels.map(({ target }) => target) : []
  for (const { layerId, path } of inGraphs) addKeyframes(times, layers.get(layerId), path, options)
  for (const row of tracks.querySelectorAll(LAYER_ROW_SELECTOR)) {
    if (!isInView(row)) continue
    const line = row.querySelector<HTMLElement>(LAYER_LINE_SELECTOR)
    const layer = layers.get(line?.dataset['layerId'] ?? '')
    if (!line || !layer || options.excludeLayerIds?.has(layer.id)) continue
    if (isInView(line)) {
      times.add(layer.inPoint).add(layer.outPoint)
      addMarkers(times, layer.id, layer.markers, options)
    }
    if (showsGraphs) continue
    for (const propertyRow of row.querySelectorAll<HTMLElement>(PROPERTY_ROW_SELECTOR)) {
      const property = propertyOfRow(propertyRow)
      if (property && isInView(propertyRow)) addKeyframes(times, layer, property.path, options)
    }
  }
}

/** Whether an element stands at a height that the area shows; how far it is sideways doesn't matter. */
function inViewOf(area: HTMLElement): (element: Element) => boolean {
  const view = area.getBoundingClientRect()
  return (element) => {
    const { top, bottom } = element.getBoundingClientRect()
    return bottom > view.top && top < view.bottom
  }
}

function addKeyframes(times: Set<number>, layer: Layer | undefined, path: string, options: SnapTimeOptions) {
  if (!layer || options.excludeLayerIds?.has(layer.id)) return
  const excluded = options.excludeKeyframes?.idsOf(layer.id, path)
  for (const { id, time } of getPropertyAtPath(layer, path)?.keyframes ?? []) {
    if (!excluded?.has(id)) times.add(time)
  }
}

/**
 * The step that brings a drag onto something near. Only what was grabbed is drawn to the ruler: a clip that ends a frame
 * beside a tick would begin a frame beside the playhead.
 */
export function snapStep(
  grabbed: readonly number[],
  others: readonly number[],
  pxPerSec: number,
  options?: SnapTimeOptions,
): number {
  const comp = getActiveComp(editorStore.getState().project)
  const targets = collectSnapTimes(options)
  if (!comp || targets.length === 0) return 0
  const reach = SNAP_DISTANCE / pxPerSec
  const step = nearestSnapDelta([...grabbed, ...others], targets, reach)
  const ticks = grabbed.map((time) => snapToRulerStep(time, pxPerSec, comp.duration, comp.fps))
  return nearestSnapDelta(grabbed, ticks, Math.abs(step ?? reach)) ?? step ?? 0
}

/**
 * The outermost of many times that are dragged together. By each cut of a copied rhythm they would catch on something
 * wherever they are, and never come to the playhead.
 */
export function outerTimes(times: readonly number[]): number[] {
  const sorted = Float64Array.from(times).sort()
  return [...sorted.subarray(0, 1), ...sorted.subarray(-1)]
}

/**
 * The smallest step that brings one of the times onto one of the targets, if it is shorter than the threshold. Of equal
 * ones, the step of the earlier time in its list counts, then that of the earlier target.
 */
export function nearestSnapDelta(
  times: readonly number[],
  targets: readonly number[],
  threshold: number,
): number | null {
  const sorted = Float64Array.from(targets).sort()
  let nearest: number | null = null
  let least = threshold
  for (const time of times) {
    const above = lowerBound(sorted, time)
    const [before, after] = [sorted[above - 1], sorted[above]]
    for (const target of inListOrder(targets, time, before, after)) {
      const distance = Math.abs(target - time)
      if (distance >= least) continue
      least = distance
      nearest = target - time
    }
  }
  return nearest
}

function inListOrder(
  targets: readonly number[],
  time: number,
  before: number | undefined,
  after: number | undefined,
): number[] {
  if (before === undefined) return after === undefined ? [] : [after]
  if (after === undefined) return [before]
  const isTie = time - before === after - time
  return isTie && targets.indexOf(after) < targets.indexOf(before) ? [after, before] : [before, after]
}

function lowerBound(sorted: Float64Array, value: number): number {
  let [low, high] = [0, sorted.length]
  while (low < high) {
    const middle = (low + high) >> 1
    if (sorted[middle]! < value) low = middle + 1
    else high = middle
  }
  return low
}
