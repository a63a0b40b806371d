/*
 * Describes one layer in full and adds, copies, deletes and selects layers, all within the active
 * composition. The detailed reading walks the sections of the property catalogue, adds what that
 * leaves out of effects, and adjusts text styles and colors to what is shown at the playhead. Ids
 * from the client are made unique and checked before the store is asked to act. Afterwards the
 * tools read the state again, so that they report what happened and not what was asked for.
 */
import { getEffectDefinition } from '../../document/effects/effect-definitions.ts'
import type { EffectParamDefinition } from '../../document/effects/effect-types.ts'
import { PSEUDO_EFFECT_ID } from '../../document/effects/pseudo-effects.ts'
import type { EffectInstance, Layer } from '../../document/records/layer-types.ts'
import type { AnimatedProperty } from '../../document/records/property-types.ts'
import { styleSnapshotAt } from '../../document/text/style-snapshots.ts'
import { PropertyCatalog } from '../../editor/properties/property-catalog.ts'
import { editorStore } from '../../editor/state/editor-store.ts'
import { paintOfSlot } from '../../editor/state/actions/paint.ts'
import { layerHasAudio } from '../../document/evaluation/holding-compositions.ts'
import { clampName } from '../../editor/state/names.ts'
import { paintSlotOfPath } from '../../editor/state/properties/matching-properties.ts'
import { getPropertyAtPath } from '../../editor/state/properties/property-access.ts'
import { withPlainBreaks } from '../../editor/state/typing.ts'
import { formulaErrorOf } from '../formula-errors.ts'
import { mcpTool, McpToolError } from '../mcp-tool.ts'
import { summarizeActiveLayer, summarizeEffectParam, summarizeLayer, summarizeProperty } from '../summaries.ts'
import { requireActiveLayer, requireComp } from '../tool-targets.ts'
import { idListArg, LAYER_ID_ARG, NAME_ARG } from './shared-arguments.ts'

/**
 * "null" and "adjustment" exist for clients alone: addLayer turns both into a shape with a flag.
 */
const NEW_LAYER_TYPES = ['shape', 'solid', 'text', 'null', 'adjustment', 'camera'] as const
const SHAPE_KINDS = ['rectangle', 'ellipse', 'polygon', 'star'] as const

/** Each once. */
function activeLayerIds(ids: readonly string[], options?: { editable: boolean }): string[] {
  // A Set keeps the order of first mention, so a, b, a becomes a, b. The first id that fails the
  // check throws, and as callers act on the finished list, one wrong id stops the whole call
  // before anything changes.
  return [...new Set(ids)].map((id) => requireActiveLayer(id, options).layer.id)
}

/** Parameters that name a layer, which can't be animated, but set. Lists of layers go on as "id_1", "id_2" and so on. */
function layerChoices({ id: effectId, params: stored }: EffectInstance, params: readonly EffectParamDefinition[]) {
  // The ids that the definition declares, so that a declared parameter ending in a number is not
  // taken for the continuation of a list.
  const ids = new Set(params.map(({ id }) => id))
  return params
    .filter(({ type }) => type === 'layer')
    .flatMap(({ id, name }) => {
      // For the parameter "source", the stored key "source_2" is undeclared and becomes "source"
      // without its suffix, so it is listed too. A key such as "source_x" keeps its ending and
      // does not match.
      const more = Object.keys(stored).filter((key) => !ids.has(key) && key.replace(/_\d+$/, '') === id)
      return [id, ...more].map((key) => ({ path: `effects.${effectId}.${key}`, label: `${name} (layer id)` }))
    })
}

/** What the catalogue of properties leaves out of an effect's section. */
function effectExtras({ effects }: Layer, sectionId: string) {
  // The section of an effect has the id of its instance. Other sections match no effect, and get
  // no choices and no controls.
  const effect = effects.find(({ id }) => id === sectionId)
  const params = (effect && getEffectDefinition(effect)?.params) ?? []
  return {
    choices: effect ? layerChoices(effect, params) : [],
    controls: effect?.effectId === PSEUDO_EFFECT_ID ? params.map(summarizeEffectParam) : undefined,
  }
}

/** While a text is keyed, each of its texts has a size, spacing and colour of its own. */
function shownProperty(layer: Layer, path: string, time: number): AnimatedProperty | null {
  const property = getPropertyAtPath(layer, path)
  // The snapshot is for the given time, so the style shown belongs to the text that is in place at
  // the playhead.
  const style = layer.props.type === 'text' ? styleSnapshotAt(layer.props.text, time) : null
  const name = (['fontSize', 'letterSpacing', 'fill'] as const).find((member) => path === `props.text.${member}`)
  // Returns a copy with the value exchanged, so that the record in the store stays untouched.
  // Without a snapshot, or for another path, the property goes through as it is, null included.
  return property && style && name ? { ...property, value: style[name] } : property
}

/** What is drawn in place of a plain colour. */
function coveringPaint(layer: Layer, path: string): string | undefined {
  const slot = paintSlotOfPath(path)
  // A path that is not a paint slot yields no type here, and "solid" is dropped below, since then
  // the color itself is what is drawn.
  const type = slot && paintOfSlot(layer, slot)?.type
  return type === 'solid' ? undefined : type
}

export const getLayer = mcpTool({
  name: 'get_layer',
  title: 'Get Layer',
  description:
    'Every animatable property of a layer of the active composition, by section, with its path, value, keyframes and formula. Use the paths with set_property, add_keyframe and set_formula; "value" and "valueAtPlayhead" are those before formulas and other modifiers, and "modifiedValueAtPlayhead" is what these make of it. "disabled" marks a formula that is switched off, and "formulaError" a formula that has no effect because it fails. "paint" beside a color names what is drawn in its place, a gradient or "none", until the color is set. For a pseudo effect, "controls" describes its parameters as describe_effect does for others.',
  properties: { layerId: LAYER_ID_ARG },
  required: ['layerId'],
  readOnly: true,
  run(args) {
    const { project, currentTime } = editorStore.getState()
    const { layer, comp } = requireActiveLayer(args.layerId)
    // Decided with the project at hand, because a layer can get its sound from a composition or
    // asset outside itself.
    const producesAudio = layerHasAudio(layer, project.compositions, project.assets)
    const sections = PropertyCatalog(layer, { producesAudio }).map(({ id, label: section, kind, items }) => {
      const { choices, controls } = effectExtras(layer, id)
      // An empty array drops an entry whose path leads to no property on this layer. The layer
      // choices follow the items of the catalogue in the same list, so both are summarized alike.
      const properties = [...items, ...choices].flatMap(({ path, label }) => {
        const property = shownProperty(layer, path, currentTime)
        if (!property) return []
        // Carries the property as shown, perhaps with the style of the current text, so the
        // summary and the formula error start from the same value.
        const placed = { comp, layer, path, property }
        const paint = coveringPaint(layer, path)
        return { path, label, ...summarizeProperty(placed, currentTime), paint, formulaError: formulaErrorOf(placed) }
      })
      return { section, kind, controls, properties }
    })
    return { ...summarizeLayer(layer, comp), sections }
  },
})

export const addLayer = mcpTool({
  name: 'add_layer',
  title: 'Add Layer',
  description:
    'Adds a layer to the active composition, above all but its topmost cameras and adjustment layers, centered, and selects it; get_layer then lists its property paths. A composition has one camera: asking for another returns the existing one. Only the user can place the assets and compositions of the project as layers; duplicate_layers copies those that are there.',
  properties: {
    type: { type: 'string', enum: NEW_LAYER_TYPES, description: 'The kind of layer.' },
    shapeKind: { type: 'string', enum: SHAPE_KINDS, description: 'Shape layers only. Default: rectangle.' },
    name: NAME_ARG,
    text: {
      type: 'string',
      minLength: 0,
      description: 'Text layers only: the initial text. Without it the layer is empty.',
    },
  },
  required: ['type'],
  run(args) {
    const { type, shapeKind, name, text } = args
    // Arguments that do not fit the type are refused before a layer exists, so that a failed call
    // leaves none behind. The text is compared with undefined because an empty one is allowed.
    if (text !== undefined && type !== 'text') throw new McpToolError('"text" is only supported for text layers.')
    if (shapeKind && type !== 'shape') throw new McpToolError('"shapeKind" is only supported for shape layers.')
    const store = editorStore.getState()
    // For "null" the store is asked for a shape with nullLayer true and adjustment false, for
    // "adjustment" the other way round. The other types go through with both flags false.
    const id = store.addLayer(type === 'null' || type === 'adjustment' ? 'shape' : type, {
      targetIds: [],
      name: name && clampName(name),
      shapeKind,
      nullLayer: type === 'null',
      adjustment: type === 'adjustment',
    })
    if (!id) throw new McpToolError('The layer could not be created.')
    if (text !== undefined) store.setPropertyValue(id, 'props.text.content', withPlainBreaks(text), store.currentTime)
    // A composition has one camera, so the id may be that of a camera that was there before.
    // Renaming it makes the given name hold in that case too.
    if (name && type === 'camera') store.renameLayer(id, name)
    // Summarized last and by id, so that the text and name set above are included.
    return summarizeActiveLayer(id)
  },
})

export const duplicateLayers = mcpTool({
  name: 'duplicate_layers',
  title: 'Duplicate Layers',
  description:
    'Duplicates layers of the active composition with their keyframes and effects, and returns the copies. A camera is not duplicated.',
  properties: { layerIds: idListArg('Layer ids from get_composition.', 1) },
  required: ['layerIds'],
  run(args) {
    // The ids from before the action; the copies are recognized by not being among them.
    const known = new Set(requireComp().layers.map(({ id }) => id))
    // Locked layers are accepted here, as copying leaves the original alone.
    editorStore.getState().duplicateLayers(activeLayerIds(args.layerIds))
    const comp = requireComp()
    // Lists the copies in the order of the layer stack and not in that of the request. If just a
    // camera was named, nothing is new and the list is empty.
    return { layers: comp.layers.filter(({ id }) => !known.has(id)).map((layer) => summarizeLayer(layer, comp)) }
  },
})

export const removeLayers = mcpTool({
  name: 'remove_layers',
  title: 'Remove Layers',
  description:
    'Deletes unlocked layers of the active composition. Layers that followed them stay where they are on screen at the playhead. The history tool can undo it.',
  properties: { layerIds: idListArg('Layer ids from get_composition.', 1) },
  required: ['layerIds'],
  run(args) {
    // A single locked layer refuses the whole call, and since the check comes before the removal,
    // the unlocked ones stay as well.
    const ids = activeLayerIds(args.layerIds, { editable: true })
    editorStore.getState().removeLayers(ids)
    const left = new Set(requireComp().layers.map(({ id }) => id))
    // Names those requested ids that are really gone, so an id missing from the answer means that
    // its layer is still there.
    return { removed: ids.filter((id) => !left.has(id)) }
  },
})

export const selectLayers = mcpTool({
  name: 'select_layers',
  title: 'Select Layers',
  description:
    "Replaces the layer selection of the active composition; locked layers are left out. run_command's layer commands act on the selection.",
  properties: { layerIds: idListArg('Layer ids from get_composition; an empty array deselects all.') },
  required: ['layerIds'],
  run(args) {
    // An unknown id throws and leaves the selection as it was, but a locked layer does not: it
    // passes the check and is left out of the selection. That is why the answer is read from the
    // store and can be shorter than the request.
    editorStore.getState().selectLayers(activeLayerIds(args.layerIds))
    return { selectedLayerIds: editorStore.getState().selectedLayerIds }
  },
})
