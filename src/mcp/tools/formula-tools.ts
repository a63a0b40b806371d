/*
 * Sets or removes the formula on a property, and hands out the guide to the formula language.
 * Setting one first makes sure that the property has a formula modifier and then writes the
 * expression into it, so a repeated call changes the formula that is there and does not stack a
 * second one. The property is resolved again after each change, since a record fetched earlier
 * does not show it.
 */
import { offeredModifierKinds } from '../../document/evaluation/modifier-offers.ts'
import { FormulaSkillExport } from '../../editor/properties/formulas/skill/skill-files.ts'
import { editorStore } from '../../editor/state/editor-store.ts'
import { formulaErrorOf } from '../formula-errors.ts'
import { McpRawResult, mcpTool, McpToolError } from '../mcp-tool.ts'
import { formulaOf } from '../summaries.ts'
import { requireComp } from '../tool-targets.ts'
import { editableProperty, propertyAfterChange, type PropertyTarget } from './property-target.ts'
import { LAYER_ID_ARG, PROPERTY_PATH_ARG } from './shared-arguments.ts'

function ensureFormulaId(args: PropertyTarget): string {
  const { layer, path, property } = editableProperty(args)
  if (!formulaOf(property)) {
    // Asked just when a formula has to be added; one that is already present can be changed
    // without this check.
    if (!offeredModifierKinds(layer, path).includes('formula')) {
      throw new McpToolError(`"${path}" does not accept a formula.`)
    }
    editorStore.getState().addModifier(layer.id, path, 'formula')
  }
  // Resolved afresh because the property fetched above predates addModifier and would still show
  // no formula.
  const formula = formulaOf(editableProperty(args).property)
  if (!formula) throw new McpToolError(`A formula could not be added to "${path}".`)
  return formula.id
}

export const setFormula = mcpTool({
  name: 'set_formula',
  title: 'Set Formula',
  description:
    'Drives a property with a formula in Quorvel\'s expression language (see get_formula_reference), or removes it with null. A formula that fails at the playhead is stored but has no effect; the result then carries "formulaError". "disabled": true beside the formula means that the user has switched it off, so it has no effect until they switch it on again.',
  properties: {
    layerId: LAYER_ID_ARG,
    path: PROPERTY_PATH_ARG,
    expression: {
      type: ['string', 'null'],
      description: 'For example "value + time * 90" or "wiggle(2, 50)"; null removes the formula.',
    },
  },
  required: ['layerId', 'path', 'expression'],
  run(args) {
    // Resolves the target before anything else, so that a wrong layer or path throws with nothing
    // changed, also when the formula is to be removed.
    const { layer, path, property } = editableProperty(args)
    const { expression } = args
    const { currentTime, updateModifier, removeModifier, uncoverProperty } = editorStore.getState()
    const present = formulaOf(property)
    // Null asks for removal and is no expression. If no formula is present, neither branch acts
    // and the property is returned as it is.
    if (expression !== null) {
      const formulaId = ensureFormulaId(args)
      uncoverProperty(layer.id, path, currentTime)
      updateModifier(layer.id, path, formulaId, { expression })
    } else if (present) removeModifier(layer.id, path, present.id)
    // The error is worked out after the change, on the newly resolved property. A failing
    // expression has been stored by then: it is reported beside the property and does not make the
    // call fail.
    return { ...propertyAfterChange(args), formulaError: formulaErrorOf(editableProperty(args)) }
  },
})

export const getFormulaReference = mcpTool({
  name: 'get_formula_reference',
  title: 'Get Formula Reference',
  description:
    'The guide to the formula language and its API reference. Read it before writing expressions for set_formula: the language looks like JavaScript but is not. Where the guide points to its JSON files, use get_layer and describe_effect.',
  readOnly: true,
  run() {
    const files = FormulaSkillExport(requireComp())
    // The two paths are keys into the exported files, and their order is the reading order: first
    // the guide, then the API reference.
    const text = ['SKILL.md', 'references/api.md'].map((path) => files.get(path)).join('\n\n')
    return new McpRawResult({ content: [{ type: 'text', text }] })
  },
})
