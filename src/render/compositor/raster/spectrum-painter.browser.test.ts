import { expect, it } from 'vitest'
import { cornerVertex } from '../../../document/paths/path-model.ts'
import { primitiveShapePath } from '../../../document/paths/primitive-shapes.ts'
import { passBench } from '../../testing/pass-bench.ts'
import { readRaster } from '../../testing/raster-pictures.ts'
import { AudioSpectrumRenderer, SPECTRUM_SIDES, SPECTRUM_STYLES, type SpectrumSpec } from './spectrum-painter.ts'

const renderer = new AudioSpectrumRenderer(passBench().gl)
const spec = (more: Partial<SpectrumSpec> = {}): SpectrumSpec => ({
  baseline: { closed: false, vertices: [cornerVertex(20, 50), cornerVertex(120, 50)] },
  levels: [1, 0.5, 0],
  maxHeight: 40,
  thickness: 4,
  color: { r: 1, g: 0, b: 0, a: 1 },
  side: SPECTRUM_SIDES.both,
  style: SPECTRUM_STYLES.bars,
  ...more,
})
const paint = (more?: Partial<SpectrumSpec>) => readRaster(renderer.get('key', spec(more), 140, 100))
const column = (picture: ReturnType<typeof paint>, x: number, ys: number[]) =>
  ys.map((y) => (picture.alpha(x, y) > 127 ? '#' : '.')).join('')

it('stands one bar per band on the line, from its start to its end', () => {
  const picture = paint()
  expect(column(picture, 20, [12, 50, 88])).toBe('###')
  expect(column(picture, 70, [27, 32, 50, 68, 73])).toBe('.###.')
  expect(column(picture, 119, [45, 50, 55])).toBe('...')
})

it('keeps to one side', () => {
  expect(column(paint({ side: SPECTRUM_SIDES.a }), 20, [40, 60, 88])).toBe('.##')
  expect(column(paint({ side: SPECTRUM_SIDES.b }), 20, [12, 40, 60])).toBe('##.')
})

it('joins the bands into a wave, or outlines it', () => {
  expect(column(paint({ style: SPECTRUM_STYLES.wave }), 45, [12, 22, 50, 78, 88])).toBe('.###.')
  expect(column(paint({ style: SPECTRUM_STYLES.outline }), 45, [20, 50, 80])).toBe('#.#')
  expect(column(paint({ style: SPECTRUM_STYLES.dots }), 70, [30, 40, 50, 60, 70])).toBe('#...#')
})

it('goes round closed lines without a doubled band', () => {
  const square = primitiveShapePath('rectangle', { x: 70, y: 50 }, { x: 40, y: 40 })
  const picture = paint({ baseline: square, levels: [0, 0, 0, 1], maxHeight: 10, thickness: 1 })
  // The fourth band stands on the last corner, across the edge that starts there.
  expect([42, 50, 58].map((x) => picture.alpha(x, 70) > 100)).toEqual([true, true, true])
  expect(renderer.get('dot', spec({ baseline: { closed: false, vertices: [cornerVertex(5, 5)] } }), 10, 10)).toBeNull()
})

it('fans out evenly on a circle', () => {
  const baseline = primitiveShapePath('ellipse', { x: 150, y: 150 }, { x: 60, y: 60 })
  const fan = { baseline, levels: Array<number>(64).fill(1), maxHeight: 115, thickness: 2, side: SPECTRUM_SIDES.b }
  const picture = readRaster(renderer.get('fan', spec(fan), 300, 300))
  const missing = fan.levels.filter((_level, band) => {
    const angle = (band * 2 * Math.PI) / 64
    return picture.alpha(150 + 140 * Math.sin(angle), 150 - 140 * Math.cos(angle)) < 100
  })
  expect(missing).toHaveLength(0)
})
