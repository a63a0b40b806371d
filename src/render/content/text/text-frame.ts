import { setTextFrameMeasure } from '../../../document/evaluation/evaluation-context.ts'
import { evaluateLayerValues, shownTextStyle } from '../../../document/layers/layer-values.ts'
import type { Composition } from '../../../document/records/document-types.ts'
import type { Layer } from '../../../document/records/layer-types.ts'
import type { Vec2 } from '../../../document/records/value-types.ts'
import { registerBuiltinFonts } from '../fonts/builtin-fonts.ts'
import { fontChanges } from '../fonts/font-registry.ts'
import { keepFacesDuring } from '../fonts/instanced-faces.ts'
import { lineReach } from './drawn-reach.ts'
import { textLayoutInput } from './layout-input.ts'
import { MAX_LAYOUT, TextGeometry } from './text-geometry.ts'
import { createStyledMeasurer } from './text-measuring.ts'
import type { TextCanvas, TextLayoutInput } from './text-types.ts'

/** Between the letters and the frame, in font sizes. */
const MARGIN = 0.25
const MAX_KEPT = 4000

/** By all that a size depends on. Boxes are asked for at every move of the pointer. */
const sizes = new Map<string, Vec2>()
let measuredWith = -1
let canvas: TextCanvas | null = null

/**
 * Lets the boxes of text layers enclose what is drawn, which documents can't measure themselves. Each thread calls this
 * once.
 */
export function installTextFrames(): void {
  registerBuiltinFonts()
  setTextFrameMeasure(textFrameSize)
}

function textFrameSize(comp: Composition, layer: Layer, t: number): Vec2 | null {
  if (layer.props.type !== 'text') return null
  const textState = shownTextStyle(layer.props.text, t)
  const values = evaluateLayerValues(comp, layer, t)
  const { fill, fillPaint: _fillPaint, strokePaint, ...input } = textLayoutInput({ layer, values, textState }, null)
  const hasStrokes = strokePaint?.type !== 'none'
  const key = JSON.stringify([input, hasStrokes])
  if (fontChanges().all !== measuredWith || sizes.size > MAX_KEPT) sizes.clear()
  let size = sizes.get(key)
  if (size) return size
  canvas ??= new OffscreenCanvas(1, 1).getContext('2d')
  if (!canvas) return null
  size = keepFacesDuring(() => measureFrame(canvas!, { ...input, fill, strokePaint }))
  measuredWith = fontChanges().all
  sizes.set(key, size)
  return size
}

/** The lines with a margin, or more where letters stand out of them. The layer's origin lies in the middle. */
function measureFrame(canvas: TextCanvas, input: TextLayoutInput): Vec2 {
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
  return { x: side(widest, reach.x), y: side(layout.totalHeight, reach.y) }
}
