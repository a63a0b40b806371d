import { effectDisplayName, getEffectDefinition } from '../../../document/effects/effect-definitions.ts'
import { isAnimatableParam } from '../../../document/effects/parameter-rules.ts'
import { isLayer3D } from '../../../document/geometry/three-d-switch.ts'
import {
  isVariableAxisParamId,
  TEXT_ANIMATOR_EFFECT_IDS,
  variableAxisLabel,
} from '../../../document/records/font-axis-params.ts'
import type { EffectInstance, Layer, LayerType, ShapeProps } from '../../../document/records/layer-types.ts'
import { isBornAdjustment, isConnectorOrHull, shapePropsOf } from '../../../document/records/value-predicates.ts'
import { fontFamiliesUsed } from '../../../document/text/style-runs.ts'
import { fontAxisInfo, fontRegistryVersion } from '../../../render/content/fonts/font-registry.ts'

interface ListedProperty {
  path: string
  label: string
}

export interface PropertyItem extends ListedProperty {
  /** The label where the section's own isn't shown: "Glow · Radius". */
  rowLabel: string
}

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

const BLEND_MODE: ListedProperty = { path: 'blendMode', label: 'Blend Mode' }
const OPACITY: ListedProperty = { path: 'transform.opacity', label: 'Opacity' }

const TRANSFORM_ITEMS_2D = [
  ...itemsAt('transform.', [
    ['anchor', 'Anchor Point'],
    ['position', 'Position'],
    ['scale', 'Scale'],
    ['rotation', 'Rotation'],
  ]),
  OPACITY,
  BLEND_MODE,
]

const TRANSFORM_ITEMS_3D = [
  ...itemsAt('transform.', [
    ['anchor', 'Anchor Point'],
    ['position', 'Position'],
    ['scale', 'Scale'],
    ['orientation', 'Orientation'],
    ['xRotation', 'X Rotation'],
    ['yRotation', 'Y Rotation'],
    ['rotation', 'Z Rotation'],
  ]),
  OPACITY,
  BLEND_MODE,
]

const DEPTH_OF_FIELD_ITEMS = itemsAt('props.camera.', [
  ['focusDistance', 'Focus Distance'],
  ['fStop', 'F-Stop'],
  ['blades', 'Blades'],
  ['apertureRotation', 'Rotation'],
  ['apertureRatio', 'Ratio'],
])

const MASK_ITEMS = [
  ['path', 'Path'],
  ['mode', 'Mode'],
  ['inverted', 'Inverted'],
  ['feather', 'Feather'],
  ['opacity', 'Opacity'],
  ['expansion', 'Expansion'],
] as const

const LAYER_SECTION_LABELS: Partial<Record<LayerType, string>> = {
  shape: 'Shape',
  connector: 'Appearance',
  convexHull: 'Appearance',
  solid: 'Solid',
  text: 'Text',
  camera: 'Camera Options',
}

function transformItems(layer: Layer): readonly ListedProperty[] {
  if (layer.type === 'audio') return TRANSFORM_ITEMS_2D.filter((item) => item !== BLEND_MODE)
  if (layer.type === 'camera') return TRANSFORM_ITEMS_3D.filter((item) => item !== BLEND_MODE && item !== OPACITY)
  if (isConnectorOrHull(layer)) return [OPACITY, BLEND_MODE]
  return isLayer3D(layer) ? TRANSFORM_ITEMS_3D : TRANSFORM_ITEMS_2D
}

const DASH_AND_TRIM = [
  ['trimStart', 'Trim Start'],
  ['trimEnd', 'Trim End'],
  ['trimOffset', 'Trim Offset'],
  ['dash', 'Dash'],
  ['dashGap', 'Dash Gap'],
  ['dashOffset', 'Dash Offset'],
] as const

const TAPER = [
  ['taperStart', 'Taper Start Length'],
  ['taperStartWidth', 'Taper Start Width'],
  ['taperStartEase', 'Taper Start Ease'],
  ['taperEnd', 'Taper End Length'],
  ['taperEndWidth', 'Taper End Width'],
  ['taperEndEase', 'Taper End Ease'],
] as const

function shapeItems(type: LayerType, shape: ShapeProps): ListedProperty[] {
  const { kind } = shape
  const pairs: (readonly [string, string])[] = []
  if (type === 'shape') pairs.push(kind === 'path' ? ['path', 'Path'] : ['size', 'Size'])
  pairs.push(
    ['strokeCap', 'Stroke Ends'],
    ['strokeJoin', 'Stroke Joints'],
    ['strokePosition', 'Stroke Position'],
    ['fillOverStroke', 'Paint Order'],
  )
  if (type === 'connector') pairs.push(['closed', 'Closed'])
  if (type === 'convexHull') pairs.push(['respectArrays', 'Include Array Copies'])
  pairs.push(['fill', 'Fill'], ['stroke', 'Stroke'], ['strokeWidth', 'Stroke Width'])
  if (kind === 'rectangle') pairs.push(['cornerRadius', 'Corner Radius'])
  if (kind === 'polygon' || kind === 'star') pairs.push(['points', 'Points'])
  if (kind === 'star') pairs.push(['innerRadius', 'Inner Radius'])
  pairs.push(...DASH_AND_TRIM)
  if (shape.strokePaint?.type === 'path') pairs.push(['gradientOffset', 'Gradient Offset'])
  pairs.push(...TAPER)
  return itemsAt('props.shape.', pairs)
}

function layerItems(layer: Layer): ListedProperty[] {
  const { props } = layer
  const shape = shapePropsOf(layer)
  if (shape) {
    const isNull = layer.isNull ?? layer.name === 'Null'
    return isNull || isBornAdjustment(layer) ? [] : shapeItems(layer.type, shape)
  }
  if (props.type === 'solid') return itemsAt('props.solid.', [['color', 'Color']])
  if (props.type === 'text') {
    return itemsAt('props.text.', [
      ['content', 'Source Text'],
      ['fontSize', 'Font Size'],
      ['fill', 'Fill'],
      ['letterSpacing', 'Letter Spacing'],
      ...(props.text.boxSize ? ([['boxSize', 'Box Size']] as const) : []),
    ])
  }
  if (props.type !== 'camera') return []
  const isOrthographic = props.camera.projection === 'orthographic'
  return itemsAt('props.camera.', [
    isOrthographic ? ['orthoScale', 'Orthographic Scale'] : ['zoom', 'Zoom'],
    ...(props.camera.lensShift ? ([['lensShift', 'Lens Shift']] as const) : []),
  ])
}

function* builtinSections({ props }: Layer, producesAudio: boolean): Iterable<PropertySection> {
  const { type } = props
  if (type === 'camera') {
    yield makePropertySection('depthOfField', 'Depth of Field', 'builtin', DEPTH_OF_FIELD_ITEMS, true)
  }
  if (type !== 'audio' && type !== 'video' && type !== 'precomp') return
  const root = `props.${type}.`
  yield makePropertySection('retime', 'Retime', 'builtin', itemsAt(root, [['timeRemap', 'Retime']]))
  if (type === 'video') {
    const engine = itemsAt('props.video.opticalFlow.', [['engine', 'Engine']])
    yield makePropertySection('optical-flow', 'Optical Flow', 'builtin', engine, true)
    if (props.video.tracking?.stabilize?.enabled) {
      const strength = itemsAt('props.video.tracking.stabilize.', [['strength', 'Strength']])
      yield makePropertySection('stabilization', 'Stabilization', 'builtin', strength, true)
    }
  }
  if (!producesAudio) return
  const levels = itemsAt(root, [
    ['volume', 'Volume'],
    ['bass', 'Bass'],
    ['treble', 'Treble'],
  ])
  yield makePropertySection('audio', 'Audio', 'builtin', levels, true)
}

/** Parameters that only the instance has: the pins of a puppet, the font axes of a text animator. */
function ownParams(layer: Layer, { effectId, params }: EffectInstance): (readonly [string, string])[] {
  if (effectId === 'puppet') {
    const pins = Object.keys(params).flatMap((id) => /^pin_(\d+)$/.exec(id)?.[1] ?? [])
    return pins.toSorted((a, b) => Number(a) - Number(b)).map((pin) => [`pin_${pin}`, `Pin ${pin}`])
  }
  if (!TEXT_ANIMATOR_EFFECT_IDS.has(effectId)) return []
  const text = layer.props.type === 'text' ? layer.props.text : null
  const families = text ? fontFamiliesUsed(text.fontFamily, text.styleRuns) : []
  const axes = Object.keys(params).filter(isVariableAxisParamId).toSorted()
  return axes.map((id) => [id, variableAxisLabel(id, families, (family, tag) => fontAxisInfo(family, tag)?.name)])
}

function* effectSections(layer: Layer): Iterable<PropertySection> {
  const maskCount = layer.effects.filter(({ effectId }) => effectId === 'mask').length
  let maskNumber = 0
  for (const effect of layer.effects) {
    const root = `effects.${effect.id}.`
    if (effect.effectId === 'mask') {
      maskNumber++
      const label = maskCount === 1 ? 'Mask' : `Mask ${maskNumber}`
      const section = makePropertySection(effect.id, label, 'effect', itemsAt(root, MASK_ITEMS))
      yield { ...section, items: section.items.map((item) => ({ ...item, rowLabel: `${label} ${item.label}` })) }
      continue
    }
    const definition = getEffectDefinition(effect)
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
const known = new WeakMap<Layer, KnownSections>()

/** Everything on a layer that can be animated, in the order in which panels list it. */
export function PropertyCatalog(
  layer: Layer,
  { producesAudio }: { producesAudio: boolean },
): readonly PropertySection[] {
  const fontVersion = fontRegistryVersion()
  const last = known.get(layer)
  if (last?.producesAudio === producesAudio && last.fontVersion === fontVersion) return last.sections
  const own = layerItems(layer)
  const sections = [
    makePropertySection('transform', 'Transform', 'transform', transformItems(layer)),
    ...(own.length ? [makePropertySection('layer', LAYER_SECTION_LABELS[layer.type] ?? 'Layer', 'layer', own)] : []),
    ...builtinSections(layer, producesAudio),
    ...effectSections(layer),
  ]
  known.set(layer, { producesAudio, fontVersion, sections })
  return sections
}
