import type { Layer } from '../../document/records/layer-types.ts'

/** Each once. */
export function inLayerOrder(layers: readonly Layer[], ids: readonly string[]): string[] {
  const wanted = new Set(ids)
  return layers.map(({ id }) => id).filter((id) => wanted.has(id))
}

export function toggleIds(selection: readonly string[], ids: readonly string[]): string[] {
  return [...selection.filter((id) => !ids.includes(id)), ...ids.filter((id) => !selection.includes(id))]
}

export function isAdditivePress(event: Pick<MouseEvent, 'shiftKey' | 'ctrlKey' | 'metaKey'>): boolean {
  return event.shiftKey || event.ctrlKey || event.metaKey
}
