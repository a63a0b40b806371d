/*
 * Searches and describes the built-in effects, and adds them to or removes them from layers of the
 * active composition. Ids flow from one tool to the next: a listed effect id goes into describing
 * or adding, and adding yields an instance id with the paths under which its parameters are set.
 * Hidden effects are kept out throughout. Both editing tools refuse a locked layer and look the
 * layer up again after the store action to learn what really happened.
 */
import { defaultEffectParams } from '../../document/effects/effect-definitions.ts'
import { rankQueryMatches } from '../../editor/commands/query-ranking.ts'
import { editorStore } from '../../editor/state/editor-store.ts'
import { isEffectApplicable } from '../../editor/state/layers/effect-order.ts'
import { BUILTIN_EFFECTS } from '../../render/effects/catalogue/builtin-effects.ts'
import { mcpTool, McpToolError } from '../mcp-tool.ts'
import { summarizeEffectParam } from '../summaries.ts'
import { refuseLockedEffect, requireActiveLayer, requireToolEffect } from '../tool-targets.ts'
import { LAYER_ID_ARG } from './shared-arguments.ts'

const EFFECT_ID_ARG = { type: 'string', description: 'An effect id from list_effects.' } as const

export const listEffects = mcpTool({
  name: 'list_effects',
  title: 'List Effects',
  description:
    'Searches the effect library; returns effect ids for describe_effect and add_effect, and all categories.',
  properties: {
    query: { type: 'string', description: 'Fuzzy search in names and aliases, for example "blur" or "glow".' },
    category: {
      type: 'string',
      description: 'For example "Blur & Sharpen", "Color", "Distort", "Generate" or "Stylize".',
    },
    limit: { type: 'integer', minimum: 1, maximum: 500, description: 'How many to return at most. Default: 40.' },
  },
  readOnly: true,
  run(args) {
    const { query } = args
    const wanted = args.category?.toLowerCase()
    const offered = BUILTIN_EFFECTS.filter(({ hidden }) => !hidden)
    // The category has to match as a whole, apart from upper and lower case: "color" finds
    // "Color", but "blur" does not find "Blur & Sharpen".
    const inCategory = offered.filter(({ category }) => wanted === undefined || category.toLowerCase() === wanted)
    // Without a query the effects keep the order of the catalogue; with one, the ranking decides.
    const found = query === undefined ? inCategory : rankQueryMatches(inCategory, query)
    // The total is counted before the limit: 120 matches without a limit give total 120 and 40
    // effects. The categories come from all offered effects and not from those found, so a search
    // with a wrong category still returns the names to choose from.
    return {
      total: found.length,
      effects: found
        .slice(0, args.limit ?? 40)
        .map(({ id, name, category, textOnly, audioOnly }) => ({ id, name, category, textOnly, audioOnly })),
      categories: [...new Set(offered.map(({ category }) => category))],
    }
  },
})

export const describeEffect = mcpTool({
  name: 'describe_effect',
  title: 'Describe Effect',
  description:
    'The parameters of an effect: their ids, types, defaults, ranges and dropdown options. A dropdown stores the index of its option, or the entry of "optionValues" at that index; a "layer" parameter takes a layer id.',
  properties: { effectId: EFFECT_ID_ARG },
  required: ['effectId'],
  readOnly: true,
  run(args) {
    const { id, name, category, params } = requireToolEffect(args.effectId)
    return { id, name, category, params: params.map(summarizeEffectParam) }
  },
})

export const addEffect = mcpTool({
  name: 'add_effect',
  title: 'Add Effect',
  description:
    'Applies an effect to a layer with its default settings. Returns the instance id and the "effects.<instanceId>.<paramId>" paths with which set_property changes its parameters.',
  properties: { layerId: LAYER_ID_ARG, effectId: EFFECT_ID_ARG },
  required: ['layerId', 'effectId'],
  run(args) {
    const definition = requireToolEffect(args.effectId)
    const { id: effectId, name, params } = definition
    const { layer } = requireActiveLayer(args.layerId, { editable: true })
    const store = editorStore.getState()
    // Applicability can depend on other compositions and on assets, so both are passed along with
    // the layer.
    if (!isEffectApplicable(definition, layer, store.project.compositions, store.project.assets)) {
      // A null layer has another type underneath, so the message adds "null" to explain a refusal
      // that the type alone would not.
      const type = layer.isNull ? `${layer.type}, null` : layer.type
      throw new McpToolError(`"${name}" cannot be applied to layer "${layer.name}" (${type}).`)
    }
    store.addEffect(layer.id, effectId, defaultEffectParams(definition))
    // The layer here is still the record from before the addition, so these are the old ids even
    // though the line comes after addEffect.
    const known = new Set(layer.effects.map(({ id }) => id))
    // Finds the new instance by difference: with a and b known and a, b and c there now, it is c.
    // Finding none means that the store added nothing.
    const instanceId = requireActiveLayer(layer.id).layer.effects.find(({ id }) => !known.has(id))?.id
    if (!instanceId) throw new McpToolError(`"${name}" could not be added.`)
    // Each parameter comes with its complete path, so that the client need not build it: instance
    // "fx1" and parameter "radius" give "effects.fx1.radius".
    return {
      instanceId,
      effectId,
      name,
      params: params.map((param) => ({ ...summarizeEffectParam(param), path: `effects.${instanceId}.${param.id}` })),
    }
  },
})

export const removeEffect = mcpTool({
  name: 'remove_effect',
  title: 'Remove Effect',
  description: 'Removes an effect instance from a layer.',
  properties: {
    layerId: LAYER_ID_ARG,
    instanceId: { type: 'string', description: 'An effect instance id from get_composition or add_effect.' },
  },
  required: ['layerId', 'instanceId'],
  run(args) {
    const { layer } = requireActiveLayer(args.layerId, { editable: true })
    const { instanceId } = args
    // Looks the layer up on each call, so the same function can answer before and after the
    // removal. Reading layer.effects directly would still show the effect afterwards.
    const isOnLayer = () => requireActiveLayer(layer.id).layer.effects.some(({ id }) => id === instanceId)
    if (!isOnLayer()) throw new McpToolError(`Layer "${layer.name}" has no effect instance ${instanceId}.`)
    // Comes after the check for existence, because refuseLockedEffect lets an unknown id pass.
    refuseLockedEffect(layer, instanceId)
    editorStore.getState().removeEffect(layer.id, instanceId)
    return { removed: !isOnLayer() }
  },
})
