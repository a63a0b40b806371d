/*
 * Turns client requests into property edits on the active composition: setting a value, and
 * adding, removing or easing keyframes. Each run first resolves its layer and path through
 * `editableProperty`, reads the remaining arguments into store terms, and only then calls actions
 * of `editorStore`. An error thrown while arguments are read therefore leaves the document as it
 * was. The answer comes from `propertyAfterChange`, which looks the target up again after the
 * edit, with remarks about clamped values or unknown ids merged in.
 */
import { canKeyframePath } from '../../document/effects/parameter-rules.ts'
import { interpolateKeyframes } from '../../document/evaluation/keyframe-interpolation.ts'
import { editorStore } from '../../editor/state/editor-store.ts'
import type { EasingPreset } from '../../editor/state/properties/easing-presets.ts'
import { toPropertyValue } from '../client-values.ts'
import { type ArgumentSchema, mcpTool, McpToolError } from '../mcp-tool.ts'
import { editableProperty, propertyAfterChange, type PropertyTarget } from './property-target.ts'
import { idListArg, LAYER_ID_ARG, PROPERTY_PATH_ARG } from './shared-arguments.ts'

/**
 * `satisfies` checks each name against `EasingPreset`, while `as const` keeps the literals for the
 * schema's enum. A preset that is added to the type but not here raises no type error; clients
 * just can't choose it.
 */
const EASING_PRESETS = ['linear', 'ease-in', 'easy-ease', 'ease-out', 'hold'] as const satisfies readonly EasingPreset[]
const TARGET_ARGS = { layerId: LAYER_ID_ARG, path: PROPERTY_PATH_ARG }
const KEYFRAME_IDS_ARG = idListArg('Keyframe ids from get_layer; omit it for all keyframes of the property.')

/**
 * It has no `type`, as the accepted shape depends on the property. The value therefore arrives as
 * `unknown`, and `toPropertyValue` has to convert it.
 */
const PROPERTY_VALUE_ARG: ArgumentSchema = {
  description:
    'Of the type that get_layer shows: a number, string, boolean, point ([x, y] or {x, y}, with z on 3D layers, which keep theirs without it) or color ("#rrggbb" or {r, g, b, a} in 0..1). Dropdowns also take the option label. Opacity and scale are percentages, angles are degrees. A position counts pixels from the top left of the composition, y downward, or is in the space of the parent where there is one; the anchor and most effect points count from the origin of the layer, which is the middle of a shape or solid. A number beyond the range of the property is clamped, and the result then says "clamped": true.',
}

/**
 * The property's own value at `time` goes along as `current`, so that the input is converted in
 * the light of what is there. The remark is an empty object when nothing was clamped; spread into
 * the answer, it adds no key.
 */
function readValue(args: PropertyTarget & { readonly value?: unknown }, time: number) {
  const { layer, path, property } = editableProperty(args)
  const current = interpolateKeyframes(property, time)
  const { value, isClamped } = toPropertyValue({ layer, path, current, time }, args.value)
  return { value, remark: isClamped ? { clamped: true } : {} }
}

/**
 * Omitted ids mean all present ones, but an empty list selects none. Repeats collapse, and unknown
 * ids are reported while still getting a ref: with keyframes k1 and k2, the ids k1, k1, k9 give
 * refs for k1 and k9, and `unknownKeyframeIds` holds k9.
 */
function readKeyframes(args: PropertyTarget & { readonly keyframeIds?: readonly string[] }) {
  const { layer, path, property } = editableProperty(args)
  const present = new Set(property.keyframes.map(({ id }) => id))
  const ids = [...new Set(args.keyframeIds ?? present)]
  const unknownKeyframeIds = ids.filter((id) => !present.has(id))
  return {
    refs: ids.map((id) => ({ layerId: layer.id, path, kfId: id })),
    remark: unknownKeyframeIds.length > 0 ? { unknownKeyframeIds } : {},
  }
}

export const setProperty = mcpTool({
  name: 'set_property',
  title: 'Set Property',
  description:
    'Sets a layer or effect property. On a property that has keyframes it writes a keyframe at "time"; otherwise it sets the static value (use add_keyframe to start animating). The whole layer takes the value: a gradient gives way to a color, and so does the color, size or spacing of single letters to that of their text.',
  properties: {
    ...TARGET_ARGS,
    value: PROPERTY_VALUE_ARG,
    time: {
      type: 'number',
      minimum: 0,
      description:
        'Seconds; used only when the property, or the text that it styles, is animated. Default: the playhead.',
    },
  },
  required: ['layerId', 'path', 'value'],
  run(args) {
    const store = editorStore.getState()
    const { layer, path } = editableProperty(args)
    // `??` lets a time of 0 count as given; only a missing one falls back to the playhead.
    const time = args.time ?? store.currentTime
    const { value, remark } = readValue(args, time)
    // Keyframes that the user has selected together would all take the value.
    if (store.selectedKeyframes.some((ref) => ref.layerId === layer.id && ref.path === path)) {
      store.clearKeyframeSelection()
    }
    store.uncoverProperty(layer.id, path, time)
    store.setPropertyValue(layer.id, path, value, time)
    // The summary is taken at the playhead, not at `time`: after a keyframe written at 5 s with
    // the playhead at 2 s, the answer describes the property at 2 s.
    return { ...propertyAfterChange(args), ...remark }
  },
})

export const addKeyframe = mcpTool({
  name: 'add_keyframe',
  title: 'Add Keyframe',
  description:
    'Adds or overwrites the keyframe of a property at a time; the first keyframe turns animation on for that property. Without "value" the value that it has at that time is keyed.',
  properties: {
    ...TARGET_ARGS,
    time: { type: 'number', minimum: 0, description: 'Seconds from the start of the composition.' },
    value: PROPERTY_VALUE_ARG,
  },
  required: ['layerId', 'path', 'time'],
  run(args) {
    const { layer, path } = editableProperty(args)
    const { time } = args
    if (!canKeyframePath(layer, path)) throw new McpToolError(`"${path}" cannot be animated.`)
    // Compared with undefined, so that 0, false and an empty string count as values. Without one,
    // `given` is null, nothing is uncovered, and the store receives undefined as the value to key.
    const given = args.value === undefined ? null : readValue(args, time)
    const store = editorStore.getState()
    if (given) store.uncoverProperty(layer.id, path, time)
    store.addOrUpdateKeyframe(layer.id, path, time, given?.value)
    return { ...propertyAfterChange(args), ...given?.remark }
  },
})

export const removeKeyframes = mcpTool({
  name: 'remove_keyframes',
  title: 'Remove Keyframes',
  description:
    'Removes keyframes of a property. Without "keyframeIds" all are removed, and the property keeps the value that it had at the playhead.',
  properties: { ...TARGET_ARGS, keyframeIds: KEYFRAME_IDS_ARG },
  required: ['layerId', 'path'],
  run(args) {
    // The refs have to be collected before the removal, since without ids they are made from the
    // keyframes that exist now.
    const { refs, remark } = readKeyframes(args)
    editorStore.getState().removeKeyframes(refs)
    return { ...propertyAfterChange(args), ...remark }
  },
})

export const setKeyframeEasing = mcpTool({
  name: 'set_keyframe_easing',
  title: 'Set Keyframe Easing',
  description: 'Applies an easing preset to keyframes of a property; to all of them when "keyframeIds" is omitted.',
  properties: {
    ...TARGET_ARGS,
    preset: {
      type: 'string',
      enum: EASING_PRESETS,
      description:
        '"ease-in" slows down towards a keyframe, "ease-out" starts slowly from it (unlike the CSS easings of these names), and "easy-ease" does both; "hold" keeps its value until the next one.',
    },
    keyframeIds: KEYFRAME_IDS_ARG,
  },
  required: ['layerId', 'path', 'preset'],
  run(args) {
    const { path, property } = editableProperty(args)
    // Easing needs at least one keyframe, so a static property is an error here, whereas
    // `remove_keyframes` passes on an empty list of refs.
    if (property.keyframes.length === 0) throw new McpToolError(`"${path}" has no keyframes.`)
    const { refs, remark } = readKeyframes(args)
    editorStore.getState().applyEasingPreset(refs, args.preset)
    return { ...propertyAfterChange(args), ...remark }
  },
})
