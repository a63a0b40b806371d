import { evaluateProperty } from '../evaluation/evaluate-property.ts'
import { type EvaluationContext, makeEvaluationContext } from '../evaluation/evaluation-context.ts'
import { interpolateKeyframes } from '../evaluation/keyframe-interpolation.ts'
import { propertyKeyTime } from '../evaluation/modifiers/loop.ts'
import { timeOfSteps } from '../evaluation/open-shutter.ts'
import { dashLengthAt, strokeStyleAt } from '../evaluation/stroke-style.ts'
import type { Composition } from '../records/document-types.ts'
import type { Layer, ShapeProps, TextProps, TextStyleSnapshot, VideoProps } from '../records/layer-types.ts'
import type { AnimatedProperty } from '../records/property-types.ts'
import { styleSnapshotAt } from '../text/style-snapshots.ts'
import { expandTextVariables, mayShowOtherText, textVariableModifiers } from '../text/text-variables.ts'
import { linkedOutline } from './layer-outlines.ts'
import type { LayerValues, PaintValues, ShapeValues, TextValues, VideoValues } from './layer-state.ts'

/** What a layer's own record holds at one time, for the code that draws its type. */
export function evaluateLayerValues(comp: Composition, layer: Layer, t: number): LayerValues {
  const { props } = layer
  const context = makeEvaluationContext(comp)
  switch (props.type) {
    case 'shape':
      return shapeValues(props.shape, t, context)
    case 'connector':
    case 'convexHull': {
      const path = linkedOutline(comp, layer, t)
      return { type: props.type, kind: 'path', ...paintValues(props.shape, t, context), ...(path && { path }) }
    }
    case 'solid':
      return {
        type: 'solid',
        color: evaluateProperty(props.solid.color, t, context),
        ...(props.solid.size && { size: props.solid.size }),
      }
    case 'text':
      return textValues(props.text, t, comp.fps || 30, context)
    case 'image':
      return { type: 'image', assetId: props.image.assetId }
    case 'video':
      return videoValues(props.video, t, context)
    case 'precomp':
      return { type: 'precomp', compId: props.precomp.compId, timeOffset: props.precomp.timeOffset }
    default:
      return { type: props.type }
  }
}

function numberAt(
  property: AnimatedProperty<number> | undefined,
  t: number,
  fallback: number,
  context: EvaluationContext,
): number {
  return property ? evaluateProperty(property, t, context) : fallback
}

function shapeValues(shape: ShapeProps, t: number, context: EvaluationContext): ShapeValues {
  return {
    type: 'shape',
    kind: shape.kind,
    ...paintValues(shape, t, context),
    size: evaluateProperty(shape.size, t, context),
    cornerRadius: evaluateProperty(shape.cornerRadius, t, context),
    points: evaluateProperty(shape.points, t, context),
    innerRadius: evaluateProperty(shape.innerRadius, t, context),
    phase: shape.phase ?? 0,
    ...(shape.kind === 'path' && shape.path && { path: evaluateProperty(shape.path, t, context) }),
  }
}

/** What shapes, connectors and hulls have in common. */
function paintValues(shape: ShapeProps, t: number, context: EvaluationContext): PaintValues {
  const { cap, join, position, fillOverStroke } = strokeStyleAt(shape, t, context)
  return {
    fill: evaluateProperty(shape.fill, t, context),
    stroke: evaluateProperty(shape.stroke, t, context),
    strokeWidth: evaluateProperty(shape.strokeWidth, t, context),
    trimStart: evaluateProperty(shape.trimStart, t, context),
    trimEnd: evaluateProperty(shape.trimEnd, t, context),
    trimOffset: evaluateProperty(shape.trimOffset, t, context),
    dash: dashLengthAt(shape, t, context),
    dashGap: evaluateProperty(shape.dashGap, t, context),
    dashOffset: evaluateProperty(shape.dashOffset, t, context),
    taperStart: evaluateProperty(shape.taperStart, t, context),
    taperEnd: evaluateProperty(shape.taperEnd, t, context),
    taperStartWidth: evaluateProperty(shape.taperStartWidth, t, context),
    taperEndWidth: evaluateProperty(shape.taperEndWidth, t, context),
    taperStartEase: evaluateProperty(shape.taperStartEase, t, context),
    taperEndEase: evaluateProperty(shape.taperEndEase, t, context),
    gradientOffset: evaluateProperty(shape.gradientOffset, t, context),
    strokeCap: cap,
    strokeJoin: join,
    strokePosition: position,
    fillOverStroke: fillOverStroke ? 1 : 0,
  }
}

function videoValues(video: VideoProps, t: number, context: EvaluationContext): VideoValues {
  const flow = video.opticalFlow
  return {
    type: 'video',
    assetId: video.assetId,
    startTime: video.startTime,
    opticalFlowEnabled: numberAt(flow?.enabled, t, 0, context),
    opticalFlowEngine: numberAt(flow?.engine, t, 1, context),
    opticalFlowMotionBlur: numberAt(flow?.motionBlur, t, 0, context),
    opticalFlowShutterAngle: numberAt(flow?.shutterAngle, t, 180, context),
    opticalFlowBlurQuality: numberAt(flow?.blurQuality, t, 4, context),
  }
}

/** The style of its own that a keyed text shows at a time; null when the layer's counts. */
export function shownTextStyle(text: TextProps, t: number): TextStyleSnapshot | null {
  return styleSnapshotAt(text, propertyKeyTime(text.content, t))
}

const STYLE_PROPERTIES = ['fontSize', 'fill', 'letterSpacing'] as const
type StyleProperty = (typeof STYLE_PROPERTIES)[number]

/** The last one of each property, for whoever compares identities while it is evaluated. */
const styledProperties = new WeakMap<AnimatedProperty, AnimatedProperty>()

/** A text's property at a time. Unless it has keys itself, its modifiers start from the style of the shown text. */
function shownStyleProperty<Name extends StyleProperty>(text: TextProps, name: Name, t: number): TextProps[Name] {
  const property: AnimatedProperty = text[name]
  const style = text.styleStates && property.keyframes.length === 0 ? shownTextStyle(text, t) : null
  if (!style) return text[name]
  const last = styledProperties.get(property)
  const styled = last?.value === style[name] ? last : { ...property, value: style[name] }
  styledProperties.set(property, styled)
  return styled as TextProps[Name]
}

function styledTextAt({ props }: Layer, path: string) {
  const text = props.type === 'text' && props.text.styleStates ? props.text : null
  const name = STYLE_PROPERTIES.find((each) => path === `props.text.${each}`)
  return text && name ? { text, name } : null
}

/** Whether the keys of a text have values of their own for a property, which count unless it is keyed itself. */
export function isStyledByText(layer: Layer, path: string): boolean {
  return styledTextAt(layer, path) !== null
}

/** Any property of a layer at a time, as `shownStyleProperty` has it. */
export function shownProperty(layer: Layer, path: string, property: AnimatedProperty, t: number): AnimatedProperty {
  const styled = styledTextAt(layer, path)
  return styled ? shownStyleProperty(styled.text, styled.name, t) : property
}

/** Where a keyed text has a style of its own, that counts before the layer's, but for what is itself keyed. */
function textValues(text: TextProps, t: number, fps: number, context: EvaluationContext): TextValues {
  const keyTime = propertyKeyTime(text.content, t)
  const style = shownTextStyle(text, t)
  const own = style ?? text
  const values: TextValues = {
    type: 'text',
    content: interpolateKeyframes(text.content, keyTime),
    fontFamily: style?.fontFamily ?? text.fontFamily,
    fontSize: evaluateProperty(shownStyleProperty(text, 'fontSize', t), t, context),
    fontWeight: style?.fontWeight ?? text.fontWeight,
    fontAxes: style?.fontAxes ?? text.fontAxes,
    lineHeight: style?.lineHeight ?? text.lineHeight,
    align: style?.align ?? text.align,
    italic: own.italic ? 1 : 0,
    fill: evaluateProperty(shownStyleProperty(text, 'fill', t), t, context),
    letterSpacing: evaluateProperty(shownStyleProperty(text, 'letterSpacing', t), t, context),
    verticalAlign: own.verticalAlign ?? 'top',
    strokeOverFill: own.strokeOverFill ? 1 : 0,
  }
  if (text.boxSize) values.boxSize = evaluateProperty(text.boxSize, t, context)
  let { styleRuns } = own
  const variables = textVariableModifiers(text.content)
  if (mayShowOtherText(values.content, variables)) {
    // Motion blur would show several numbers over each other.
    const frameTime = propertyKeyTime(text.content, timeOfSteps(t))
    const expanded = expandTextVariables(values.content, styleRuns, variables, frameTime, fps)
    values.content = expanded.text
    values.textVarMap = expanded.map
    styleRuns = expanded.styleRuns
  }
  if (styleRuns?.length) values.styleRuns = styleRuns
  return values
}
