import { describe, expect, it } from 'vitest'
import { createComposition, createLayer } from '../layers/layer-factory.ts'
import type { PathValue } from '../records/value-types.ts'
import {
  arrayCopyTransforms,
  arrayLayoutOf,
  intrinsicMediaSize,
  rotateGlyphTransform,
  textPathGuide,
} from './path-guides.ts'
import { cornerVertex } from './path-model.ts'
import { primitiveShapePath } from './primitive-shapes.ts'

const square = primitiveShapePath('rectangle', { x: 50, y: 50 }, { x: 100, y: 100 })
const line = (length: number): PathValue => ({ closed: false, vertices: [cornerVertex(0, 0), cornerVertex(length, 0)] })

describe('path guides', () => {
  it('go round closed paths and straight on beyond open ones', () => {
    const round = textPathGuide(square)!
    expect(round.length).toBeCloseTo(400, 9)
    expect(round.at(450)).toEqual(round.at(50))
    expect(round.at(-50)).toEqual(round.at(350))
    expect(round.at(150)).toEqual({ x: 100, y: 50, angle: Math.PI / 2 })
    const open = textPathGuide(line(100))!
    expect(open.at(-10)).toEqual({ x: -10, y: 0, angle: 0 })
    expect(open.at(110)).toEqual({ x: 110, y: 0, angle: 0 })
    expect(textPathGuide(line(100), true)!.at(0)).toEqual({ x: 100, y: 0, angle: Math.PI })
  })

  it('are made once per geometry', () => {
    const guide = textPathGuide(line(70))
    expect(textPathGuide(structuredClone(line(70)))).toBe(guide)
    expect(textPathGuide(line(71))).not.toBe(guide)
    for (let length = 200; length < 216; length++) textPathGuide(line(length))
    expect(textPathGuide(line(70))).not.toBe(guide)
  })

  it('have no length where there is none', () => {
    expect(textPathGuide(line(0))).toBeNull()
    expect(textPathGuide({ closed: true, vertices: [cornerVertex(0, 0)] })).toBeNull()
    expect(textPathGuide(null)).toBeNull()
  })

  it('spread copies over the path or place them at a distance', () => {
    const xs = (params: Record<string, number>, path = line(400)) => {
      const table = arrayCopyTransforms(path, arrayLayoutOf(params))!
      return Array.from({ length: table.length / 4 }, (_, k) => table[k * 4])
    }
    expect(xs({ copies: 5 })).toEqual([0, 100, 200, 300, 400])
    expect(xs({ copies: 1, offset: 25 })).toEqual([100])
    expect(xs({ copies: 3, spacing: 1, distance: 250 })).toEqual([0, 250, 500])
    expect(xs({ copies: 4 }, square)).toEqual([0, 100, 100, 0])
    expect([0, 1000, NaN].map((copies) => arrayLayoutOf({ copies }).copies)).toEqual([1, 512, 8])
  })

  it('turn what animators do to characters', () => {
    const sample = { x: 0, y: 0, angle: Math.PI / 2 }
    const motion = { tx: 10, ty: 0, sx: 2, sy: 1, rot: 5, blur: 3, fillMix: 1 }
    const placed = rotateGlyphTransform(motion, sample, { x: 1, y: 2 }, 7, 4)
    expect(placed).toMatchObject({ sx: 2, rot: 95, blur: 3, fillMix: 1, pathTo: { x: 1, y: 2 }, pivotY: 7, unit: 4 })
    expect([placed.tx, placed.ty]).toEqual([expect.closeTo(0), expect.closeTo(10)])
    expect(rotateGlyphTransform(null, sample, { x: 1, y: 2 }, 7, 4)).toMatchObject({ sx: 1, rot: 90 })
  })
})

describe('the natural size of media', () => {
  it('is that of the file or composition, with a substitute for missing ones', () => {
    const comp = createComposition({ width: 300, height: 200 })
    const nested = createComposition({ width: 30, height: 20 })
    const video = createLayer('video', comp)
    const precomp = createLayer('precomp', comp)
    if (video.props.type !== 'video' || precomp.props.type !== 'precomp') throw new Error('Not media')
    video.props.video.assetId = 'a'
    const asset = { id: 'a', name: '', type: 'video' as const, width: 640, height: 360 }
    expect(intrinsicMediaSize(video, comp, [asset], [])).toEqual({ x: 640, y: 360 })
    expect(intrinsicMediaSize(video, comp, [], [])).toEqual({ x: 100, y: 100 })
    expect(intrinsicMediaSize(precomp, comp, [], [nested])).toEqual({ x: 300, y: 200 })
    precomp.props.precomp.compId = nested.id
    expect(intrinsicMediaSize(precomp, comp, [], [nested])).toEqual({ x: 30, y: 20 })
    expect(intrinsicMediaSize(createLayer('text', comp), comp, [], [])).toBeUndefined()
  })
})

it('has the angle of the curve itself, in both directions, and jumps at corners', () => {
  const circle = primitiveShapePath('ellipse', { x: 0, y: 0 }, { x: 800, y: 800 })
  for (const flip of [false, true]) {
    const guide = textPathGuide(circle, flip)!
    for (let tick = 0; tick < 180; tick++) {
      const { x, y, angle } = guide.at((tick / 180) * guide.length)
      expect(((x * Math.sin(angle) - y * Math.cos(angle)) / Math.hypot(x, y)) * (flip ? -1 : 1)).toBeGreaterThan(
        0.99999,
      )
    }
  }
  expect([99.99, 100.01].map((distance) => textPathGuide(square)!.at(distance).angle)).toEqual([0, Math.PI / 2])
})
