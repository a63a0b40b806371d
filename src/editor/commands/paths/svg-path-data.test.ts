/*
 * Checks contours parsed from short path strings, mostly as rounded points with a closed flag, and
 * for curves as handles relative to their vertices. Data without a leading move, or with nothing
 * drawn after it, has to give no contours.
 */
import { expect, it } from 'vitest'
import { parseSvgPathData } from './svg-path-data.ts'

/** Each contour's points, and whether it is closed. */
const read = (data: string) =>
  parseSvgPathData(data).map(({ closed, vertices }) => [
    closed,
    ...vertices.map(({ p }) => [Math.round(p.x * 1000) / 1000, Math.round(p.y * 1000) / 1000].join()),
  ])

it('reads lines, with their places relative or not', () => {
  expect(read('M0 0 10 0 10,10')).toEqual([[false, '0,0', '10,0', '10,10']])
  expect(read('M0 0L10 0L10 10L0 0Z')).toEqual([[true, '0,0', '10,0', '10,10']])
  // In "v-5.5.5" a second decimal point starts a new number, so y goes from 5 to -0.5 and then to
  // 0. After "z" the pen is back at 5,5, which puts the relative move at 6,6.
  expect(read('m5 5h10v-5.5.5zm1 1l2 2')).toEqual([
    [true, '5,5', '15,5', '15,-0.5', '15,0'],
    [false, '6,6', '8,8'],
  ])
  expect([read('L10 10'), read(''), read('M1 1'), read('M1e1 0L-1.5e1 2 7')]).toEqual([
    [],
    [],
    [],
    [[false, '10,0', '-15,2']],
  ])
})

it('reads curves, and goes on smoothly where asked to', () => {
  const [cubic] = parseSvgPathData('M0 0C0 10 10 10 10 0S20 -10 20 0')
  expect(cubic!.vertices).toMatchObject([
    { out: { x: 0, y: 10 } },
    { in: { x: 0, y: 10 }, out: { x: 0, y: -10 } },
    { in: { x: 0, y: -10 } },
  ])
  const [quadratic] = parseSvgPathData('M0 0Q15 30 30 0T60 0')
  expect(quadratic!.vertices[0]!.out).toEqual({ x: 10, y: 20 })
  expect(quadratic!.vertices[1]!.out).toEqual({ x: 10, y: -20 })
})

it('reads arcs, also with flags that are written together', () => {
  expect(read('M0 5a5 5 0 0110 0')).toEqual([[false, '0,5', '5,0', '10,5']])
  expect(read('M0 5A5 5 0 0 0 10 5')).toEqual([[false, '0,5', '5,10', '10,5']])
  expect(read('M5 0a5 5 0 1 1 -5 5')).toEqual([[false, '5,0', '10,5', '5,10', '0,5']])
  // Radii of 1 can't span 10 units, so they grow to 5.
  expect(read('M0 0A1 1 0 0 1 10 0')).toEqual([[false, '0,0', '5,-5', '10,0']])
  expect(read('M0 0A0 1 0 0 1 10 0')).toEqual([[false, '0,0', '10,0']])
})
