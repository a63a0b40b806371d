import { evaluateProperty } from '../evaluation/evaluate-property.ts'
import type { LayerValues } from '../evaluation/frame-types.ts'
import { propertyKeyTime } from '../evaluation/modifiers/loop.ts'
import { interpolateKeyframes } from '../evaluation/keyframe-interpolation.ts'
import { strokeStyleAt } from '../evaluation/stroke-style.ts'
import type { Composition } from '../records/document-types.ts'
import type { Layer, ShapeProps, TextProps, VideoProps } from '../records/layer-types.ts'
import type { AnimatedProperty } from '../records/property-types.ts'

/** What a layer's own record holds at one time, for the code that draws its type. */
export function evaluateLayerValues(_comp: Composition, layer: Layer, t: number): LayerValues {
  const { props } = layer
  switch (props.type) {
    case 'shape':
      return shapeValues(props.shape, t)
    case 'connector':
    case 'convexHull':
      return { kind: 'path', ...paintValues(props.shape, t) }
    case 'solid':
      return {
        color: evaluateProperty(props.solid.color, t),
        ...(props.solid.size ? { size: evaluateProperty(props.solid.size, t) } : null),
      }
    case 'text':
      return textValues(props.text, t)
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
  return property ? evaluateProperty(property, t) : fallback
}

function shapeValues(shape: ShapeProps, t: number): LayerValues {
  const values: LayerValues = {
    kind: shape.kind,
    size: evaluateProperty(shape.size, t),
    ...paintValues(shape, t),
    cornerRadius: evaluateProperty(shape.cornerRadius, t),
    points: evaluateProperty(shape.points, t),
    innerRadius: evaluateProperty(shape.innerRadius, t),
    phase: shape.phase ?? 0,
  }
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
    trimStart: numberAt(shape.trimStart, t, 0),
    trimEnd: numberAt(shape.trimEnd, t, 100),
    trimOffset: numberAt(shape.trimOffset, t, 0),
    dash: numberAt(shape.dash, t, 0),
    dashGap: numberAt(shape.dashGap, t, 0),
    dashOffset: numberAt(shape.dashOffset, t, 0),
    taperStart: numberAt(shape.taperStart, t, 0),
    taperEnd: numberAt(shape.taperEnd, t, 0),
    taperStartWidth: numberAt(shape.taperStartWidth, t, 0),
    taperEndWidth: numberAt(shape.taperEndWidth, t, 0),
    taperStartEase: numberAt(shape.taperStartEase, t, 0),
    taperEndEase: numberAt(shape.taperEndEase, t, 0),
    gradientOffset: numberAt(shape.gradientOffset, t, 0),
    strokeCap: cap,
    strokeJoin: join,
    strokePosition: position,
    fillOverStroke: fillOverStroke ? 1 : 0,
  }
}

function videoValues(video: VideoProps, t: number): LayerValues {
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

function textValues(text: TextProps, t: number): LayerValues {
  const values: LayerValues = {
    content: interpolateKeyframes(text.content, propertyKeyTime(text.content, t)),
    fontFamily: text.fontFamily,
    fontSize: evaluateProperty(text.fontSize, t),
    fontWeight: text.fontWeight,
    fontAxes: text.fontAxes,
    lineHeight: text.lineHeight,
    align: text.align,
    italic: text.italic ? 1 : 0,
    fill: evaluateProperty(text.fill, t),
    letterSpacing: evaluateProperty(text.letterSpacing, t),
    verticalAlign: text.verticalAlign ?? 'top',
    strokeOverFill: text.strokeOverFill ? 1 : 0,
  }
  if (text.boxSize) values['boxSize'] = evaluateProperty(text.boxSize, t)
  if (text.styleRuns?.length) values['styleRuns'] = text.styleRuns
  return values
}
