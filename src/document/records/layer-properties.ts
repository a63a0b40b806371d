import type { Layer, ShapeProps } from './layer-types.ts'
import { isLayer3D } from './three-d-switch.ts'
import { isConnectorOrHull, shapePropsOf } from './value-predicates.ts'
import type { PropertyValue } from './value-types.ts'

// All that there is to know of a layer's own animated properties. The inspector, the timeline, formulas, AI clients,
// ranges, resets, copies and help texts read it here; those of effects stand in the effects' own records.

/** Without a bound, that side is open. */
export interface ValueRange {
  readonly min?: number
  readonly max?: number
  /** Whole numbers only. */
  readonly integer?: boolean
  /** How many a typed number keeps, where that isn't the usual. */
  readonly decimals?: number
  /** Only effect parameters bring their own. */
  readonly unit?: string
}

export type PropertyUnit = '%' | '°' | 'dB' | 's'

/** Properties that every list shows together. */
export type PropertyGroup =
  | 'transform'
  | 'blending'
  | 'size'
  | 'paint'
  | 'gradient'
  | 'outline'
  | 'strokeStyle'
  | 'trim'
  | 'taper'
  | 'sources'
  | 'solid'
  | 'text'
  | 'textStyle'
  | 'lens'
  | 'focus'
  | 'aperture'
  | 'retime'
  | 'opticalFlow'
  | 'flowSwitches'
  | 'stabilization'
  | 'sound'

export interface LayerProperty {
  /** "props.media." stands for the member of films, sounds and compositions alike. */
  readonly path: string
  readonly label: string
  /** Where lists don't show in which part of its section it stands. */
  readonly listLabel?: string
  readonly group: PropertyGroup
  readonly help?: string
  readonly range?: ValueRange
  /** The least value that its fields take, where formulas and imports may go below. */
  readonly fieldMin?: number
  readonly unit?: PropertyUnit
  /** A free angle in degrees, which no range holds. */
  readonly isAngle?: boolean
  /** Change for each pixel of a drag. */
  readonly perPixel?: number
  /** Its axes can be locked to their ratio. */
  readonly ratioLock?: boolean
  /** Steps from key to key, and is stored plain until it is keyed. */
  readonly isStepped?: boolean
  /** What "Reset" sets it to, where that isn't the value of a new layer; null where it can't be reset alone. */
  readonly reset?: PropertyValue | null
  /** False: it stays when its section is copied or reset. */
  readonly isCopied?: false
  /** What it changes of a shape's form. */
  readonly forms?: 'outline' | 'stroke'
  /** Among the layers that have its group. */
  readonly isOn?: (layer: Layer, shape: ShapeProps | null) => boolean
}

type More = Omit<LayerProperty, 'path' | 'label' | 'group'>

/** Its place below that of its group, its label, and what else there is to know. */
function property(path: string, label: string, more?: More) {
  return { path, label, ...more }
}

function group(name: PropertyGroup, root: string, properties: readonly ReturnType<typeof property>[]) {
  return properties.map((known): LayerProperty => ({ ...known, path: root + known.path, group: name }))
}

const FROM_ZERO: ValueRange = { min: 0 }
const FROM_ONE: ValueRange = { min: 1 }
const PERCENT = { range: { min: 0, max: 100 }, unit: '%', perPixel: 0.25 } as const
const LEVEL = { range: { min: -60, max: 60 }, unit: 'dB', perPixel: 0.25 } as const
const ANGLE = { unit: '°', perPixel: 0.5 } as const
const STROKE = { forms: 'stroke' } as const
const TAPER = { ...PERCENT, ...STROKE } as const
const MENU = { isStepped: true, forms: 'stroke' } as const

const IN_SPACE = { ...ANGLE, isCopied: false, isOn: isLayer3D } as const
const isFlat = (layer: Layer) => !isLayer3D(layer)
const isShape = ({ type }: Layer) => type === 'shape'
const ofKind =
  (...kinds: readonly ShapeProps['kind'][]) =>
  (layer: Layer, shape: ShapeProps | null) =>
    isShape(layer) && shape !== null && kinds.includes(shape.kind)

export const LAYER_PROPERTIES: readonly LayerProperty[] = [
  ...group('transform', 'transform.', [
    property('anchor', 'Anchor', {
      listLabel: 'Anchor Point',
      help: 'The point of the layer that sits at its position, and around which it turns and scales.',
      perPixel: 1,
    }),
    property('position', 'Position', {
      help: 'Where the layer’s anchor point lies in the composition.',
      perPixel: 1,
    }),
    property('scale', 'Scale', {
      help: 'The size of the layer in percent of its own.',
      unit: '%',
      perPixel: 0.5,
      ratioLock: true,
    }),
    property('orientation', 'Orientation', {
      help: 'How the layer is turned in space, always by the shortest way between keyframes.',
      ...IN_SPACE,
    }),
    property('xRotation', 'X Rotation', { ...IN_SPACE, isAngle: true }),
    property('yRotation', 'Y Rotation', { ...IN_SPACE, isAngle: true }),
    property('rotation', 'Rotation', { ...ANGLE, isAngle: true, isOn: isFlat }),
    property('rotation', 'Z Rotation', { ...IN_SPACE, isAngle: true }),
  ]),
  ...group('blending', '', [
    property('transform.opacity', 'Opacity', {
      help: 'How solid the layer is; at 0 % nothing of it is seen.',
      ...PERCENT,
      perPixel: 0.5,
      isOn: ({ type }) => type !== 'camera',
    }),
    property('blendMode', 'Blend Mode', {
      help: 'How the layer’s colors mix with those of the layers below.',
      isStepped: true,
      isOn: ({ type }) => type !== 'camera' && type !== 'audio',
    }),
  ]),

  ...group('size', 'props.shape.', [
    property('size', 'Size', {
      fieldMin: 0,
      ratioLock: true,
      forms: 'outline',
      reset: null,
      isOn: ofKind('rectangle', 'ellipse', 'polygon', 'star'),
    }),
    property('path', 'Path', { forms: 'outline', reset: null, isOn: ofKind('path') }),
  ]),
  ...group('paint', 'props.shape.', [
    property('fill', 'Fill', { forms: 'stroke', reset: null }),
    property('stroke', 'Stroke', { forms: 'stroke', reset: null }),
    property('strokeWidth', 'Stroke Width', {
      help: 'How thick the outline is, in pixels.',
      range: FROM_ZERO,
      perPixel: 0.25,
      ...STROKE,
      reset: 0,
    }),
  ]),
  ...group('gradient', 'props.shape.', [
    property('gradientOffset', 'Gradient Offset', {
      help: 'Moves the gradient along the outline.',
      isAngle: true,
      isOn: (_, shape) => shape?.strokePaint?.type === 'path',
    }),
  ]),
  ...group('outline', 'props.shape.', [
    property('cornerRadius', 'Corner Radius', {
      help: 'How far the corners are rounded, in pixels.',
      range: FROM_ZERO,
      perPixel: 0.5,
      forms: 'outline',
      isOn: ofKind('rectangle'),
    }),
    property('points', 'Points', {
      range: { min: 3, max: 24, integer: true },
      perPixel: 0.05,
      forms: 'outline',
      reset: null,
      isOn: ofKind('polygon', 'star'),
    }),
    property('innerRadius', 'Inner Radius', {
      help: 'How deep the star is cut between its points.',
      range: { min: 0.05, max: 1 },
      perPixel: 0.005,
      forms: 'outline',
      reset: null,
      isOn: ofKind('star'),
    }),
  ]),
  ...group('strokeStyle', 'props.shape.', [
    property('strokeCap', 'Stroke Ends', { help: 'How open lines and dashes end.', ...MENU }),
    property('strokeJoin', 'Stroke Joints', { help: 'How the outline goes round corners.', ...MENU }),
    property('strokePosition', 'Stroke Position', {
      help: 'Whether the outline lies inside, on or outside the edge of the shape.',
      ...MENU,
    }),
    property('fillOverStroke', 'Paint Order', {
      help: 'Whether the fill or the outline lies on top.',
      isStepped: true,
    }),
  ]),
  ...group('trim', 'props.shape.', [
    property('trimStart', 'Trim Start', {
      help: 'Hides the outline before this part of its length.',
      ...PERCENT,
      ...STROKE,
    }),
    property('trimEnd', 'Trim End', {
      help: 'Hides the outline after this part of its length.',
      ...PERCENT,
      ...STROKE,
    }),
    property('trimOffset', 'Trim Offset', {
      help: 'Moves the visible part along the outline.',
      perPixel: 0.5,
      ...STROKE,
    }),
    property('dash', 'Dash', {
      help: 'The length of each dash; at 0 the line is solid.',
      range: FROM_ZERO,
      perPixel: 0.25,
      ...STROKE,
    }),
    property('dashGap', 'Dash Gap', { help: 'The space between dashes.', range: FROM_ZERO, perPixel: 0.25, ...STROKE }),
    property('dashOffset', 'Dash Offset', { help: 'Moves the dashes along the outline.', perPixel: 0.5, ...STROKE }),
  ]),
  ...group('taper', 'props.shape.', [
    property('taperStart', 'Start Length', {
      listLabel: 'Taper Start Length',
      help: 'How much of the outline grows thicker from its start.',
      ...TAPER,
    }),
    property('taperStartWidth', 'Start Width', {
      listLabel: 'Taper Start Width',
      help: 'How thick the outline begins, in percent of its width.',
      ...TAPER,
    }),
    property('taperStartEase', 'Start Ease', {
      listLabel: 'Taper Start Ease',
      help: 'How gently the outline reaches its full width.',
      ...TAPER,
    }),
    property('taperEnd', 'End Length', {
      listLabel: 'Taper End Length',
      help: 'How much of the outline grows thinner towards its end.',
      ...TAPER,
    }),
    property('taperEndWidth', 'End Width', {
      listLabel: 'Taper End Width',
      help: 'How thick the outline ends, in percent of its width.',
      ...TAPER,
    }),
    property('taperEndEase', 'End Ease', {
      listLabel: 'Taper End Ease',
      help: 'How gently the outline leaves its full width.',
      ...TAPER,
    }),
  ]),
  ...group('sources', 'props.shape.', [
    property('closed', 'Closed', {
      isStepped: true,
      forms: 'outline',
      isOn: ({ type }) => type === 'connector',
    }),
    property('respectArrays', 'Include Array Copies', {
      help: "Also wraps the copies drawn by each source's Linear, Radial and Path Array effects.",
      isStepped: true,
      forms: 'outline',
      isOn: ({ type }) => type === 'convexHull',
    }),
  ]),

  ...group('solid', 'props.solid.', [property('color', 'Color', { reset: null })]),
  ...group('textStyle', 'props.text.', [
    property('content', 'Source Text', { reset: null }),
    property('fontSize', 'Font Size', { reset: 64, isCopied: false }),
    property('fill', 'Fill', { reset: null, isCopied: false }),
    property('letterSpacing', 'Letter Spacing', { isCopied: false }),
  ]),
  ...group('text', 'props.text.', [
    property('boxSize', 'Box Size', {
      help: 'The frame in which lines of text wrap.',
      range: { min: 16 },
      perPixel: 1,
      isOn: ({ props }) => props.type === 'text' && props.text.boxSize !== undefined,
    }),
  ]),

  ...group('lens', 'props.camera.', [
    property('zoom', 'Zoom', {
      help: 'The distance, in pixels, at which layers appear at their own size.',
      range: FROM_ONE,
      isOn: ({ props }) => props.type === 'camera' && props.camera.projection !== 'orthographic',
    }),
    property('orthoScale', 'Orthographic Scale', {
      help: 'The width of the view in pixels.',
      range: FROM_ONE,
      isOn: ({ props }) => props.type === 'camera' && props.camera.projection === 'orthographic',
    }),
    property('lensShift', 'Lens Shift', {
      help: 'How far from the middle of the picture the lens looks straight ahead, in pixels.',
      isOn: ({ props }) => props.type === 'camera' && props.camera.lensShift !== undefined,
    }),
  ]),
  ...group('focus', 'props.camera.', [
    property('focusDistance', 'Focus Distance', {
      help: 'The distance from the camera at which layers are sharp.',
      range: FROM_ONE,
    }),
  ]),
  ...group('aperture', 'props.camera.', [
    property('fStop', 'F-Stop', {
      help: 'The opening of the lens: smaller numbers blur more.',
      range: { min: 0.1 },
      perPixel: 0.05,
    }),
    property('blades', 'Blades', {
      help: '0 = circular bokeh, 3 or more = a polygon with that many sides',
      range: { min: 0, integer: true },
      perPixel: 0.1,
    }),
    property('apertureRotation', 'Rotation', ANGLE),
    property('apertureRatio', 'Ratio', { range: { min: 0.01 }, perPixel: 0.01 }),
  ]),

  ...group('retime', 'props.media.', [
    property('timeRemap', 'Retime', {
      help: 'The moment of the source that is shown; with keyframes it runs faster, slower or backwards.',
      range: FROM_ZERO,
      unit: 's',
    }),
  ]),
  ...group('opticalFlow', 'props.video.opticalFlow.', [
    property('engine', 'Engine', {
      help: 'How in-between frames are made: faded into each other, or by following motion roughly or in fine detail.',
      reset: null,
    }),
  ]),
  // These belong to its switches; no list shows them.
  ...group('flowSwitches', 'props.video.opticalFlow.', [
    property('enabled', 'Optical Flow'),
    property('motionBlur', 'Motion Blur'),
    property('shutterAngle', 'Shutter Angle', { range: { min: 0, max: 3600 }, unit: '°' }),
    property('blurQuality', 'Blur Quality'),
  ]),
  ...group('stabilization', 'props.video.tracking.stabilize.', [
    property('strength', 'Strength', {
      help: 'How much of the camera’s shaking is taken out.',
      ...PERCENT,
    }),
  ]),
  ...group('sound', 'props.media.', [
    property('volume', 'Volume', {
      help: 'How loud the layer plays, in decibels; 0 leaves it as recorded.',
      ...LEVEL,
    }),
    property('bass', 'Bass', { help: 'Raises or lowers the low tones.', ...LEVEL, reset: null }),
    property('treble', 'Treble', { help: 'Raises or lowers the high tones.', ...LEVEL, reset: null }),
  ]),
]

const MEDIA_ROOT = 'props.media.'
const OF_ANY_MEDIUM = /^props\.(?:audio|video|precomp)\.(?=\w+$)/

const byPath = new Map(LAYER_PROPERTIES.map((known) => [known.path, known]))
const byGroup = new Map<PropertyGroup, LayerProperty[]>()
for (const known of LAYER_PROPERTIES) byGroup.set(known.group, [...(byGroup.get(known.group) ?? []), known])

/** What is known of the property at a path, whichever layer it belongs to. */
export function layerPropertyAt(path: string): LayerProperty | undefined {
  const known = byPath.get(path)
  return known || !path.startsWith('props.') ? known : byPath.get(path.replace(OF_ANY_MEDIUM, MEDIA_ROOT))
}

/** The properties that a layer has of these groups, group by group, at their paths on that layer. */
export function layerPropertiesOf(layer: Layer, ...groups: readonly PropertyGroup[]): LayerProperty[] {
  const shape = shapePropsOf(layer)
  return groups
    .filter((name) => name !== 'transform' || !isConnectorOrHull(layer))
    .flatMap((name) => byGroup.get(name) ?? [])
    .filter((known) => known.isOn?.(layer, shape) ?? true)
    .map((known) => ({ ...known, path: known.path.replace(MEDIA_ROOT, `props.${layer.type}.`) }))
}

/** The members of a shape's record that change its form in one of these ways. */
export function formingMembers(...ways: readonly LayerProperty['forms'][]): (keyof ShapeProps)[] {
  const forming = LAYER_PROPERTIES.filter(({ forms }) => forms && ways.includes(forms))
  return forming.map(({ path }) => path.replace('props.shape.', '') as keyof ShapeProps)
}
