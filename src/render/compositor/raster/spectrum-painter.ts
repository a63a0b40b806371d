import { toCssRgba } from '../../../document/color/color-conversions.ts'
import { textPathGuide } from '../../../document/paths/path-guides.ts'
import type { Color, PathValue, Rect, Vec2 } from '../../../document/records/value-types.ts'
import { type Canvas2D, tracePoints } from '../../content/raster/canvas-paths.ts'
import { context2D, resetCanvas } from '../../content/raster/raster-canvas.ts'
import { touchedPixels } from '../../gpu/pixel-rect.ts'
import { uploadImageTexture } from '../../gpu/texture-uploads.ts'
import { RasterStore } from './raster-store.ts'
import type { ContentRaster, RasterCache } from './raster-types.ts'

export const SPECTRUM_STYLES = { bars: 0, wave: 1, dots: 2, outline: 3 } as const
export const SPECTRUM_SIDES = { both: 0, a: 1, b: 2 } as const

/** A spectrum along a line, in pixels of the buffer. */
export interface SpectrumSpec {
  baseline: PathValue
  /** Of each band, from 0 to 1. */
  levels: readonly number[]
  /** How far a full level reaches to one side. */
  maxHeight: number
  thickness: number
  color: Color
  /** One of `SPECTRUM_SIDES`: along the line's normal (a), against it, or both. */
  side: number
  /** One of `SPECTRUM_STYLES`. */
  style: number
}

/** Where a band stands on the line, and the tips of its bar. */
interface BandMark {
  foot: Vec2
  tipA: Vec2
  tipB: Vec2
  height: number
}

/** One mark per band, evenly spaced; on an open line from its start to its end. */
function bandMarks({ baseline, levels, maxHeight }: SpectrumSpec): BandMark[] {
  const guide = textPathGuide(baseline)
  if (!guide) return []
  const spacing = guide.length / Math.max(1, guide.closed ? levels.length : levels.length - 1)
  return levels.map((level, band) => {
    const foot = guide.at(band * spacing)
    const height = Math.min(1, Math.max(0, level)) * maxHeight
    const x = -Math.sin(foot.angle) * height
    const y = Math.cos(foot.angle) * height
    return { foot, height, tipA: { x: foot.x + x, y: foot.y + y }, tipB: { x: foot.x - x, y: foot.y - y } }
  })
}

function paintBars(canvas: Canvas2D, marks: readonly BandMark[], { side }: SpectrumSpec): void {
  canvas.beginPath()
  for (const { foot, tipA, tipB, height } of marks) {
    if (height < 0.5) continue
    const from = side === SPECTRUM_SIDES.both ? tipB : foot
    const to = side === SPECTRUM_SIDES.b ? tipB : tipA
    canvas.moveTo(from.x, from.y)
    canvas.lineTo(to.x, to.y)
  }
  canvas.stroke()
}

function paintDots(canvas: Canvas2D, marks: readonly BandMark[], { side, thickness }: SpectrumSpec): void {
  const radius = Math.max(0.5, thickness)
  const dots = marks.flatMap(({ tipA, tipB }) => {
    if (side === SPECTRUM_SIDES.both) return [tipA, tipB]
    return side === SPECTRUM_SIDES.a ? [tipA] : [tipB]
  })
  canvas.beginPath()
  for (const { x, y } of dots) {
    canvas.moveTo(x + radius, y)
    canvas.arc(x, y, radius, 0, 2 * Math.PI)
  }
  canvas.fill()
}

function traceWave(canvas: Canvas2D, marks: readonly BandMark[], { side, baseline }: SpectrumSpec): void {
  const sideA = marks.map(({ foot, tipA }) => (side === SPECTRUM_SIDES.b ? foot : tipA))
  const sideB = marks.map(({ foot, tipB }) => (side === SPECTRUM_SIDES.a ? foot : tipB))
  canvas.beginPath()
  if (baseline.closed) {
    tracePoints(canvas, sideA, true)
    tracePoints(canvas, sideB, true)
  } else {
    tracePoints(canvas, [...sideA, ...sideB.toReversed()], true)
  }
}

function paintSpectrum(canvas: Canvas2D, marks: readonly BandMark[], spec: SpectrumSpec): void {
  const ink = toCssRgba(spec.color)
  Object.assign(canvas, { fillStyle: ink, strokeStyle: ink, lineCap: 'round', lineJoin: 'round' })
  canvas.lineWidth = Math.max(0.5, spec.thickness)
  if (spec.style === SPECTRUM_STYLES.dots) paintDots(canvas, marks, spec)
  else if (spec.style === SPECTRUM_STYLES.bars) paintBars(canvas, marks, spec)
  else {
    traceWave(canvas, marks, spec)
    if (spec.style === SPECTRUM_STYLES.wave) canvas.fill('evenodd')
    else canvas.stroke()
  }
}

/** The part of the buffer that the marks can touch. */
function markedPixels(marks: readonly BandMark[], thickness: number, width: number, height: number): Rect | null {
  const points = marks.flatMap(({ tipA, tipB }) => [tipA, tipB])
  const xs = points.map(({ x }) => x)
  const ys = points.map(({ y }) => y)
  const [x, y] = [Math.min(...xs), Math.min(...ys)]
  const box = { x, y, w: Math.max(...xs) - x, h: Math.max(...ys) - y }
  return touchedPixels(box, width, height, Math.ceil(Math.max(0.5, thickness)) + 1)
}

/** The pictures of audio spectra, one for each key. */
export class AudioSpectrumRenderer implements RasterCache {
  readonly #gl: WebGL2RenderingContext
  readonly #store: RasterStore<ContentRaster>
  readonly #canvas = new OffscreenCanvas(1, 1)

  constructor(gl: WebGL2RenderingContext) {
    this.#gl = gl
    this.#store = new RasterStore(gl)
  }

  /** What is seen of a spectrum in a buffer of a size; null when there is nothing. */
  get(key: string, spec: SpectrumSpec, width: number, height: number): ContentRaster | null {
    const source = { spec, width, height }
    const known = this.#store.find(key, source)
    if (known) return known
    const marks = bandMarks(spec)
    const region = marks.length > 0 ? markedPixels(marks, spec.thickness, width, height) : null
    if (!region) return null
    const { x, y, w, h } = region
    const canvas = context2D(this.#canvas)
    resetCanvas(canvas, w, h)
    canvas.translate(-x, -y)
    paintSpectrum(canvas, marks, spec)
    return this.#store.replace(key, source, w * h * 4, (texture) => {
      uploadImageTexture(this.#gl, texture, this.#canvas)
      return { texture, width: w, height: h, center: { x: x + w / 2, y: y + h / 2 } }
    })
  }

  clear(): void {
    this.#store.clear()
  }
}
