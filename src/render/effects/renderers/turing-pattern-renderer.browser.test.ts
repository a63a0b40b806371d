import { describe, expect, it } from 'vitest'
import type { EvaluatedParams } from '../../../document/records/evaluated-types.ts'
import { effectDefinition } from '../../testing/effect-bench.ts'
import { picture, type Picture, pixelAt } from '../../testing/pass-bench.ts'
import { rendererBench } from '../../testing/renderer-bench.ts'
import { turingGrid, TuringPatternRenderer } from './turing-pattern-renderer.ts'

const SIZE = 128

/** A layer that begins at `left` in the buffer, at half opacity. */
function drawOn(params: EvaluatedParams, left = 16): Picture | null {
  const { tools, upload, draw } = rendererBench('rgba32f')
  const input = upload(picture(160, SIZE, (x) => (x >= left && x < left + SIZE ? [0.6, 0.6, 0.6, 0.5] : [0, 0, 0, 0])))
  const renderer = new TuringPatternRenderer(tools)
  const { passes } = effectDefinition('turing-pattern')
  const inverse = [1, 0, 0, 1, -left, 0] as const
  const space = { inverse, origin: { x: 0, y: 0 }, size: { x: SIZE, y: SIZE } }
  const drawSource = function* () {
    yield* []
    return null
  }
  const settings = { scale: 20, iterations: 30, ...params }
  return draw(renderer.render({ input, params: settings, resScale: 1, space, passes, drawSource }))
}

const column = (image: Picture | null, x: number) => Array.from({ length: SIZE }, (_, y) => pixelAt(image!, x, y))

describe('Turing Pattern', () => {
  it('has ten cells for each of its parts, but not too many on large layers', () => {
    expect(turingGrid({ x: 1000, y: 500 }, 40)).toEqual({ width: 250, height: 125, cell: 4, sigma: 40 / 26.16 })
    expect(turingGrid({ x: 6400, y: 10 }, 40)).toMatchObject({ width: 640, height: 1, cell: 10 })
  })

  it('has two colours in about equal parts, within the layer', () => {
    const black = { r: 0, g: 0, b: 0, a: 1 }
    const white = { r: 1, g: 1, b: 1, a: 1 }
    const drawn = drawOn({ darkColor: black, lightColor: white, influence: 0 })
    const pixels = Array.from({ length: SIZE }, (_, x) => column(drawn, x + 16)).flat()
    expect(pixels.filter(([red]) => red! < 0.1 || red! > 0.9).length / pixels.length).toBeGreaterThan(0.75)
    expect(pixels.reduce((sum, [red]) => sum + red!, 0) / pixels.length).toBeCloseTo(0.5, 0.9)
    expect([pixelAt(drawn!, 8, 60)[3], pixelAt(drawn!, 60, 60)[3]]).toEqual([0, expect.closeTo(0.5, 2)])
  })

  it('moves with the layer, and is the same in every frame', () => {
    const drawn = drawOn({})
    expect(drawOn({})).toEqual(drawn)
    expect(column(drawOn({}, 24), 68)).toEqual(column(drawn, 60))
    expect(column(drawOn({ seed: 1 }), 60)).not.toEqual(column(drawn, 60))
  })

  it('turns its stripes on after a whole turn', () => {
    const stripes = (angle: number) => drawOn({ pattern: 3, angle })
    expect(stripes(800)).toEqual(stripes(80))
    expect(stripes(800)).not.toEqual(stripes(360))
  })

  it('changes nothing at a mix of 0', () => {
    expect(drawOn({ mix: 0 })).toBeNull()
  })
})
