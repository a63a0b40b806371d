import { editorStore } from '../../editor/state/editor-store.ts'
import { summarizeProperty } from '../summaries.ts'
import { requireActiveLayer, requirePropertyPath } from '../tool-targets.ts'

export interface PropertyTarget {
  readonly layerId: string
  readonly path: string
}

/** The property that "layerId" and "path" name, as it is now, if it may be changed. */
export function editableProperty(args: PropertyTarget) {
  const { layer, comp } = requireActiveLayer(args.layerId, { editable: true })
  const { path } = args
  return { comp, layer, path, property: requirePropertyPath(layer, path) }
}

export function propertyAfterChange(args: PropertyTarget) {
  const placed = editableProperty(args)
  return { path: placed.path, ...summarizeProperty(placed, editorStore.getState().currentTime) }
}
