/*
 * Collects the values that drawing a layer needs at one time, with a different set of keys for
 * each layer type. Shapes, connectors and hulls share one set of paint values, to which shapes add
 * their geometry and the linked types an outline. Text is the involved case: a style stored for
 * the current key is weighed against the layer's own properties, and variables are then expanded
 * in the finished content. Types without a case of their own give an empty record.
 */
import { evaluateProperty } from '../evaluation/evaluate-property.ts'
import type { LayerValues } from '../evaluation/frame-types.ts'
import { propertyKeyTime } from '../evaluation/modifiers/loop.ts'
import { interpolateKeyframes } from '../evaluation/keyframe-interpolation.ts'
import { strokeStyleAt } from '../evaluation/stroke-style.ts'
import { linkedOutline } from '../paths/layer-outlines.ts'
import type { Composition } from '../records/document-types.ts'
import type { Layer, ShapeProps, TextProps, TextStyleSnapshot, VideoProps } from '../records/layer-types.ts'
import type { AnimatedProperty } from '../records/property-types.ts'
import type { PropertyValue } from '../records/value-types.ts'
import { styleSnapshotAt } from '../text/style-snapshots.ts'
import { expandTextVariables, textVariableModifiers } from '../text/text-variables.ts'

/** What a layer's own record holds at one time, for the code that draws its type. */
export function evaluateLayerValues(comp: Composition, layer: Layer, t: number): LayerValues {
  const { props } = layer
  switch (props.type) {
    case 'shape':
      return shapeValues(props.shape, t)
    case 'connector':
    case 'convexHull': {
      // The outline depends on the composition and not just on this layer. Without one, the path
      // key is left out instead of being set to undefined.
      const path = linkedOutline(comp, layer, t)
      return { kind: 'path', ...paintValues(props.shape, t), ...(path && { path }) }
    }
    case 'solid':
      return {
        color: evaluateProperty(props.solid.color, t),
        ...(props.solid.size && { size: props.solid.size }),
      }
    case 'text':
      // A frame rate of 0 or none becomes 30, so that expanding text variables always gets a
      // usable rate.
      return textValues(props.text, t, comp.fps || 30)
    case 'image':
      return { assetId: props.image.assetId }
    case 'video':
      return videoValues(props.video, t)
    case 'precomp':
      return { compId: props.precomp.compId, timeOffset: props.precomp.timeOffset }
    default:
      return {}
  }
}

function numberAt(property: AnimatedProperty<number> | undefined, t: number, fallback: number): number {
  // The fallback counts only when the property is missing; one that evaluates to 0 stays 0.
  return property ? evaluateProperty(property, t) : fallback
}

function shapeValues(shape: ShapeProps, t: number): LayerValues {
  const values = paintValues(shape, t)
  // paintValues makes a new object on each call, so adding keys here changes nothing that is
  // shared.
  values['kind'] = shape.kind
  values['size'] = evaluateProperty(shape.size, t)
  values['cornerRadius'] = evaluateProperty(shape.cornerRadius, t)
  values['points'] = evaluateProperty(shape.points, t)
  values['innerRadius'] = evaluateProperty(shape.innerRadius, t)
  values['phase'] = shape.phase ?? 0
  // Both tests are needed: a shape of another kind may still hold a path, which must not reach the
  // drawing code.
  if (shape.kind === 'path' && shape.path) values['path'] = evaluateProperty(shape.path, t)
  return values
}

/** What shapes, connectors and hulls have in common. */
function paintValues(shape: ShapeProps, t: number): LayerValues {
  const { cap, join, position, fillOverStroke } = strokeStyleAt(shape, t)
  return {
    fill: evaluateProperty(shape.fill, t),
    stroke: evaluateProperty(shape.stroke, t),
    strokeWidth: evaluateProperty(shape.strokeWidth, t),
    trimStart: evaluateProperty(shape.trimStart, t),
    trimEnd: evaluateProperty(shape.trimEnd, t),
    trimOffset: evaluateProperty(shape.trimOffset, t),
    dash: evaluateProperty(shape.dash, t),
    dashGap: evaluateProperty(shape.dashGap, t),
    dashOffset: evaluateProperty(shape.dashOffset, t),
    taperStart: evaluateProperty(shape.taperStart, t),
    taperEnd: evaluateProperty(shape.taperEnd, t),
    taperStartWidth: evaluateProperty(shape.taperStartWidth, t),
    taperEndWidth: evaluateProperty(shape.taperEndWidth, t),
    taperStartEase: evaluateProperty(shape.taperStartEase, t),
    taperEndEase: evaluateProperty(shape.taperEndEase, t),
    gradientOffset: evaluateProperty(shape.gradientOffset, t),
    strokeCap: cap,
    strokeJoin: join,
    strokePosition: position,
    fillOverStroke: fillOverStroke ? 1 : 0,
  }
}

function videoValues(video: VideoProps, t: number): LayerValues {
  // A video without these settings gets the fallbacks below: off, engine 1, no motion blur, a
  // shutter angle of 180 and a blur quality of 4.
  const flow = video.opticalFlow
  return {
    assetId: video.assetId,
    startTime: video.startTime,
    opticalFlowEnabled: numberAt(flow?.enabled, t, 0),
    opticalFlowEngine: numberAt(flow?.engine, t, 1),
    opticalFlowMotionBlur: numberAt(flow?.motionBlur, t, 0),
    opticalFlowShutterAngle: numberAt(flow?.shutterAngle, t, 180),
    opticalFlowBlurQuality: numberAt(flow?.blurQuality, t, 4),
  }
}

/** The style of its own that a keyed text shows at a time; null when the layer's counts. */
export function shownTextStyle(text: TextProps, t: number): TextStyleSnapshot | null {
  // The style is looked up at the content's key time, not at t, because the content's modifiers
  // can map t to another time.
  return styleSnapshotAt(text, propertyKeyTime(text.content, t))
}

/** Where a keyed text has a style of its own, that counts before the layer's, but for what is itself keyed. */
function textValues(text: TextProps, t: number, fps: number): LayerValues {
  // Content, style and variables must all use this same time, or a text could appear in the style
  // of another key.
  const keyTime = propertyKeyTime(text.content, t)
  const style = shownTextStyle(text, t)
  // Fields read from here come from one source as a whole: a key's style without italic gives 0
  // even if the layer is italic. Fields written with ?? fall back to the layer one by one.
  const own = style ?? text
  // Keyframes win over the key's style. With a font size of 40 on the layer and 60 in the style,
  // the result is 60 while the size has no keyframes, and the animated size once it has some.
  // Modifiers alone do not outrank the style.
  const valueOf = <T extends PropertyValue>(property: AnimatedProperty<T>, styled: T | undefined) =>
    property.keyframes.length > 0 || styled === undefined ? evaluateProperty(property, t) : styled
  const values: LayerValues = {
    content: interpolateKeyframes(text.content, keyTime),
    fontFamily: style?.fontFamily ?? text.fontFamily,
    fontSize: valueOf(text.fontSize, style?.fontSize),
    fontWeight: style?.fontWeight ?? text.fontWeight,
    fontAxes: style?.fontAxes ?? text.fontAxes,
    lineHeight: style?.lineHeight ?? text.lineHeight,
    align: style?.align ?? text.align,
    italic: own.italic ? 1 : 0,
    fill: valueOf(text.fill, style?.fill),
    letterSpacing: valueOf(text.letterSpacing, style?.letterSpacing),
    verticalAlign: own.verticalAlign ?? 'top',
    strokeOverFill: own.strokeOverFill ? 1 : 0,
  }
  if (text.boxSize) values['boxSize'] = evaluateProperty(text.boxSize, t)
  let { styleRuns } = own
  const variables = textVariableModifiers(text.content)
  if (variables.length > 0 && typeof values['content'] === 'string') {
    // Expanding can change the length of the text, so the style runs that go on from here are
    // those returned with the new text, not the old ones.
    const expanded = expandTextVariables(values['content'], styleRuns, variables, keyTime, fps)
    values['content'] = expanded.text
    values['textVarMap'] = expanded.map
    styleRuns = expanded.styleRuns
  }
  // An empty list of runs is left out, like a missing one.
  if (styleRuns?.length) values['styleRuns'] = styleRuns
  return values
}
