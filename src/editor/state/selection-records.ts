import { findActiveLayer } from './document-lookups.ts'
import type { KeyframeRef, PropertyRowRef } from './editor-store-types.ts'
import { getPropertyAtPath } from './properties/property-access.ts'
import { getState } from './store-state.ts'
import { KeyframeSet } from './properties/keyframe-set.ts'

/** Names a keyframe in a map. */
export function keyframeKey({ layerId, path, kfId }: KeyframeRef): string {
  return `${layerId}\0${path}\0${kfId}`
}

/** Also what a row's element carries as "data-prop-key". */
export function propertyRowKey(layerId: string, path: string): string {
  return `${layerId}\0${path}`
}

export function parsePropertyRowKey(key: string | undefined): PropertyRowRef | null {
  const end = key?.indexOf('\0') ?? -1
  return key && end > 0 ? { layerId: key.slice(0, end), path: key.slice(end + 1) } : null
}

export function isSamePropertyRow(a: PropertyRowRef, b: PropertyRowRef): boolean {
  return a.layerId === b.layerId && a.path === b.path
}

function mergeBy<Ref>(list: readonly Ref[], additions: readonly Ref[], keyOf: (ref: Ref) => string): Ref[] {
  const keys = new Set(list.map(keyOf))
  const added = additions.filter((ref) => {
    const isNew = !keys.has(keyOf(ref))
    keys.add(keyOf(ref))
    return isNew
  })
  return [...list, ...added]
}

export function mergeKeyframeRefs(list: readonly KeyframeRef[], additions: readonly KeyframeRef[]): KeyframeRef[] {
  const known = new KeyframeSet(list)
  return [...list, ...additions.filter((ref) => known.add(ref))]
}

export function mergePropertyRowRefs(
  list: readonly PropertyRowRef[],
  additions: readonly PropertyRowRef[],
): PropertyRowRef[] {
  return mergeBy(list, additions, ({ layerId, path }) => propertyRowKey(layerId, path))
}

/** The rows inside an element that can be selected, from top to bottom. */
export function selectablePropertyRows(container: ParentNode): HTMLElement[] {
  return [...container.querySelectorAll<HTMLElement>('[data-property-row][data-prop-selectable]')]
}

/** The rows from one to the other, both included, whichever comes first; none when one is missing. */
export function propertyRowsBetween(container: ParentNode, keyA: string, keyB: string): HTMLElement[] {
  const rows = selectablePropertyRows(container)
  const ends = [keyA, keyB].map((key) => rows.findIndex((row) => row.dataset['propKey'] === key))
  return ends.includes(-1) ? [] : rows.slice(Math.min(...ends), Math.max(...ends) + 1)
}

/** All keyframes of the rows, drawn or not, and the rows that have none. */
export function refsFromElements(elements: Iterable<HTMLElement>): {
  keyframes: KeyframeRef[]
  rows: PropertyRowRef[]
} {
  const { project } = getState()
  const keyframes: KeyframeRef[] = []
  const rows: PropertyRowRef[] = []
  for (const element of elements) {
    const row = parsePropertyRowKey(element.dataset['propKey'])
    const layer = row && findActiveLayer(project, row.layerId)
    const keys = layer ? (getPropertyAtPath(layer, row.path)?.keyframes ?? []) : []
    if (row && keys.length === 0) rows.push(row)
    for (const { id } of keys) keyframes.push({ ...row!, kfId: id })
  }
  return { keyframes, rows }
}

let rowAnchor: string | null = null

/** The key of the row from which a range of rows is selected. */
export function getRowSelectionAnchor(): string | null {
  return rowAnchor
}

export function setRowSelectionAnchor(key: string | null): void {
  rowAnchor = key
}
