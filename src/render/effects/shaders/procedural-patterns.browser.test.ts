import { describe, expect, it } from 'vitest'
import type { EvaluatedParams } from '../../../document/records/evaluated-types.ts'
import { drawEffect, type EffectJob } from '../../testing/effect-bench.ts'
import { bytesAt, picture, type Picture, type Pixel, pixelAt } from '../../testing/pass-bench.ts'

const FLOAT: EffectJob = { format: 'rgba32f' }
const WHITE: Pixel = [1, 1, 1, 1]
const BLACK: Pixel = [0, 0, 0, 1]
const CLEAR: Pixel = [0, 0, 0, 0]

const near = (values: readonly number[], digits = 3) => values.map((value) => expect.closeTo(value, digits) as number)
const row = (image: Picture, channel: number, y: number) =>
  Array.from({ length: image.width }, (_, x) => pixelAt(image, x, y)[channel]!)
const pixelsOf = (image: Picture) =>
  Array.from({ length: image.width * image.height }, (_, i) =>
    pixelAt(image, i % image.width, Math.floor(i / image.width)),
  )
const mean = (values: readonly number[]) => values.reduce((sum, value) => sum + value, 0) / values.length

const gray = picture(64, 64, () => [0.5, 0.5, 0.5, 1])
/** Each column has another grey. */
const columns = picture(10, 4, (x) => [x / 10, x / 10, x / 10, 1])
const disc = picture(48, 48, (x, y) => (Math.hypot(x - 23.5, y - 23.5) < 16 ? [4, 4, 4, 1] : CLEAR))

describe('Wrap', () => {
  it.each<[string, number, number, number[]]>([
    ['again', 0, 30, [7, 8, 9, 0, 1, 2, 3, 4, 5, 6]],
    ['again after more than one round', 0, 130, [7, 8, 9, 0, 1, 2, 3, 4, 5, 6]],
    ['mirrored', 1, 30, [2, 1, 0, 0, 1, 2, 3, 4, 5, 6]],
    ['stretched', 2, -20, [2, 3, 4, 5, 6, 7, 8, 9, 9, 9]],
    ['exactly as it was', 1, 0, [0, 1, 2, 3, 4, 5, 6, 7, 8, 9]],
  ])('shows what leaves the layer %s', (_name, extension, x, expected) => {
    const drawn = drawEffect('wrap', columns, { extension, offset: { x, y: 0 } }, FLOAT)
    expect(row(drawn, 0, 2).map((value) => value * 10)).toEqual(near(expected))
  })

  it('or nothing', () => {
    const drawn = drawEffect('wrap', columns, { extension: 3, offset: { x: 30, y: 50 } })
    expect([row(drawn, 3, 3), row(drawn, 3, 1)]).toEqual([[0, 0, 0, 1, 1, 1, 1, 1, 1, 1], Array(10).fill(0)])
  })
})

describe('Mosaic', () => {
  it('has tiles of one colour, without dark edges', () => {
    const drawn = pixelsOf(drawEffect('voronoi-mosaic', disc, { size: 8, gap: 0 }, FLOAT)).filter(
      (pixel) => pixel[3]! > 0.02,
    )
    expect([drawn.length > 500, Math.min(...drawn.map(([red]) => red!))]).toEqual([true, expect.closeTo(4, 2)])
  })

  it('is a plain grid without irregularity, with gaps of the given width', () => {
    const drawn = drawEffect('voronoi-mosaic', gray, {
      size: 8,
      irregularity: 0,
      gap: 2,
      gapColor: { r: 1, g: 0, b: 0, a: 1 },
    })
    expect([31, 32, 33, 38, 39].map((x) => bytesAt(drawn, x, 36)[0])).toEqual([255, 255, 128, 128, 255])
  })
})

describe('Hex Grid', () => {
  it('has lines of the given width, half of a cell from its middle', () => {
    const drawn = drawEffect('hex-grid', gray, { size: 20, border: 4 }, FLOAT)
    // The middle of a cell is that of the layer.
    expect([32, 39, 40, 41, 42, 43, 44].map((x) => pixelAt(drawn, x, 32)[3])).toEqual(near([0, 0, 1, 1, 1, 1, 0]))
    const blended = drawEffect('hex-grid', gray, { size: 20, border: 4, blend: 4, opacity: 50 }, FLOAT)
    expect([pixelAt(blended, 41, 32), pixelAt(blended, 32, 32)]).toEqual([
      near([0.5, 0.5, 0.5, 1]),
      near([0.5, 0.5, 0.5, 1]),
    ])
  })

  it('keeps its tone where its cells are as small as pixels', () => {
    const tone = (size: number, border: number) =>
      mean(pixelsOf(drawEffect('hex-grid', gray, { size, border }, FLOAT)).map((pixel) => pixel[3]!))
    expect([tone(16, 4), tone(1, 0.25)]).toEqual(near([0.4375, 0.4375], 1.3))
  })
})

describe('Wave Texture', () => {
  it.each<[string, EvaluatedParams, number[]]>([
    // Waves are 16 pixels long and begin in the middle, between two pixels.
    ['Sine', {}, [0.5, 3.5, 7.5, 11.5].map((x) => 0.5 - 0.5 * Math.cos((Math.PI * x) / 8))],
    ['Saw', { profile: 1 }, [0.5, 3.5, 7.5, 11.5].map((x) => x / 16)],
    ['Triangle', { profile: 2 }, [0.5, 3.5, 7.5, 11.5].map((x) => 1 - Math.abs(x / 8 - 1))],
    ['Rings', { type: 1, profile: 1 }, [0.5, 3.5, 7.5, 11.5].map((x) => Math.hypot(x, 0.5) / 16)],
    ['half a wave later', { profile: 1, phase: 180 }, [0.5, 3.5, 7.5, 11.5].map((x) => (x / 16 + 0.5) % 1)],
    ['after many waves', { profile: 1, phase: 72_180 }, [0.5, 3.5, 7.5, 11.5].map((x) => (x / 16 + 0.5) % 1)],
  ])('%s', (_name, params, expected) => {
    const drawn = drawEffect('wave-texture', gray, { scale: 2, ...params }, FLOAT)
    expect([32, 35, 39, 43].map((x) => pixelAt(drawn, x, 32)[0])).toEqual(near(expected, 1.8))
  })

  it('is plain where its waves are finer than pixels', () => {
    expect(new Set(row(drawEffect('wave-texture', gray, { scale: 0.1 }, FLOAT), 0, 9))).toEqual(new Set([0.5]))
  })
})

describe('Average Color', () => {
  const half = picture(80, 70, (x) => (x < 40 ? [1, 0, 0, 1] : x < 60 ? [0, 0, 1, 0.5] : CLEAR))

  it('weighs colours by their alpha', () => {
    const whole = { width: 80, height: 70 }
    const [red, blue] = [40 / 50, 10 / 50]
    const drawn = drawEffect('average-color', half, whole, FLOAT)
    expect([pixelAt(drawn, 3, 3), pixelAt(drawn, 50, 3), pixelAt(drawn, 70, 3)[3]]).toEqual([
      near([red, 0, blue, 1], 1.7),
      near([red, 0, blue, 0.5], 1.7),
      0,
    ])
    expect(pixelAt(drawEffect('average-color', half, { ...whole, preserveAlpha: 0 }, FLOAT), 70, 3)).toEqual(
      near([red, 0, blue, 50 / 80], 1.7),
    )
  })

  it('looks only at its area', () => {
    const drawn = drawEffect(
      'average-color',
      half,
      { center: { x: -30, y: 0 }, width: 10, height: 10, blend: 50 },
      FLOAT,
    )
    expect(pixelAt(drawn, 50, 3)).toEqual(near([0.5, 0, 0.5, 0.5]))
    const nowhere = drawEffect('average-color', half, { center: { x: 35, y: 0 }, width: 5, height: 5 }, FLOAT)
    expect(pixelAt(nowhere, 50, 3)).toEqual(near([0, 0, 1, 0.5]))
  })
})

describe('Scribble', () => {
  const strokes = (params: EvaluatedParams) =>
    row(
      drawEffect(
        'scribble',
        picture(8, 64, () => WHITE),
        { angle: 0, roughness: 0, chalk: 0, ...params },
        FLOAT,
      ),
      3,
      0,
    )

  it('draws stroke after stroke, there and back', () => {
    const drawn = (progress: number) => {
      const image = drawEffect(
        'scribble',
        picture(16, 64, () => WHITE),
        { angle: 0, roughness: 0, chalk: 0, spacing: 16, width: 4, progress },
        FLOAT,
      )
      return [0, 16, 32, 48].map((y) => row(image, 3, y).filter((alpha) => alpha > 0.5).length)
    }
    // Five strokes, of which the second runs back.
    expect([drawn(0), drawn(30), drawn(100)]).toEqual([
      [0, 0, 0, 0],
      [16, 8, 0, 0],
      [16, 16, 16, 16],
    ])
    expect(strokes({ width: 1, spacing: 200 })[3]).toBeCloseTo(0.5, 3)
  })
})

describe('Sticky Note', () => {
  const page = picture(64, 64, (x) => [x / 64, 0, 0, 1])
  const settings = { radius: 0.1, shadow: 0, curlShadow: 0 }

  it('folds the page at half of the way that its corner was pulled', () => {
    // From (32, 32) to (0, 32): the fold stands upright at 16, and the back reaches from there to 0.
    const drawn = drawEffect('stick-note', page, { ...settings, center: { x: 0, y: 32 }, backPage: 0 }, FLOAT)
    expect([20, 36, 44].map((x) => pixelAt(drawn, x, 40)[0])).toEqual(
      near([20 / 64, (95 - 36) / 64, (95 - 44) / 64], 1.9),
    )
    expect([pixelAt(drawn, 46, 40)[3], pixelAt(drawn, 50, 40)[3]]).toEqual([1, 0])
  })

  it('hardly lifts a page whose corner is held just past one of its edges', () => {
    for (const center of [
      { x: 36, y: 31 },
      { x: 31, y: 36 },
    ]) {
      const drawn = drawEffect('stick-note', page, { ...settings, center }, FLOAT)
      expect([pixelAt(drawn, 4, 4), pixelAt(drawn, 50, 50)]).toEqual([pixelAt(page, 4, 4), pixelAt(page, 50, 50)])
    }
  })

  it('shows the colour of its back, and the page below a thin one', () => {
    const back = { r: 0, g: 1, b: 0, a: 1 }
    const at = (params: EvaluatedParams) =>
      pixelAt(
        drawEffect('stick-note', page, { ...settings, center: { x: 0, y: 32 }, backColor: back, ...params }, FLOAT),
        40,
        40,
      )
    expect([at({}), at({ backOpacity: 50 })]).toEqual([near([0, 1, 0, 1]), near([20 / 64, 0.5, 0, 1], 2)])
  })

  it('throws a shadow on the page, and leaves it alone when nothing is pulled', () => {
    const lit = drawEffect(
      'stick-note',
      page,
      { ...settings, center: { x: 0, y: 32 }, shadow: 100, softness: 10 },
      FLOAT,
    )
    expect([pixelAt(lit, 31, 40)[0]! < 0.8 * (31 / 64), pixelAt(lit, 5, 40)[0]]).toEqual([
      true,
      expect.closeTo(5 / 64, 3),
    ])
    expect(drawEffect('stick-note', page, { center: { x: 40, y: 40 } }, FLOAT)).toEqual(page)
    expect(
      bytesAt(
        drawEffect(
          'stick-note',
          picture(8, 8, () => BLACK),
          {},
        ),
        0,
        0,
      ),
    ).toEqual([0, 0, 0, 255])
  })
})
