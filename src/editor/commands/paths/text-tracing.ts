import { outlinesSeenFrom } from '../../../document/layers/layer-outlines.ts'
import { evaluateLayerRenderState } from '../../../document/layers/layer-render-state.ts'
import { IDENTITY_AFFINE } from '../../../document/geometry/affine-2d.ts'
import type { Bounds } from '../../../document/geometry/bounds.ts'
import { type AlphaField, normalizeAlphaField, traceAlphaContours } from '../../../document/paths/alpha-contours.ts'
import { countPathVertices, rebuildPath } from '../../../document/paths/path-model.ts'
import { fitBezierToPolyline } from '../../../document/paths/polyline-fitting.ts'
import type { Composition } from '../../../document/records/document-types.ts'
import type { Mat4 } from '../../../document/records/geometry-types.ts'
import type { Layer, StyleRun } from '../../../document/records/layer-types.ts'
import type { Contour, PathValue } from '../../../document/records/value-types.ts'
import { styleAtIndex } from '../../../document/text/style-runs.ts'
import { registerBuiltinFonts } from '../../../render/content/fonts/builtin-fonts.ts'
import { subscribeFontRegistry } from '../../../render/content/fonts/font-registry.ts'
import { pendingFaceAnswers } from '../../../render/content/fonts/instanced-faces.ts'
import { resetCanvas } from '../../../render/content/raster/raster-canvas.ts'
import { applyTextAnimators } from '../../../render/content/text/animators/apply-text-animators.ts'
import { drawTextLayout } from '../../../render/content/text/draw-text-layout.ts'
import { textLayoutInput } from '../../../render/content/text/layout-input.ts'
import { TextGeometry } from '../../../render/content/text/text-geometry.ts'
import type { TextLayoutInput } from '../../../render/content/text/text-types.ts'
import {
  defaultShapePaint,
  opacitySnapshot,
  layerToCompMatrix,
  placePaint,
  type StaticPathPaint,
  transformPath,
} from '../../state/layers/layer-paths.ts'
import { type ProgressReporter, showCommandResult } from './progress-task.ts'
import { inReadingOrder } from './reading-order.ts'

interface TracedText {
  /** In pixels of the composition, or of the layer's plane. */
  path: PathValue
  paint: StaticPathPaint
  plane?: Mat4
  points: number
  /** Pixels that were traced for each pixel of the layer. */
  scale: number
}

const WHITE = { r: 1, g: 1, b: 1, a: 1 }
const CLOSED: PathValue = { closed: true, vertices: [] }
const MAX_SCALE = 4
const MAX_PIXELS = 12_000_000
const MAX_SIDE = 16384
const FONT_ROUNDS = 10
const FONT_WAIT_MS = 1000

/**
 * The outline of a text as it looks at a time, painted as its first letter is. Null after having told the user why there
 * is none.
 */
export async function traceTextLayer(
  comp: Composition,
  layer: Layer,
  time: number,
  reporter: ProgressReporter,
): Promise<TracedText | null> {
  return (await traceText(comp, layer, time, reporter, ([first]) => [{ ...first!, hidden: [] }]))?.[0] ?? null
}

/** The same, with an outline for all letters of each colour and stroke. */
export async function traceTextByPaint(
  comp: Composition,
  layer: Layer,
  time: number,
  reporter: ProgressReporter,
): Promise<TracedText[] | null> {
  return traceText(comp, layer, time, reporter, (paints) => paints)
}

async function traceText(
  comp: Composition,
  layer: Layer,
  time: number,
  reporter: ProgressReporter,
  choose: (paints: LetterPaint[]) => LetterPaint[],
): Promise<TracedText[] | null> {
  const name = `"${layer.name}"`
  const { input, paints } = plainWhiteText(comp, layer, time)
  if (!input.content) {
    showCommandResult(`${name} is empty at the current frame`, 'error')
    return null
  }
  reporter.report(0.05, `Waiting for fonts, ${name}`)
  await loadFonts(input)
  const { matrix, plane } = layerToCompMatrix(comp, layer, time)
  const traced: TracedText[] = []
  const chosen = choose(paints)
  for (const [index, { paint, hidden }] of chosen.entries()) {
    const part = reporter.slice(0.15 + (0.85 * index) / chosen.length, 0.15 + (0.85 * (index + 1)) / chosen.length)
    await part.step(0, `Rasterizing ${name}`)
    const raster = await rasterize({ ...input, styleRuns: [...(input.styleRuns ?? []), ...hidden] })
    if (!raster) {
      showCommandResult(`Could not rasterize ${name} for tracing`, 'error')
      return null
    }
    await part.step(0.2, `Tracing ${name}`)
    const outline = await fitTracedContours(raster, part.slice(0.2, 1))
    if (!outline) continue
    const path = transformPath(outline, matrix)
    const placed = { ...placePaint(paint, contentBox(input), matrix), ...opacitySnapshot(comp, layer, time) }
    traced.push({
      ...{ path, paint: placed, ...(plane && { plane }) },
      ...{ points: countPathVertices(path), scale: raster.scale },
    })
  }
  if (traced.length > 0) return traced
  showCommandResult(`Nothing visible to trace in ${name} at the current frame`, 'error')
  return null
}

/** What the gradients of a text are measured by, in the layer's own pixels. */
function contentBox(input: TextLayoutInput): Bounds {
  const { contentWidth, contentHeight } = new TextGeometry(new OffscreenCanvas(1, 1).getContext('2d')!, input)
  return { minX: -contentWidth / 2, minY: -contentHeight / 2, maxX: contentWidth / 2, maxY: contentHeight / 2 }
}

/** With its animators, but without colours, strokes and cursor; and the paints that its letters had. */
function plainWhiteText(
  comp: Composition,
  layer: Layer,
  time: number,
): { input: TextLayoutInput; paints: LetterPaint[] } {
  const state = evaluateLayerRenderState(comp, layer, time)
  const input = textLayoutInput(state, null)
  const paints = letterPaints(input)
  Object.assign(input, { fill: WHITE, fillPaint: undefined, strokePaint: { type: 'none' } })
  input.styleRuns &&= input.styleRuns.map(
    ({ fill: _fill, fillPaint: _paint, strokeWidth: _width, ...others }) => others,
  )
  applyTextAnimators(input, state.effects, time, comp.fps, outlinesSeenFrom(comp, state, time))
  delete input.cursorIndex
  return { input, paints }
}

interface LetterPaint {
  paint: StaticPathPaint
  /** Style runs that leave out the letters with other paints. */
  hidden: StyleRun[]
}

/** The different paints of a text's letters, in the order of their first letters. */
function letterPaints(input: TextLayoutInput): LetterPaint[] {
  const letters = Array.from({ length: input.content.length }, (_, index) => index)
    .filter((index) => input.content[index]!.trim() !== '')
    .map((index) => ({ index, paint: letterPaint(input, index) }))
  const paints = new Map(letters.map(({ paint }) => [JSON.stringify(paint), paint]))
  return [...paints].map(([key, paint]) => ({
    paint,
    hidden: letters.flatMap((letter) =>
      JSON.stringify(letter.paint) === key
        ? []
        : { start: letter.index, end: letter.index + 1, fill: { ...WHITE, a: 0 } },
    ),
  }))
}

function letterPaint({ fill, fillPaint, strokePaint, strokeOverFill, styleRuns }: TextLayoutInput, index: number) {
  const own = styleAtIndex(styleRuns ?? undefined, index)
  const ownFill = own.fillPaint ?? (own.fill ? undefined : fillPaint)
  const paint: StaticPathPaint = {
    ...defaultShapePaint(),
    fill: own.fill ?? fill,
    ...(ownFill && { fillPaint: ownFill }),
  }
  const ownStroke = own.strokePaint ?? strokePaint
  if (!own.strokeWidth || ownStroke?.type === 'none') return paint
  return {
    ...paint,
    stroke: own.strokeColor ?? WHITE,
    strokeWidth: own.strokeWidth,
    ...(ownStroke && { strokePaint: ownStroke }),
    ...(own.strokePosition && { strokePosition: own.strokePosition }),
    // Texts show a stroke within their letters above the fill in any order.
    ...(!strokeOverFill && own.strokePosition !== 'inside' && { fillOverStroke: true as const }),
  }
}

async function loadFonts({ fontFamily, fontSize, content }: TextLayoutInput): Promise<void> {
  registerBuiltinFonts()
  try {
    await document.fonts.load(`${Math.max(1, Math.round(fontSize))}px ${JSON.stringify(fontFamily)}`, content)
    await document.fonts.ready
  } catch {
    // The text is then traced in the font that it shows in.
  }
}

interface TextRaster {
  field: AlphaField
  /** In layer pixels. */
  width: number
  height: number
  scale: number
}

/** Draws the text until all its letters are in their own faces, or no more faces come. */
async function rasterize(input: TextLayoutInput): Promise<TextRaster | null> {
  const context = new OffscreenCanvas(1, 1).getContext('2d', { willReadFrequently: true })
  const scratch = new OffscreenCanvas(1, 1).getContext('2d', { willReadFrequently: true })
  if (!context || !scratch) return null
  let scale = 1
  const prepare = (target: OffscreenCanvasRenderingContext2D, width: number, height: number) => {
    const pixels = (length: number) => Math.max(1, Math.round(length * scale))
    resetCanvas(target, pixels(width), pixels(height))
    target.setTransform(scale, 0, 0, scale, 0, 0)
    target.textBaseline = 'middle'
    target.textAlign = 'left'
  }
  for (let round = 0; ; round++) {
    const pendingBefore = pendingFaceAnswers()
    const { width, height } = drawTextLayout(input, {
      ctx: context,
      resize(w, h) {
        scale = rasterScaleFor(w, h)
        prepare(context, w, h)
        return scale
      },
      scratch(w, h) {
        prepare(scratch, w, h)
        return { ctx: scratch, image: scratch.canvas }
      },
    })
    if (pendingFaceAnswers() !== pendingBefore && round < FONT_ROUNDS) {
      await nextFontChange()
      continue
    }
    const { canvas } = context
    const { data } = context.getImageData(0, 0, canvas.width, canvas.height)
    return { field: normalizeAlphaField(data, canvas.width, canvas.height), width, height, scale }
  }
}

function rasterScaleFor(width: number, height: number): number {
  const fitting = Math.floor(Math.sqrt(MAX_PIXELS / Math.max(1, width * height)))
  return Math.min(Math.max(1, Math.min(MAX_SCALE, fitting)), MAX_SIDE / Math.max(1, width, height))
}

function nextFontChange(): Promise<void> {
  return new Promise((resolve) => {
    const finish = () => {
      clearTimeout(timer)
      unsubscribe()
      resolve()
    }
    const timer = setTimeout(finish, FONT_WAIT_MS)
    const unsubscribe = subscribeFontRegistry(finish)
  })
}

/** Curves round everything that is visible, letter by letter; the middle of the raster is the layer's origin. */
async function fitTracedContours(
  { field, width, height, scale }: TextRaster,
  reporter: ProgressReporter,
): Promise<PathValue | null> {
  const traced = traceAlphaContours(field, { threshold: 0.5, minPoints: 4 })
  const options = { tolerance: 0.45 / scale, cornerWindow: 2.5 / scale, cornerAngle: 42 }
  const contours: { path: Contour }[] = []
  for (const [index, points] of traced.entries()) {
    const placed = points.map(({ x, y }) => ({ x: (x + 0.5) / scale - width / 2, y: (y + 0.5) / scale - height / 2 }))
    const vertices = fitBezierToPolyline(placed, true, options)
    if (vertices.length >= 2) contours.push({ path: { closed: true, vertices } })
    await reporter.step((index + 1) / traced.length, `Fitting curves, contour ${index + 1} of ${traced.length}`)
  }
  // They are traced from the top down, so that round letters would come before the others.
  const letters = inReadingOrder(contours, IDENTITY_AFFINE).map(({ path }) => path)
  return letters.length > 0 ? rebuildPath(CLOSED, letters) : null
}
