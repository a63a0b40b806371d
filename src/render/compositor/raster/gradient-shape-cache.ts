import { maxMiterRatio, strokeBoundsWidth } from '../../../document/paths/stroke-geometry.ts'
import type { Vec2 } from '../../../document/records/value-types.ts'
import { uploadImageTexture } from '../gpu/texture-uploads.ts'
import { tracePoints } from './canvas-paths.ts'
import { context2D, fittingScale, prepareRaster } from './raster-canvas.ts'
import { snapRasterScale } from './raster-scale.ts'
import { RasterStore } from './raster-store.ts'
import type { ContentRaster, GradientShapes, GradientShapeSpec } from './raster-types.ts'
import { paintShape } from './shape-painting.ts'

function cornerRadiusOf({ w, h, cornerRadius }: GradientShapeSpec): number {
  return Math.max(0, Math.min(cornerRadius, w / 2, h / 2))
}

function arcPoints(x: number, y: number, radius: number, from: number, steps: number, end: number): Vec2[] {
  return Array.from({ length: steps + 1 }, (_, k) => {
    const angle = from + ((end - from) * k) / steps
    return { x: x + Math.cos(angle) * radius, y: y + Math.sin(angle) * radius }
  })
}

function rectanglePoints(spec: GradientShapeSpec): Vec2[] {
  const right = spec.w / 2
  const bottom = spec.h / 2
  const r = cornerRadiusOf(spec)
  const top = { x: 0, y: -bottom }
  const corners = [
    { x: right, y: -bottom },
    { x: right, y: bottom },
    { x: -right, y: bottom },
    { x: -right, y: -bottom },
  ]
  if (r < 0.01) return [top, ...corners]
  const rounded = corners.flatMap(({ x, y }, i) => {
    const from = ((i - 1) * Math.PI) / 2
    return arcPoints(x - Math.sign(x) * r, y - Math.sign(y) * r, r, from, 12, from + Math.PI / 2)
  })
  return [top, ...rounded]
}

function starPoints({ kind, w, h, points, innerRadius, phase }: GradientShapeSpec): Vec2[] {
  const count = Math.max(3, Math.round(points))
  const radius = Math.min(w, h) / 2
  const inner = radius * Math.min(0.95, Math.max(0.05, innerRadius))
  const start = ((phase - 90) * Math.PI) / 180
  const step = (2 * Math.PI) / count
  return Array.from({ length: count }, (_, k) => {
    const angle = start + k * step
    const tip = { x: Math.cos(angle) * radius, y: Math.sin(angle) * radius }
    if (kind !== 'star') return [tip]
    return [tip, { x: Math.cos(angle + step / 2) * inner, y: Math.sin(angle + step / 2) * inner }]
  }).flat()
}

/** The outline round the origin, without a repeated first point. Trims begin at its first point, the top. */
export function primitiveOutlinePoints(spec: GradientShapeSpec): Vec2[] {
  if (spec.kind === 'rectangle') return rectanglePoints(spec)
  if (spec.kind !== 'ellipse') return starPoints(spec)
  const unit = arcPoints(0, 0, 1, -Math.PI / 2, 128, (3 * Math.PI) / 2).slice(0, -1)
  return unit.map(({ x, y }) => ({ x: (x * spec.w) / 2, y: (y * spec.h) / 2 }))
}

/** The same outline with true arcs. */
function outlinePath(spec: GradientShapeSpec, points: readonly Vec2[]): Path2D {
  const { kind, w, h } = spec
  const radius = cornerRadiusOf(spec)
  const path = new Path2D()
  if (kind === 'ellipse') path.ellipse(0, 0, w / 2, h / 2, 0, -Math.PI / 2, (3 * Math.PI) / 2)
  else if (kind === 'rectangle' && radius > 0.01) {
    path.moveTo(0, -h / 2)
    path.arcTo(w / 2, -h / 2, w / 2, h / 2, radius)
    path.arcTo(w / 2, h / 2, -w / 2, h / 2, radius)
    path.arcTo(-w / 2, h / 2, -w / 2, -h / 2, radius)
    path.arcTo(-w / 2, -h / 2, w / 2, -h / 2, radius)
  } else tracePoints(path, points, false)
  path.closePath()
  return path
}

/** The pictures of primitive shapes and solids that need a painter, one for each key. */
export class GradientShapeCache implements GradientShapes {
  readonly #gl: WebGL2RenderingContext
  readonly #store: RasterStore<ContentRaster>
  readonly #canvas = new OffscreenCanvas(1, 1)
  readonly #scratch = new OffscreenCanvas(1, 1)

  constructor(gl: WebGL2RenderingContext) {
    this.#gl = gl
    this.#store = new RasterStore(gl)
  }

  get(key: string, spec: GradientShapeSpec, scale = 1): ContentRaster {
    const source = { spec, scale: snapRasterScale(scale) }
    return this.#store.find(key, source) ?? this.#paint(key, source)
  }

  #paint(key: string, source: { spec: GradientShapeSpec; scale: number }): ContentRaster {
    const { spec } = source
    const { w, h, strokeWidth, strokePosition: position = 'center', cap, join } = spec
    const points = primitiveOutlinePoints(spec)
    const isMitered = join ? join === 'miter' : cap !== undefined && cap !== 'round'
    const miter = isMitered ? maxMiterRatio(points, true) : 1
    const margin = Math.ceil((strokeBoundsWidth(strokeWidth, position) / 2) * miter) + 2
    const width = Math.max(2, Math.ceil(w) + 2 * margin)
    const height = Math.max(2, Math.ceil(h) + 2 * margin)

    const canvas = context2D(this.#canvas)
    prepareRaster(canvas, width, height, fittingScale(source.scale, width, height))
    canvas.translate(width / 2, height / 2)
    const outline = {
      path: outlinePath(spec, points),
      fillRule: 'nonzero' as const,
      contours: [{ points, closed: true }],
      bounds: { x: -w / 2, y: -h / 2, w: Math.max(1e-4, w), h: Math.max(1e-4, h) },
      position,
    }
    paintShape(canvas, context2D(this.#scratch), outline, spec)

    const bytes = this.#canvas.width * this.#canvas.height * 4
    return this.#store.replace(key, source, bytes, (texture) => {
      uploadImageTexture(this.#gl, texture, this.#canvas)
      return { texture, width, height }
    })
  }

  evict(key: string): void {
    this.#store.evict(key)
  }

  clear(): void {
    this.#store.clear()
  }
}
