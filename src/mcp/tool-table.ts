/*
 * Gathers the tools defined in the modules under tools into one ordered table and derives two
 * views from it: a map that finds a tool by its name, and the descriptors shown to a client. The
 * table itself is not exported, so both views rest on the same entries. A tool that is left out of
 * the table can be neither listed nor found by name.
 */
import type { McpTool } from './mcp-tool.ts'
import * as compositions from './tools/composition-tools.ts'
import * as editor from './tools/editor-tools.ts'
import * as effects from './tools/effect-tools.ts'
import * as formulas from './tools/formula-tools.ts'
import * as layers from './tools/layer-tools.ts'
import * as properties from './tools/property-tools.ts'
import { updateLayer } from './tools/update-layer.ts'

/** In the order in which clients list them. */
const McpToolTable: readonly McpTool[] = [
  compositions.getProject,
  compositions.getComposition,
  layers.getLayer,
  compositions.createComposition,
  compositions.openComposition,
  compositions.updateComposition,
  layers.addLayer,
  updateLayer,
  layers.duplicateLayers,
  layers.removeLayers,
  properties.setProperty,
  properties.addKeyframe,
  properties.removeKeyframes,
  properties.setKeyframeEasing,
  formulas.setFormula,
  formulas.getFormulaReference,
  effects.listEffects,
  effects.describeEffect,
  effects.addEffect,
  effects.removeEffect,
  layers.selectLayers,
  editor.setTime,
  editor.history,
  editor.listCommands,
  editor.runCommand,
  compositions.captureFrame,
]

/**
 * Names must be unique in the table: a Map keeps the last entry for a repeated key, while the
 * listing would show both.
 */
export const McpToolsByName: ReadonlyMap<string, McpTool> = new Map(McpToolTable.map((tool) => [tool.name, tool]))

/** Every tool that edits is announced as destructive, so that clients ask their user first. */
export function listToolDescriptors(isReadOnly: boolean) {
  // A tool without readOnly counts as one that edits: it is left out when isReadOnly is true, and
  // otherwise announced with readOnlyHint false and destructiveHint true.
  return McpToolTable.filter((tool) => tool.readOnly || !isReadOnly).map(
    ({ name, title, description, properties = {}, required, readOnly = false }) => ({
      name,
      title,
      description,
      inputSchema: { type: 'object', properties, required, additionalProperties: false },
      annotations: { title, readOnlyHint: readOnly, destructiveHint: !readOnly, openWorldHint: false },
    }),
  )
}
