import { describe, expect, it } from 'vitest'
import { packSlots } from '../../gpu/pass-uniforms.ts'
import { bytesAt, passBench, picture, pixelAt, type Picture } from '../../testing/pass-bench.ts'
import { runClipRect } from './clip-rect-pass.ts'
import { runCopy, runCrop } from './copy-passes.ts'
import { runDepthCut } from './depth-cut-pass.ts'
import { runDrawing } from './drawing.ts'
import { presentFrame } from './present-passes.ts'
import { runProject3D } from './project-3d-pass.ts'
import { type PlainShapeKind, shapeDrawing } from './shape-pass.ts'
import { texturedDrawing } from './textured-passes.ts'

const { pass, read, target, upload } = passBench()

const alphas = (image: Picture, y: number) =>
  Array.from({ length: image.width }, (_unused, x) => Number(pixelAt(image, x, y)[3]!.toFixed(2)))
/** From a buffer to a layer whose middle lies at (x, y), at a scale. */
const centeredAt = (x: number, y: number, scale = 1) => [1 / scale, 0, 0, 1 / scale, -x / scale, -y / scale] as const

function shape(
  width: number,
  height: number,
  slots: Record<number, number | readonly number[]>,
  kind: PlainShapeKind = 'rectangle',
): Picture {
  const output = target(width, height, 'rgba32f')
  const region = { x: 0, y: 0, w: width, h: height }
  runDrawing(pass, output, shapeDrawing(kind, packSlots({ 12: [1, 0, 0, 1], ...slots }), region))
  return read(output)
}

describe('a shape', () => {
  it('has exact edges where they lie between pixels, and smooth ones elsewhere', () => {
    const aligned = shape(6, 6, { 0: centeredAt(3, 3), 8: [4, 2] })
    expect([alphas(aligned, 1), alphas(aligned, 2), alphas(aligned, 3)]).toEqual([
      [0, 0, 0, 0, 0, 0],
      [0, 1, 1, 1, 1, 0],
      [0, 1, 1, 1, 1, 0],
    ])
    expect(alphas(shape(6, 6, { 0: centeredAt(3.25, 3), 8: [4, 2] }), 2)).toEqual([0, 0.75, 1, 1, 1, 0.25])
    // Squeezed to a hair: no wider than it is.
    expect(alphas(shape(5, 3, { 0: [1 / 0.005, 0, 0, 1, -2.5 / 0.005, -1.5], 8: [100, 3] }), 1)).toEqual([
      0, 0, 0.5, 0, 0,
    ])
  })

  it('keeps the edges of a thin bar sharp while it grows from one side to the other', () => {
    const bar = shape(9, 5, { 0: [20, 0, 0, 1, -4.5 * 20, -2.5], 8: [140, 3], 20: 1 })
    expect([0, 1, 2, 3, 4].map((y) => pixelAt(bar, 4, y)[3])).toEqual([0, 1, 1, 1, 0])
  })

  it('never has rounder corners than its smaller side allows', () => {
    const pill = shape(12, 6, { 0: centeredAt(6, 3), 8: [12, 6], 20: 100 })
    expect(alphas(pill, 3).slice(1, 11)).toEqual(Array(10).fill(1))
    expect(pixelAt(pill, 0, 0)[3]).toBe(0)
  })

  it('starts with its first tip straight up', () => {
    for (const kind of ['polygon', 'star'] as const) {
      const image = shape(21, 21, { 0: centeredAt(10.5, 10.5), 8: [20, 20], 20: [0, 0, 3, 0.5] }, kind)
      expect([pixelAt(image, 10, 2)[3], pixelAt(image, 10, 18)[3]]).toEqual([1, 0])
      const turned = shape(21, 21, { 0: centeredAt(10.5, 10.5), 8: [20, 20], 20: [0, 0, 3, 0.5, Math.PI] }, kind)
      expect([pixelAt(turned, 10, 2)[3], pixelAt(turned, 10, 18)[3]]).toEqual([0, 1])
    }
  })

  it('carries its stroke on the middle of its outline', () => {
    const ring = shape(20, 20, { 0: centeredAt(10, 10), 8: [12, 12], 16: [0, 0, 1, 1], 20: [0, 4] }, 'ellipse')
    expect([2.5, 5.5, 10].map((x) => pixelAt(ring, Math.floor(x), 10).slice(0, 3))).toEqual([
      [0, 0, 1],
      [0, 0, 1],
      [1, 0, 0],
    ])
    expect(pixelAt(ring, 0, 10)[3]).toBe(0)
    // Finer than a pixel, it is as faint as it is thin.
    const fine = shape(
      20,
      20,
      { 0: centeredAt(10, 10), 8: [13, 13], 12: [0, 0, 0, 0, 0, 0, 1, 1], 20: [0, 0.1] },
      'ellipse',
    )
    expect(pixelAt(fine, 3, 10)[3]).toBeCloseTo(0.1, 1)
  })

  it.each([0.6, 1, 2])('gives as much light wherever it lies between pixels, also as a dot of %s pixels', (size) => {
    for (const [x, y] of [
      [3.5, 3.5],
      [3, 3],
      [3.25, 3.6],
      [3.9, 3],
    ] as const) {
      const dot = shape(7, 7, { 0: centeredAt(x, y, size / 4), 8: [4, 4] }, 'ellipse')
      const light = Array.from({ length: 7 }, (_unused, row) => alphas(dot, row)).flat()
      const sum = light.reduce((total, alpha) => total + alpha, 0)
      expect(sum / ((Math.PI / 4) * size ** 2)).toBeCloseTo(1, 1)
    }
  })

  it.each([3.9, 4.1, 12, 30])('gives a sparkle of %s pixels with thin arms as much light wherever it lies', (size) => {
    for (const place of [20, 20.5, 20.3]) {
      const slots = { 0: centeredAt(place, place), 8: [size, size], 20: [0, 0, 4, 0.2] }
      const sparkle = shape(40, 40, slots, 'star')
      const sum = Array.from({ length: 40 }, (_unused, row) => alphas(sparkle, row))
        .flat()
        .reduce((total, alpha) => total + alpha, 0)
      expect(sum / (size ** 2 * 0.2 * Math.SQRT1_2)).toBeCloseTo(1, 1)
    }
  })
})

describe('a picture on a layer', () => {
  const halfRed = upload(picture(2, 2, () => [0.5, 0, 0, 0.5]))
  const draw = (kind: { isPremultiplied: boolean; isLinear?: boolean }) => {
    const output = target(6, 6, 'rgba32f')
    const place = { toLayer: centeredAt(3, 3), width: 4, height: 4, region: { x: 0, y: 0, w: 6, h: 6 } }
    runDrawing(pass, output, texturedDrawing(halfRed.texture, { ...place, ...kind }))
    return read(output)
  }

  it('comes back to straight alpha after smoothing, and brings linear light to gamma 2.2', () => {
    const image = draw({ isPremultiplied: true })
    expect([bytesAt(image, 0, 3), bytesAt(image, 1, 3)]).toEqual([
      [0, 0, 0, 0],
      [255, 0, 0, 128],
    ])
    const gamma = draw({ isPremultiplied: false, isLinear: true })
    expect(pixelAt(gamma, 2, 2)[0]).toBeCloseTo(0.5 ** (1 / 2.2), 2)
  })

  it('reads stabilised footage elsewhere, within the same borders', () => {
    const frame = upload(picture(4, 1, (x) => [x / 4, 0, 0, 1]))
    const output = target(4, 1, 'rgba32f')
    const place = { toLayer: centeredAt(2, 0.5), width: 4, height: 1, region: { x: 0, y: 0, w: 4, h: 1 } }
    const toSource = [1, 0, 0, 1, 1, 0] as const
    runDrawing(pass, output, texturedDrawing(frame.texture, { ...place, toSource, isPremultiplied: true }))
    const shifted = read(output)
    expect([0, 1, 2, 3].map((x) => Number(pixelAt(shifted, x, 0)[0]!.toFixed(2)))).toEqual([0.25, 0.5, 0.75, 0.75])
  })
})

it('warps a picture through a homography, up to what the camera sees', () => {
  const flat = upload(
    picture(4, 1, (x) => [x / 4, 0, 0, 1]),
    'rgba32f',
  )
  const output = target(4, 1, 'rgba32f')
  runProject3D(pass, flat, output, [1, 0, 0, 0, 1, 0, 1, 0, 1])
  const moved = read(output)
  expect([pixelAt(moved, 0, 0), pixelAt(moved, 3, 0)]).toEqual([
    [0.25, 0, 0, 1],
    [0, 0, 0, 0],
  ])
  // The weight grows from left to right and ends what is visible after two pixels.
  const ending = target(4, 1, 'rgba32f')
  runProject3D(pass, flat, ending, [1, 0, 1, 0, 1, 0, 0, 0, 0], 2)
  expect(pixelAt(read(ending), 3, 0)).toEqual([0, 0, 0, 0])
})

describe('a cut', () => {
  const layer = upload(picture(4, 1, () => [0, 1, 0, 1]))

  it('keeps one side of each line, with a soft or a hard edge', () => {
    const cut = (isSoft: boolean, c: number) => {
      const output = target(4, 1, 'rgba32f')
      runDepthCut(pass, { layer, output, sideLine: [0, 0, 1], cuts: [{ line: [1, 0, c], isSoft }] })
      return alphas(read(output), 0)
    }
    expect(cut(true, -2.25)).toEqual([0, 0, 0.75, 1])
    expect(cut(false, -2)).toEqual([0, 0, 1, 1])
  })

  it('back to a rectangle multiplies alpha only', () => {
    const output = target(4, 1, 'rgba32f')
    runClipRect(pass, layer, output, packSlots({ 0: centeredAt(2.25, 0.5), 20: [0, 0, 2, 20] }))
    const clipped = read(output)
    expect(alphas(clipped, 0)).toEqual([0, 0.75, 1, 0.25])
    expect(pixelAt(clipped, 1, 0)[1]).toBe(1)
  })
})

it('copies and crops pixel by pixel, and presents over a background', () => {
  const source = upload(
    picture(4, 4, (x, y) => [x / 4, y / 4, 0, 1]),
    'rgba32f',
  )
  const copy = target(4, 4, 'rgba32f')
  runCopy(pass, source, copy)
  expect(read(copy)).toEqual(read(source))
  const window = target(2, 2, 'rgba32f')
  runCrop(pass, source, window, 1, 2)
  expect(pixelAt(read(window), 1, 0)).toEqual([0.5, 0.5, 0, 1])
  const surface = target(2, 1)
  const frame = upload(picture(2, 1, (x) => [1, 0, 0, x / 2]))
  presentFrame(pass, frame.texture, { fbo: surface.fbo, width: 2, height: 1 }, { r: 0, g: 0, b: 1, a: 0.5 })
  expect([bytesAt(read(surface), 0, 0), bytesAt(read(surface), 1, 0)]).toEqual([
    [0, 0, 128, 128],
    [128, 0, 63, 192],
  ])
})
