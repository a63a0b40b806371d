import type { KeyframeRef, PropertyRowRef } from '../state/editor-store-types.ts'
import { parsePropertyRowKey, propertyRowKey } from '../state/selection-records.ts'

// By these the timeline finds what is drawn: the rows under the pointer, those in view, those inside a marquee. Rows
// spread the attributes into their elements; who looks for them takes the selectors.

/** The id of the area that scrolls: the header with the ruler, and the rows. */
export const TIMELINE_TRACKS_ID = 'timeline-tracks'

export function timelineTracks(): HTMLElement | null {
  return document.getElementById(TIMELINE_TRACKS_ID)
}

const flag = (isSet: boolean) => (isSet ? '' : undefined)

/** Around everything that a layer has in the timeline. */
export const LAYER_ROW = { 'data-layer-row': '' }
/** The cell with the layer's name. */
export const LAYER_NAME = { 'data-layer-name': '' }
/** The part of any row that lies in time. Hidden while the graph editor is open. */
export const STRIP_AREA = { 'data-strip-area': '' }
/** The root of the graph editor, and the area that its keyframes are selected in. */
export const GRAPH_EDITOR = { 'data-graph-editor': '' }

/** The layer's own line. */
export function layerLineMarkers(layerId: string, isLocked: boolean) {
  return { 'data-layer-main': '', ...layerBarMarkers(layerId, isLocked) }
}

export function layerBarMarkers(layerId: string, isLocked: boolean) {
  return { 'data-layer-id': layerId, 'data-locked': flag(isLocked) }
}

interface PropertyRowMarks {
  layerId: string
  path: string
  isSelectable: boolean
  isLocked: boolean
}

export function propertyRowMarkers({ layerId, path, isSelectable, isLocked }: PropertyRowMarks) {
  return {
    'data-property-row': '',
    'data-prop-key': propertyRowKey(layerId, path),
    'data-prop-selectable': flag(isSelectable),
    'data-locked': flag(isLocked),
  }
}

export function keyframeMarkers({ layerId, path, kfId }: KeyframeRef, time: number) {
  return { 'data-kf-id': kfId, 'data-kf-layer': layerId, 'data-kf-path': path, 'data-kf-time': time }
}

export const LAYER_ROW_SELECTOR = '[data-layer-row]'
export const LAYER_LINE_SELECTOR = '[data-layer-main]'
export const LAYER_NAME_SELECTOR = '[data-layer-name]'
export const PROPERTY_ROW_SELECTOR = '[data-property-row]'

/** What `propertyRowMarkers` wrote as the key of a row. */
export function propertyOfRow(row: HTMLElement): PropertyRowRef | null {
  return parsePropertyRowKey(row.dataset['propKey'])
}

/** Columns of switches that a narrow panel hides. Their cells, in the header and in every row, carry `column(key)`. */
export type LabelColumn = 'icon' | 'solo' | 'lock' | 'sampling' | 'threeD'

export function column(key: LabelColumn) {
  return { 'data-tl-col': key }
}
