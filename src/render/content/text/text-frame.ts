import {
  setPathLettersTest,
  setTextFrameMeasure,
  type TextFrame,
} from '../../../document/evaluation/evaluation-context.ts'
import { evaluateLayerRenderState } from '../../../document/layers/layer-render-state.ts'
import { evaluateLayerValues, shownTextStyle } from '../../../document/layers/layer-values.ts'
import type { Composition } from '../../../document/records/document-types.ts'
import type { Layer } from '../../../document/records/layer-types.ts'
import type { Vec2 } from '../../../document/records/value-types.ts'
import { registerBuiltinFonts } from '../fonts/builtin-fonts.ts'
import { fontChanges } from '../fonts/font-registry.ts'
import { keepFacesDuring } from '../fonts/instanced-faces.ts'
import { lineReach } from './drawn-reach.ts'
import { textLayoutInput } from './layout-input.ts'
import { nearestOnGuide } from './path-placements.ts'
import { stillTextGeometry } from './still-text.ts'
import { MAX_LAYOUT, TextGeometry } from './text-geometry.ts'
import { createStyledMeasurer } from './text-measuring.ts'
import type { TextCanvas, TextLayoutInput } from './text-types.ts'

/** Between the letters and the frame, in font sizes. */
const MARGIN = 0.25
const MAX_KEPT = 4000

/** By all that a size depends on. Boxes are asked for at every move of the pointer. */
const frames = new Map<string, TextFrame>()
let measuredWith = -1
let canvas: TextCanvas | null = null

interface MeasuredText {
  comp: Composition
  t: number
  fonts: number
  geometry: TextGeometry
}

const textsOnPaths = new WeakMap<Layer, MeasuredText>()

/**
 * Lets the boxes of text layers enclose what is drawn and finds letters on paths, which documents can't measure
 * themselves. Each thread calls this once.
 */
export function installTextFrames(): void {
  registerBuiltinFonts()
  setTextFrameMeasure(textFrame)
  setPathLettersTest(isOnPathLetters)
}

function isOnPathLetters(comp: Composition, layer: Layer, t: number, point: Vec2): boolean | null {
  if (!layer.effects.some(({ effectId, enabled }) => enabled && effectId === 'text-path')) return null
  const geometry = measuredText(comp, layer, t)
  if (!geometry?.guide) return null
  const { distance } = keepFacesDuring(() => nearestOnGuide(geometry, geometry.lineAt(0), geometry.guide!, point))
  return distance <= geometry.layout.heights[0]! / 2
}

function measuredText(comp: Composition, layer: Layer, t: number): TextGeometry | null {
  const fonts = fontChanges().all
  const known = textsOnPaths.get(layer)
  if (known?.comp === comp && known.t === t && known.fonts === fonts) return known.geometry
  canvas ??= new OffscreenCanvas(1, 1).getContext('2d')
  if (!canvas) return null
  const state = evaluateLayerRenderState(comp, layer, t)
  const geometry = keepFacesDuring(() => stillTextGeometry(canvas!, comp, state, t))
  textsOnPaths.set(layer, { comp, t, fonts, geometry })
  return geometry
}

function textFrame(comp: Composition, layer: Layer, t: number): TextFrame | null {
  if (layer.props.type !== 'text') return null
  return frameOfText({
    layer,
    values: evaluateLayerValues(comp, layer, t),
    textState: shownTextStyle(layer.props.text, t),
  })
}

/** Of a text layer that has been evaluated, before any animator. */
export function frameOfText(state: Parameters<typeof textLayoutInput>[0]): TextFrame | null {
  const { fill, fillPaint: _fillPaint, strokePaint, ...input } = textLayoutInput(state, null)
  const hasStrokes = strokePaint?.type !== 'none'
  const key = JSON.stringify([input, hasStrokes])
  if (fontChanges().all !== measuredWith || frames.size > MAX_KEPT) frames.clear()
  let frame = frames.get(key)
  if (frame) return frame
  canvas ??= new OffscreenCanvas(1, 1).getContext('2d')
  if (!canvas) return null
  frame = keepFacesDuring(() => measureFrame(canvas!, { ...input, fill, strokePaint }))
  measuredWith = fontChanges().all
  frames.set(key, frame)
  return frame
}

/** The lines with a margin, or more where letters stand out of them. The layer's origin lies in the middle. */
function measureFrame(canvas: TextCanvas, input: TextLayoutInput): TextFrame {
  const geometry = new TextGeometry(canvas, input)
  const { layout, styles, width, height } = geometry
  const measure = createStyledMeasurer(canvas, styles)
  let widest = 0
  let fontSize = 0
  const reach = { x: 0, y: 0 }
  for (const [index, { text, start }] of layout.lines.entries()) {
    const placed = geometry.lineAt(index)
    const { textX, textW, trailing } = placed.placement
    const drawn = lineReach(geometry, placed)
    widest = Math.max(widest, measure(text || ' ', start) - trailing)
    reach.x = Math.max(reach.x, drawn.left - textX + width / 2, textX + textW + drawn.right - width / 2)
    reach.y = Math.max(reach.y, drawn.above - placed.y + height / 2, placed.y + drawn.below - height / 2)
    for (const { style } of styles.segments(text, start)) fontSize = Math.max(fontSize, style.fontSize)
  }
  const margin = 2 * Math.ceil(MARGIN * fontSize)
  const side = (length: number, needed: number) =>
    Math.min(MAX_LAYOUT, Math.max(2, Math.ceil(length) + margin, 2 * Math.ceil(needed)))
  const size = { x: side(widest, reach.x), y: side(layout.totalHeight, reach.y) }
  return { size, lines: { x: widest, y: layout.totalHeight } }
}
