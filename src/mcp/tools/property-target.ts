import { editorStore } from '../../editor/state/editor-store.ts'
import { requireStringArg } from '../argument-readers.ts'
import type { ToolArguments } from '../mcp-tool.ts'
import { summarizeProperty } from '../summaries.ts'
import { requireActiveLayer, requirePropertyPath } from '../tool-targets.ts'

/** The property that "layerId" and "path" name, as it is now, if it may be changed. */
export function editableProperty(args: ToolArguments) {
  const { layer, comp } = requireActiveLayer(requireStringArg(args, 'layerId'), { editable: true })
  const path = requireStringArg(args, 'path')
  return { comp, layer, path, property: requirePropertyPath(layer, path) }
}

export function propertyAfterChange(args: ToolArguments, time = editorStore.getState().currentTime) {
  const { path, property } = editableProperty(args)
  return { path, ...summarizeProperty(property, time) }
}
