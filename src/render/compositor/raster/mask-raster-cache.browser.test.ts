import { describe, expect, it } from 'vitest'
import { primitiveShapePath } from '../../../document/paths/primitive-shapes.ts'
import type { Affine2D } from '../../../document/records/geometry-types.ts'
import { PASS_HEAD_GLSL } from '../../gpu/pass-glsl.ts'
import { passBench, pixelAt } from '../../testing/pass-bench.ts'
import { MaskRasterCache } from './mask-raster-cache.ts'
import type { MaskRasterSpec } from './raster-types.ts'

const { gl, pass, read, target } = passBench()
const masks = new MaskRasterCache(gl)
const COVERAGE = `${PASS_HEAD_GLSL}
void main() { outColor = vec4(texture(uTex0, gl_FragCoord.xy / U_SIZE.xy).a); }
`
const MIDDLE: Affine2D = [1, 0, 0, 1, 100, 50]

const mask = (more: Partial<MaskRasterSpec> = {}): MaskRasterSpec => ({
  path: primitiveShapePath('rectangle', { x: 0, y: 0 }, { x: 60, y: 60 }),
  emptyIsTransparent: false,
  mode: 0,
  feather: 0,
  opacity: 100,
  expansion: 0,
  isInverted: false,
  ...more,
})

const cleared = { path: { closed: false, vertices: [] }, emptyIsTransparent: true }

/** Null when no mask counts. Only where something shows, as layers are drawn. */
function paint(specs: MaskRasterSpec[], matrix = MIDDLE, width = 200, height = 100) {
  const raster = masks.get('layer', specs, matrix, width, height)
  if (!raster) return null
  const output = target(width, height)
  const uniforms = new Float32Array(32)
  uniforms.set([width, height], 8)
  pass(output, COVERAGE, COVERAGE, uniforms, [raster.texture], { region: raster.region })
  const picture = read(output)
  output.delete()
  return picture
}

/** Coverage in percent at points of the buffer, at a height in the middle. */
function coverage(specs: MaskRasterSpec[], xs: number[], matrix = MIDDLE, width = 200, height = 100) {
  const picture = paint(specs, matrix, width, height)
  return picture && xs.map((x) => Math.round(pixelAt(picture, x, height / 2)[3]! * 100))
}

describe('masks', () => {
  const xs = [60, 75, 100, 125, 140]
  const right = primitiveShapePath('rectangle', { x: 30, y: 0 }, { x: 60, y: 60 })

  it.each([
    ['add', [mask()], [0, 100, 100, 100, 0]],
    ['subtract from all when they come first', [mask({ mode: 1 })], [100, 0, 0, 0, 100]],
    ['subtract from those before', [mask(), mask({ path: right, mode: 1 })], [0, 100, 0, 0, 0]],
    ['are weighed by their opacity', [mask({ opacity: 50 }), mask({ path: right, opacity: 25 })], [0, 50, 75, 75, 25]],
    ['invert', [mask({ isInverted: true, opacity: 50 })], [50, 0, 0, 0, 50]],
    ['grow, and count once when they are translucent', [mask({ expansion: 15, opacity: 50 })], [50, 50, 50, 50, 50]],
    ['shrink', [mask({ expansion: -10 })], [0, 0, 100, 0, 0]],
    [
      'show everything round a cleared one',
      [mask(), mask({ ...cleared, isInverted: true })],
      [100, 100, 100, 100, 100],
    ],
    ['take nothing away when cleared', [mask({ ...cleared, mode: 1 }), mask()], [100, 100, 100, 100, 100]],
  ] as const)('%s', (_, specs, wanted) => {
    expect(coverage([...specs], xs)).toEqual(wanted)
  })

  it('fade evenly about the edge, also at the border of a large buffer', () => {
    const soft = coverage([mask({ feather: 30 })], [40, 69, 70, 100])!
    expect(soft[0]).toBeLessThan(5)
    expect(Math.abs((soft[1]! + soft[2]!) / 2 - 50)).toBeLessThan(4)
    expect(soft[3]).toBeGreaterThan(90)
    const path = primitiveShapePath('rectangle', { x: 0, y: 0 }, { x: 9000, y: 900 })
    const wide = coverage([mask({ path, feather: 400 })], [10, 2000, 3990], [1, 0, 0, 1, 2000, 50], 4000, 100)
    expect(Math.max(...wide!) - Math.min(...wide!)).toBeLessThan(1)
  })

  it('are as sharp in a frame as wide as three screens', () => {
    expect(coverage([mask()], [4970, 5030], [1, 0, 0, 1, 5000.5, 50], 5760, 100)).toEqual([50, 50])
    expect(coverage([mask()], [4969, 4971, 5029, 5031], [1, 0, 0, 1, 5000.5, 50], 5760, 100)).toEqual([0, 100, 100, 0])
  })

  it('get softer evenly while their feather grows', () => {
    // A soft edge lets through beyond it what it takes away inside.
    const beyond = [1.5, 2, 3, 4, 5, 6, 8, 10, 16, 24, 25, 32].map((feather) => {
      const outside = coverage(
        [mask({ feather })],
        Array.from({ length: 60 }, (_unused, x) => 10 + x),
      )!
      return outside.reduce((sum, percent) => sum + percent / 100, 0) / feather
    })
    const expected = 0.5 / Math.sqrt(2 * Math.PI)
    for (const share of beyond) expect(Math.abs(share / expected - 1)).toBeLessThan(0.12)
  })

  it.each([0, 6, 20])('grow evenly while their expansion does, at a feather of %i', (feather) => {
    const path = primitiveShapePath('ellipse', { x: 0, y: 0 }, { x: 90, y: 40 })
    const areas = [5, 5.2, 5.4, 5.6, 5.8, 6, 6.2, 6.4].map((expansion) => {
      const { data } = paint([mask({ path, feather, expansion })])!
      return data.reduce((sum, value, at) => (at % 4 === 3 ? sum + value : sum), 0)
    })
    const steps = areas.slice(1).map((area, at) => area - areas[at]!)
    expect(Math.min(...steps) / Math.max(...steps)).toBeGreaterThan(0.8)
  })

  it('are none when no mask counts, and hide everything when they are cleared on purpose', () => {
    expect(coverage([mask({ mode: 2 }), mask({ path: cleared.path })], xs)).toBeNull()
    expect(coverage([mask(cleared)], xs)).toEqual([0, 0, 0, 0, 0])
  })

  it('are painted once for the same content', () => {
    const first = masks.get('kept', [mask()], MIDDLE, 200, 100)
    expect(masks.get('kept', [mask()], [1, 0, 0, 1, 100, 50], 200, 100)).toBe(first)
  })
})
