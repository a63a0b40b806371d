import type { KeyframeRef, PropertyRowRef } from './editor-store-types.ts'

export function keyframeKey({ layerId, path, kfId }: KeyframeRef): string {
  return JSON.stringify([layerId, path, kfId])
}

/** Also what a row's element carries as "data-prop-key". */
export function propertyRowKey(layerId: string, path: string): string {
  return `${layerId}\0${path}`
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
  return mergeBy(list, additions, keyframeKey)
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

function keyframesIn(element: Element): KeyframeRef[] {
  return [...element.querySelectorAll<HTMLElement>('[data-kf-id]')].flatMap(({ dataset }) => {
    const { kfId, kfLayer, kfPath } = dataset
    return kfId && kfLayer && kfPath ? { layerId: kfLayer, path: kfPath, kfId } : []
  })
}

/** The keyframes inside the elements, and the rows that have none. */
export function refsFromElements(elements: Iterable<HTMLElement>): {
  keyframes: KeyframeRef[]
  rows: PropertyRowRef[]
} {
  const keyframes: KeyframeRef[] = []
  const rows: PropertyRowRef[] = []
  for (const element of elements) {
    const found = keyframesIn(element)
    keyframes.push(...found)
    const [layerId, ...path] = element.dataset['propKey']?.split('\0') ?? []
    if (found.length === 0 && layerId && path.length > 0) rows.push({ layerId, path: path.join('\0') })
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
