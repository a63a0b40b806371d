import { expect, it } from 'vitest'
import { testLayer } from '../../state/testing/test-store.ts'
import type { PathEntry, PositionKey } from './path-entries.ts'
import { PathGeometries, type ShownPath } from './path-geometry.ts'

const layer = testLayer('shape', 'a')
const baked = Array.from({ length: 100 }, (_, index): PositionKey => ({
  id: `${index}`,
  time: index / 25,
  value: { x: index, y: 0 },
  easing: 'linear',
}))
const entryOf = (keys: readonly PositionKey[], shift = 0): PathEntry => ({
  layer,
  keys,
  space: { parent: [1, 0, 0, 1, shift, 0] },
})
const places = (paths: readonly ShownPath[]) => paths.flatMap(({ geometry }) => geometry.places.map(({ x }) => x))

it('shows every key of a long way once, on a line without gaps', () => {
  const paths = new PathGeometries().of([entryOf(baked)], 0, 25, 1)
  expect(places(paths)).toEqual(baked.map(({ value }) => value.x))
  const steps = paths.flatMap(({ geometry }) =>
    geometry.runs.flatMap((run) => run.slice(1).map(({ x }, index) => x - run[index]!.x)),
  )
  expect(steps).toEqual(Array.from({ length: 99 }, () => 1))
})

it.each<[string, Partial<PositionKey>, Partial<PositionKey>]>([
  ['an axis has a curve of its own', {}, { channelHandles: { y: { inHandle: { x: 0.1, y: 1 } } } }],
  ['an ease shoots beyond a keyframe', {}, { easing: 'bezier', inHandle: { x: 0.5, y: 1.8 } }],
  ['it does so within a few frames', {}, { easing: 'bezier', inHandle: { x: 0.5, y: 1.8 }, time: 0.2 }],
])('leads the line through the dots where %s', (_case, from, to) => {
  const keys: PositionKey[] = [
    { id: 'from', time: 0, value: { x: 0, y: 0 }, easing: 'linear', ...from },
    { id: 'to', time: 2, value: { x: 400, y: 300 }, easing: 'linear', ...to },
  ]
  const [{ geometry }] = new PathGeometries().of([entryOf(keys)], 0, 25, 1) as [ShownPath]
  const line = geometry.runs.flat()
  for (const dot of geometry.dots) {
    expect(Math.min(...line.map(({ x, y }) => Math.hypot(x - dot.x, y - dot.y)))).toBeLessThan(0.01)
  }
})

it('makes anew only what an edit, the playhead or the parent has changed', () => {
  const geometries = new PathGeometries()
  let last = geometries.of([entryOf(baked)], 0, 25, 1)
  function renewed(entry: PathEntry, playhead: number) {
    const before = last
    last = geometries.of([entry], playhead, 25, 1)
    expect(last).toEqual(new PathGeometries().of([entry], playhead, 25, 1))
    return last.flatMap(({ geometry }, index) => (geometry === before[index]!.geometry ? [] : index))
  }
  const edited = baked.with(31, { ...baked[31]!, value: { x: 5, y: 5 } })
  expect(renewed(entryOf(baked), 2)).toEqual([])
  expect(renewed(entryOf(edited), 2)).toEqual([0, 1])
  expect(renewed(entryOf(edited), 10.5)).toEqual([0])
  expect(renewed(entryOf(edited, 7), 10.5)).toEqual([0, 1, 2, 3])
})
