/*
 * Lists the animatable properties of a layer as labelled sections and remembers the result per
 * layer. `PropertyCatalog` puts the transform first, then the layer type's own properties, then
 * built-in sections such as retiming and sound, then one section per known effect. Paths and
 * labels come from the layer's property records, from effect definitions, or from parameters found
 * on the effect instance itself. They all pass through `makePropertySection`, which adds the label
 * used where a row stands outside its section.
 */
import { effectDisplayName, getEffectDefinition } from '../../document/effects/effect-definitions.ts'
import { isAnimatableParam } from '../../document/effects/parameter-rules.ts'
import {
  isVariableAxisParamId,
  TEXT_ANIMATOR_EFFECT_IDS,
  variableAxisLabel,
} from '../../document/records/font-axis-params.ts'
import { layerPropertiesOf, type PropertyGroup } from '../../document/records/layer-properties.ts'
import type { EffectInstance, Layer, LayerType } from '../../document/records/layer-types.ts'
import { isShapeWithoutLook, shapePropsOf } from '../../document/records/value-predicates.ts'
import { fontFamiliesUsed } from '../../document/text/style-runs.ts'
import { fontAxisInfo, fontRegistryVersion } from '../../render/content/fonts/font-registry.ts'

interface ListedProperty {
  path: string
  label: string
}

interface PropertyItem extends ListedProperty {
  /** The label where the section's own isn't shown: "Glow · Radius". */
  rowLabel: string
}

/**
 * For effects, `id` is the id of the instance, so two effects of the same sort stay apart. The
 * other sections use fixed ids.
 */
export interface PropertySection {
  id: string
  label: string
  kind: 'transform' | 'layer' | 'builtin' | 'effect'
  items: readonly PropertyItem[]
}

function makePropertySection(
  id: string,
  label: string,
  kind: PropertySection['kind'],
  items: readonly ListedProperty[],
  prefixRows = false,
): PropertySection {
  const rowLabel = (item: ListedProperty) => (prefixRows ? `${label} · ${item.label}` : item.label)
  return { id, label, kind, items: items.map((item) => ({ ...item, rowLabel: rowLabel(item) })) }
}

/** From pairs of a path below the root and a label. */
const itemsAt = (root: string, pairs: readonly (readonly [string, string])[]): ListedProperty[] =>
  pairs.map(([path, label]) => ({ path: root + path, label }))

/**
 * `listLabel` wins where a property has one, so a name can differ here from its ordinary `label`.
 */
const itemsOf = (layer: Layer, ...groups: readonly PropertyGroup[]): ListedProperty[] =>
  layerPropertiesOf(layer, ...groups).map(({ path, label, listLabel }) => ({ path, label: listLabel ?? label }))

const MASK_ITEMS = [
  ['path', 'Path'],
  ['mode', 'Mode'],
  ['inverted', 'Inverted'],
  ['feather', 'Feather'],
  ['opacity', 'Opacity'],
  ['expansion', 'Expansion'],
] as const

/**
 * Layer types without an entry get the heading "Layer", provided they have items at all.
 */
const LAYER_SECTION_LABELS: Partial<Record<LayerType, string>> = {
  shape: 'Shape',
  connector: 'Appearance',
  convexHull: 'Appearance',
  solid: 'Solid',
  text: 'Text',
  camera: 'Camera Options',
}

/**
 * Read only for layers without shape properties; `layerItems` gives the others `SHAPE_GROUPS`.
 */
const LAYER_GROUPS: Partial<Record<LayerType, readonly PropertyGroup[]>> = {
  solid: ['solid'],
  text: ['textStyle', 'text'],
  camera: ['lens'],
}
const SHAPE_GROUPS = [
  ...(['size', 'strokeStyle', 'sources', 'paint'] as const),
  ...(['outline', 'trim', 'gradient', 'taper'] as const),
]

/**
 * An empty list makes `PropertyCatalog` leave the section out, so a shape without a look gets no
 * empty heading.
 */
function layerItems(layer: Layer): ListedProperty[] {
  if (!shapePropsOf(layer)) return itemsOf(layer, ...(LAYER_GROUPS[layer.type] ?? []))
  return isShapeWithoutLook(layer) ? [] : itemsOf(layer, ...SHAPE_GROUPS)
}

function* builtinSections(layer: Layer, producesAudio: boolean): Iterable<PropertySection> {
  const { props } = layer
  if (props.type === 'camera') {
    const items = itemsOf(layer, 'focus', 'aperture')
    yield makePropertySection('depthOfField', 'Depth of Field', 'builtin', items, true)
  }
  // Layers without a timeline of their own end here; a camera has already yielded its depth of
  // field by then.
  if (props.type !== 'audio' && props.type !== 'video' && props.type !== 'precomp') return
  yield makePropertySection('retime', 'Retime', 'builtin', itemsOf(layer, 'retime'))
  if (props.type === 'video') {
    yield makePropertySection('optical-flow', 'Optical Flow', 'builtin', itemsOf(layer, 'opticalFlow'), true)
    // The section comes and goes with the switch: while stabilization is off or was never set up,
    // its properties aren't listed.
    if (props.video.tracking?.stabilize?.enabled) {
      yield makePropertySection('stabilization', 'Stabilization', 'builtin', itemsOf(layer, 'stabilization'), true)
    }
  }
  // Reached by audio, video and precomp layers only. The caller decides whether there is sound, so
  // a silent video still has its Retime section.
  if (producesAudio) yield makePropertySection('audio', 'Audio', 'builtin', itemsOf(layer, 'sound'), true)
}

/** Parameters that only the instance has: the pins of a puppet, the font axes of a text animator. */
function ownParams(layer: Layer, { effectId, params }: EffectInstance): (readonly [string, string])[] {
  if (effectId === 'puppet') {
    // `flatMap` drops the ids that don't match, because an empty array adds nothing. From `pin_2`,
    // `pin_10` and another parameter, "2" and "10" remain.
    const pins = Object.keys(params).flatMap((id) => /^pin_(\d+)$/.exec(id)?.[1] ?? [])
    // Sorted as numbers, since as text "10" would come before "2".
    return pins.toSorted((a, b) => Number(a) - Number(b)).map((pin) => [`pin_${pin}`, `Pin ${pin}`])
  }
  if (!TEXT_ANIMATOR_EFFECT_IDS.has(effectId)) return []
  // On a layer that isn't text there are no font families to look axis names up in, but the axes
  // found in `params` are still listed.
  const text = layer.props.type === 'text' ? layer.props.text : null
  const families = text ? fontFamiliesUsed(text.fontFamily, text.styleRuns) : []
  const axes = Object.keys(params).filter(isVariableAxisParamId).toSorted()
  // The names come from the font registry and can change as fonts load, which is why the cache
  // below also compares the registry's version.
  return axes.map((id) => [id, variableAxisLabel(id, families, (family, tag) => fontAxisInfo(family, tag)?.name)])
}

function* effectSections(layer: Layer): Iterable<PropertySection> {
  // Counted ahead of the loop because the first label already depends on the total: a lone mask is
  // "Mask", two are "Mask 1" and "Mask 2". Numbers follow the order among masks, so reordering
  // renumbers them.
  const maskCount = layer.effects.filter(({ effectId }) => effectId === 'mask').length
  let maskNumber = 0
  for (const effect of layer.effects) {
    const root = `effects.${effect.id}.`
    if (effect.effectId === 'mask') {
      maskNumber++
      const label = maskCount === 1 ? 'Mask' : `Mask ${maskNumber}`
      const section = makePropertySection(effect.id, label, 'effect', itemsAt(root, MASK_ITEMS))
      // Replaces the row labels so that masks read "Mask 2 Feather", with a space where other
      // effects have a dot.
      yield { ...section, items: section.items.map((item) => ({ ...item, rowLabel: `${label} ${item.label}` })) }
      continue
    }
    const definition = getEffectDefinition(effect)
    // An effect without a definition has no parameter list to show and is skipped.
    if (!definition) continue
    const params = definition.params.filter(isAnimatableParam).map(({ id, name }) => [id, name] as const)
    const items = itemsAt(root, [...params, ...ownParams(layer, effect)])
    yield makePropertySection(effect.id, effectDisplayName(effect), 'effect', items, true)
  }
}

interface KnownSections {
  producesAudio: boolean
  fontVersion: number
  sections: readonly PropertySection[]
}
/**
 * Keyed by the layer object itself, so it relies on edits replacing the layer; one changed in
 * place would keep its old sections. Being weak, the map doesn't keep discarded layers in memory.
 */
const known = new WeakMap<Layer, KnownSections>()

/** Everything on a layer that can be animated, in the order in which panels list it. */
export function PropertyCatalog(
  layer: Layer,
  { producesAudio }: { producesAudio: boolean },
): readonly PropertySection[] {
  const fontVersion = fontRegistryVersion()
  const last = known.get(layer)
  // Handing back the same array lets callers compare by identity. Each layer has one entry, so
  // asking in turn with and without audio rebuilds the list each time.
  if (last?.producesAudio === producesAudio && last.fontVersion === fontVersion) return last.sections
  const own = layerItems(layer)
  const sections = [
    makePropertySection('transform', 'Transform', 'transform', itemsOf(layer, 'transform', 'blending')),
    ...(own.length ? [makePropertySection('layer', LAYER_SECTION_LABELS[layer.type] ?? 'Layer', 'layer', own)] : []),
    ...builtinSections(layer, producesAudio),
    ...effectSections(layer),
  ]
  known.set(layer, { producesAudio, fontVersion, sections })
  return sections
}
