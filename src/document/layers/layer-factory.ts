/*
 * Builds new projects, compositions and layers with all their starting values. `createLayer` fills
 * in what the layer types share and takes the rest from a table with one builder per type. The
 * builders wrap plain values as properties without keyframes and copy colours and paints, so a new
 * layer shares none of them with the options or with other layers. Nothing is inserted anywhere: a
 * new layer belongs to no composition until the caller adds it.
 */
import { generateId } from '../../base/ids.ts'
import { themeTokenRgb } from '../color/theme-tokens.ts'
import { nearestFrameEnd } from '../evaluation/frame-index.ts'
import { defaultCameraZoom } from '../geometry/camera-projection.ts'
import type { Asset, Composition, Project } from '../records/document-types.ts'
import type {
  CameraProps,
  EffectInstance,
  FontAxes,
  Layer,
  LayerProps,
  LayerType,
  MediaAudioProps,
  OpticalFlowProps,
  ShapeKind,
  ShapeProps,
  TextAlign,
  TextProps,
  Transform,
  VerticalAlign,
} from '../records/layer-types.ts'
import { DEFAULT_NEW_COMPOSITION, newDocumentLayerColor } from '../records/new-document-defaults.ts'
import type { AnimatedProperty } from '../records/property-types.ts'
import type { Color, Paint, PathValue, PropertyValue, Vec2 } from '../records/value-types.ts'

/**
 * Whatever is left out takes the value set in `newTextProps`.
 */
export interface NewLayerTextStyle {
  fontFamily?: string
  fontSize?: number
  fontWeight?: number
  fontAxes?: FontAxes
  italic?: boolean
  letterSpacing?: number
  lineHeight?: number
  align?: TextAlign
  verticalAlign?: VerticalAlign
  strokeOverFill?: boolean
}

/**
 * Each layer type reads the options that concern it and ignores the others, so a caller can pass
 * the same set for every type.
 */
export interface NewLayerOptions {
  name?: string
  shapeKind?: ShapeKind
  adjustment?: boolean
  nullLayer?: boolean
  /**
   * Has no effect on nulls and adjustment layers, whose size is fixed.
   */
  shapeSize?: Vec2
  defaultFill?: Color
  defaultStroke?: Color
  defaultStrokeWidth?: number
  defaultFillPaint?: Paint
  defaultStrokePaint?: Paint
  defaultTextStyle?: NewLayerTextStyle
  assetId?: string
  /**
   * In seconds, read only for video and audio. Zero counts as unknown.
   */
  assetDuration?: number
  compId?: string
}

/**
 * Keeps the value by reference, so a colour or point that others also hold must be copied before
 * it is passed in.
 */
export function staticProperty<T extends PropertyValue>(value: T): AnimatedProperty<T> {
  return { value, keyframes: [] }
}

/**
 * One argument serves for both axes: `vec2(100)` is (100, 100).
 */
export function vec2(x: number, y = x): Vec2 {
  return { x, y }
}

export function emptyPath(): PathValue {
  return { closed: false, vertices: [] }
}

export function defaultTransform(position: Vec2): Transform {
  return {
    position: staticProperty({ ...position }),
    scale: staticProperty(vec2(100)),
    rotation: staticProperty(0),
    opacity: staticProperty(100),
    anchor: staticProperty(vec2(0)),
  }
}

export function mediaAudioProps(): MediaAudioProps {
  return { volume: staticProperty(0), bass: staticProperty(0), treble: staticProperty(0) }
}

/**
 * The focus distance starts equal to the zoom, and `defaultCameraTransform` sets the camera back
 * by that same distance. The plane z = 0 is therefore in focus as soon as depth of field is turned
 * on.
 */
export function defaultCameraProps(width: number): CameraProps {
  const zoom = defaultCameraZoom(width)
  return {
    projection: 'perspective',
    zoom: staticProperty(zoom),
    orthoScale: staticProperty(width),
    depthOfField: false,
    focusLayerId: null,
    focusDistance: staticProperty(zoom),
    fStop: staticProperty(2.8),
    blades: { ...staticProperty(0), holdOnly: true },
    apertureRotation: staticProperty(0),
    apertureRatio: staticProperty(1),
  }
}

/**
 * Must use the same zoom as `defaultCameraProps`, or the composition would no longer fill the
 * view. A composition of 1920 by 1080 puts the camera at x 960, y 540 and z about -2666.67.
 */
export function defaultCameraTransform(comp: Pick<Composition, 'width' | 'height'>): Transform {
  return {
    position: staticProperty({ x: comp.width / 2, y: comp.height / 2, z: -defaultCameraZoom(comp.width) }),
    scale: staticProperty({ x: 100, y: 100, z: 100 }),
    rotation: staticProperty(0),
    opacity: staticProperty(100),
    anchor: staticProperty({ x: 0, y: 0, z: 0 }),
    orientation: staticProperty({ x: 0, y: 0, z: 0 }),
    xRotation: staticProperty(0),
    yRotation: staticProperty(0),
  }
}

/**
 * Starts with an open path without vertices. `mode` and `inverted` are choices written as numbers,
 * so they are held and never take values in between.
 */
export function createMaskEffect(): EffectInstance {
  return {
    id: generateId('fx'),
    effectId: 'mask',
    enabled: true,
    params: {
      path: staticProperty(emptyPath()),
      mode: heldNumber(0),
      feather: staticProperty(0),
      opacity: staticProperty(100),
      expansion: staticProperty(0),
      inverted: heldNumber(0),
    },
  }
}

/** The trim, dash, taper and gradient members that every stroked outline has. */
function strokeDetailProps() {
  // Built anew on each call, so that no two layers share a property object. Trim from 0 to 100
  // leaves the outline whole.
  return {
    trimStart: staticProperty(0),
    trimEnd: staticProperty(100),
    trimOffset: staticProperty(0),
    gradientOffset: staticProperty(0),
    dash: staticProperty(0),
    dashGap: staticProperty(0),
    dashOffset: staticProperty(0),
    taperStart: staticProperty(0),
    taperEnd: staticProperty(0),
    taperStartWidth: staticProperty(0),
    taperEndWidth: staticProperty(0),
    taperStartEase: staticProperty(0),
    taperEndEase: staticProperty(0),
  }
}

/**
 * Shared by the whole module, so it is spread into a new object at each use.
 */
const WHITE: Color = { r: 1, g: 1, b: 1, a: 1 }

/**
 * Ordinary shapes leave in the last branch with the user's paints. Nulls and adjustment layers go
 * on to the end, where the stroke is reset, and so never receive `fillPaint` or `strokePaint`.
 */
function newShapeProps(comp: Composition, options: NewLayerOptions): ShapeProps {
  const kind = options.shapeKind ?? 'rectangle'
  const props: ShapeProps = {
    kind,
    size: staticProperty({ ...(options.shapeSize ?? vec2(400)) }),
    fill: staticProperty({ ...(options.defaultFill ?? newDocumentLayerColor('shapeFill')) }),
    stroke: staticProperty({ ...(options.defaultStroke ?? newDocumentLayerColor('shapeStroke')) }),
    strokeWidth: staticProperty(options.defaultStrokeWidth ?? 0),
    cornerRadius: staticProperty(0),
    points: staticProperty(5),
    innerRadius: staticProperty(0.5),
    ...strokeDetailProps(),
  }
  // Only path shapes have this member; for other kinds it is absent, not empty.
  if (kind === 'path') props.path = staticProperty(emptyPath())
  // Tested before `adjustment`, as in `defaultLayerName`, so that props and name agree if both are
  // set. Alpha 0 keeps the fill from showing.
  if (options.nullLayer) {
    props.size = staticProperty(vec2(100))
    props.fill = staticProperty({ r: 1, g: 0, b: 0, a: 0 })
  } else if (options.adjustment) {
    // Covers the composition as it is now; a later change of its size does not reach this value.
    props.size = staticProperty(vec2(comp.width, comp.height))
    props.fill = staticProperty({ ...WHITE })
  } else {
    // A deep copy, because a paint can hold nested objects that a shallow one would go on sharing.
    if (options.defaultFillPaint) props.fillPaint = structuredClone(options.defaultFillPaint)
    if (options.defaultStrokePaint) props.strokePaint = structuredClone(options.defaultStrokePaint)
    return props
  }
  props.stroke = staticProperty({ ...WHITE })
  props.strokeWidth = staticProperty(0)
  return props
}

/**
 * Shared by connectors and convex hulls. `layerIds` starts empty, so the caller has to name the
 * layers to be linked. The fill colour is set, but the paint of type `none` keeps it from being
 * drawn.
 */
function newLinkedOutlineProps(options: NewLayerOptions): ShapeProps {
  // Used only above 0.01. A default of 0, usual for shapes, would leave a connector invisible, so
  // it becomes 15, as does a missing width.
  const width = options.defaultStrokeWidth
  return {
    kind: 'path',
    layerIds: [],
    size: staticProperty(vec2(100)),
    cornerRadius: staticProperty(0),
    points: staticProperty(5),
    innerRadius: staticProperty(0.5),
    phase: 0,
    fill: staticProperty({ ...(options.defaultFill ?? newDocumentLayerColor('shapeFill')) }),
    stroke: staticProperty({ ...(options.defaultStroke ?? newDocumentLayerColor('shapeStroke')) }),
    strokeWidth: staticProperty(width !== undefined && width > 0.01 ? width : 15),
    ...strokeDetailProps(),
    fillPaint: { type: 'none' },
    ...(options.defaultStrokePaint && { strokePaint: structuredClone(options.defaultStrokePaint) }),
  }
}

function newTextProps(options: NewLayerOptions): TextProps {
  const style = options.defaultTextStyle ?? {}
  const strokePaint = options.defaultStrokePaint
  // Optional members are left out when unset rather than stored as false or undefined. A stroke
  // paint of type `path` is dropped, although shapes and connectors accept it.
  return {
    content: staticProperty(''),
    fontFamily: style.fontFamily ?? 'Inter',
    fontSize: staticProperty(style.fontSize ?? 96),
    fontWeight: style.fontWeight ?? 600,
    ...(style.fontAxes && { fontAxes: { ...style.fontAxes } }),
    ...(style.italic && { italic: true }),
    fill: staticProperty({ ...(options.defaultFill ?? newDocumentLayerColor('textFill')) }),
    ...(options.defaultFillPaint && { fillPaint: structuredClone(options.defaultFillPaint) }),
    ...(strokePaint && strokePaint.type !== 'path' && { strokePaint: structuredClone(strokePaint) }),
    letterSpacing: staticProperty(style.letterSpacing ?? 0),
    lineHeight: style.lineHeight ?? 1.2,
    align: style.align ?? 'center',
    ...(style.verticalAlign && { verticalAlign: style.verticalAlign }),
    ...(style.strokeOverFill && { strokeOverFill: true }),
  }
}

/** It steps from key to key. */
export function heldNumber(value: number): AnimatedProperty<number> {
  return { ...staticProperty(value), holdOnly: true }
}

/**
 * Off at first. All members but `shutterAngle` are switches or steps, so they are held between
 * keys.
 */
export function newOpticalFlow(): OpticalFlowProps {
  return {
    enabled: heldNumber(0),
    engine: heldNumber(1),
    motionBlur: heldNumber(0),
    shutterAngle: staticProperty(180),
    blurQuality: heldNumber(4),
  }
}

function newVideoProps(assetId: string): Extract<LayerProps, { type: 'video' }> {
  return {
    type: 'video',
    video: {
      assetId,
      startTime: 0,
      muted: true,
      opticalFlow: newOpticalFlow(),
      ...mediaAudioProps(),
    },
  }
}

/**
 * The mapped type asks for a builder for every `LayerType`, so a new type does not compile until
 * it has one here. Each builder must return props whose `type` equals its key; the compiler checks
 * only that they are some valid `LayerProps`.
 */
const PROPS_OF_TYPE: { [Type in LayerType]: (comp: Composition, options: NewLayerOptions) => LayerProps } = {
  shape: (comp, options) => ({ type: 'shape', shape: newShapeProps(comp, options) }),
  connector: (_, options) => ({ type: 'connector', shape: newLinkedOutlineProps(options) }),
  convexHull: (_, options) => ({ type: 'convexHull', shape: newLinkedOutlineProps(options) }),
  solid: (_, options) => ({
    type: 'solid',
    solid: {
      color: staticProperty({ ...(options.defaultFill ?? newDocumentLayerColor('solidColor')) }),
      ...(options.defaultFillPaint && { colorPaint: structuredClone(options.defaultFillPaint) }),
    },
  }),
  text: (_, options) => ({ type: 'text', text: newTextProps(options) }),
  image: (_, options) => ({ type: 'image', image: { assetId: options.assetId ?? '' } }),
  video: (_, options) => newVideoProps(options.assetId ?? ''),
  precomp: (_, options) => ({
    type: 'precomp',
    precomp: { compId: options.compId ?? '', timeOffset: 0, ...mediaAudioProps() },
  }),
  audio: (_, options) => ({
    type: 'audio',
    audio: { assetId: options.assetId ?? '', startTime: 0, ...mediaAudioProps() },
  }),
  camera: (comp) => ({ type: 'camera', camera: defaultCameraProps(comp.width) }),
}

/** In the order in which they are offered. */
export const LAYER_TYPE_NAMES: Readonly<Record<LayerType, string>> = {
  shape: 'Shape',
  solid: 'Solid',
  text: 'Text',
  image: 'Image',
  video: 'Video',
  precomp: 'Precomp',
  audio: 'Audio',
  camera: 'Camera',
  connector: 'Connector',
  convexHull: 'Convex Hull',
}

/**
 * `Object.hasOwn` looks at the table's own keys, so inherited names such as `toString` are
 * refused, which the `in` operator would let through.
 */
export function isLayerType(name: unknown): name is LayerType {
  return typeof name === 'string' && Object.hasOwn(LAYER_TYPE_NAMES, name)
}

/**
 * Only shapes have names that depend on the options. `rectangle` becomes `Rectangle`; letters
 * after the first stay as they are.
 */
function defaultLayerName(type: LayerType, options: NewLayerOptions): string {
  if (type !== 'shape') return LAYER_TYPE_NAMES[type]
  if (options.nullLayer) return 'Null'
  if (options.adjustment) return 'Adjustment Layer'
  const kind = options.shapeKind ?? 'rectangle'
  return kind.charAt(0).toUpperCase() + kind.slice(1)
}

/**
 * Pictures last whole frames of the composition: with a fraction more, a film at 29.97 fps would flash for a frame behind
 * a title that begins where it seems to end.
 */
function mediumLength(type: LayerType, duration: number | undefined, { fps }: Composition): number | undefined {
  // At least one frame, so a very short film at 25 fps still lasts 0.04 seconds. Audio keeps its
  // exact length, and an unknown or zero duration passes through for `createLayer` to replace.
  return duration && type === 'video' ? Math.max(1 / fps, nearestFrameEnd(duration, fps)) : duration
}

/** A new layer in the middle of the composition, as long as the composition or its medium. */
export function createLayer(type: LayerType, comp: Composition, options: NewLayerOptions = {}): Layer {
  // A path layer sits at (0, 0) with its anchor there too, so its vertices can be written in
  // composition pixels. Other shapes are centred.
  const isPath = type === 'shape' && options.shapeKind === 'path'
  const hasMedium = type === 'video' || type === 'audio'
  // The out point falls through to the composition's duration for types without a medium and for
  // media of unknown or zero length. The type-specific members at the end are absent on other
  // types, not false.
  return {
    id: generateId('layer'),
    name: options.name ?? defaultLayerName(type, options),
    type,
    inPoint: 0,
    outPoint: (hasMedium && mediumLength(type, options.assetDuration, comp)) || comp.duration,
    visible: true,
    locked: false,
    solo: false,
    blendMode: 'normal',
    parentId: null,
    motionBlur: false,
    transform:
      type === 'camera'
        ? defaultCameraTransform(comp)
        : defaultTransform(isPath ? vec2(0) : vec2(comp.width / 2, comp.height / 2)),
    effects: [],
    props: PROPS_OF_TYPE[type](comp, options),
    ...(type === 'camera' && { threeD: true }),
    ...(type === 'precomp' && { continuousRaster: false }),
    ...(type === 'shape' && {
      adjustment: options.adjustment === true,
      bornAdjustment: options.adjustment === true,
      isNull: options.nullLayer === true,
    }),
  }
}

export type NewCompositionSettings = Partial<
  Pick<Composition, 'name' | 'width' | 'height' | 'fps' | 'duration' | 'bgColor' | 'motionBlur'>
>

/** The colour of the interface's panels, so that an empty composition lies quietly in its viewport. */
export function defaultBackgroundColor(): Color {
  // Read at each call and not once at load, so it follows the current theme. The result is a plain
  // colour, so existing compositions keep theirs when the theme changes.
  return { ...themeTokenRgb('--panel'), a: 1 }
}

/**
 * `??` replaces only null and undefined, so a 0 or an empty name given on purpose is kept.
 * `bgColor` and `motionBlur` are taken over as passed, not copied.
 */
export function createComposition(settings: NewCompositionSettings = {}): Composition {
  return {
    id: generateId('comp'),
    name: settings.name ?? DEFAULT_NEW_COMPOSITION.name,
    width: settings.width ?? DEFAULT_NEW_COMPOSITION.width,
    height: settings.height ?? DEFAULT_NEW_COMPOSITION.height,
    fps: settings.fps ?? DEFAULT_NEW_COMPOSITION.fps,
    duration: settings.duration ?? DEFAULT_NEW_COMPOSITION.duration,
    bgColor: settings.bgColor ?? defaultBackgroundColor(),
    motionBlur: settings.motionBlur ?? { enabled: true, shutterAngle: 180, shutterPhase: 0, samples: 16 },
    layers: [],
  }
}

export const DEFAULT_PROJECT_NAME = 'Untitled Project'

/**
 * The composition comes first because the project needs its id: `activeCompId` must name one of
 * `compositions`.
 */
export function createProject(): Project {
  const comp = createComposition(DEFAULT_NEW_COMPOSITION)
  const assets: Asset[] = []
  return { id: generateId('proj'), name: DEFAULT_PROJECT_NAME, compositions: [comp], assets, activeCompId: comp.id }
}
