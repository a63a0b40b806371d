/*
 * Renders small scenes in a browser and checks the pixels where layers end: no trace of an
 * effect's drawing region, no dark fringes, no false outlines and no seams. Most tests build a 64
 * by 48 scene with `draw`, turn the picture into a list of pixels with `pixelsOf` and compare the
 * colours that `different` finds in it. The bytes are premultiplied, so white at half alpha has
 * about 128 in all four channels.
 */
import { beforeAll, describe, expect, it } from 'vitest'
import { staticProperty, vec2 } from '../../../document/layers/layer-factory.ts'
import type { EvaluatedParams } from '../../../document/records/evaluated-types.ts'
import type { EffectInstance } from '../../../document/records/layer-types.ts'
import { installEffectCatalogue } from '../../effects/catalogue/builtin-effects.ts'
import { defaultValues, drawEffect, effectDefinition } from '../../testing/effect-bench.ts'
import { effect } from '../../testing/layer-effects.ts'
import { bytesAt, picture, type Picture } from '../../testing/pass-bench.ts'
import { box, nested, renderScene, scene, textLayer, transformed } from '../../testing/scene-bench.ts'

// What effects do where a layer ends.

const SIZE = { width: 64, height: 48 }
const WHITE = { r: 1, g: 1, b: 1, a: 1 }

// Definitions are looked up when `withDefaults` runs, so call it inside a test. The tables of
// `it.each` are built before this hook and can hold only ids and params.
beforeAll(installEffectCatalogue)

const withDefaults = (id: string, params: EvaluatedParams = {}) =>
  effect(id, { ...defaultValues(effectDefinition(id)), ...params })

/** A white square from 22, 14 to 42, 34, unless it has another size. The picture is premultiplied. */
function draw(effects: EffectInstance[], size = { x: 20, y: 20 }, color = WHITE): Promise<Picture> {
  // Centres the box; a size equal to the frame's puts it at 0, 0.
  const at = { x: (SIZE.width - size.x) / 2, y: (SIZE.height - size.y) / 2 }
  return renderScene(scene(SIZE.width, SIZE.height, [box(SIZE, { at, size, color, effects })]))
}

/**
 * Row by row: in a picture 64 wide, index 70 is the pixel at 6, 1.
 */
const pixelsOf = (image: Picture) =>
  Array.from({ length: image.width * image.height }, (_unused, at) =>
    bytesAt(image, at % image.width, Math.floor(at / image.width)),
  )

/**
 * Sorted as text, not by number, so the expected lists must be in that order too: '0,0,0,255'
 * comes before '255,0,0,255'.
 */
const different = (pixels: number[][]) => [...new Set(pixels.map((pixel) => pixel.join()))].toSorted()

describe('an effect that makes transparent pixels opaque', () => {
  const [CLEAR, RED, LIGHT, DARK] = ['0,0,0,0', '255,0,0,255', '255,255,255,255', '0,0,0,255']

  // The first effect gives the square its colour and the second makes clear pixels opaque. A
  // single expected colour means that all pixels of the frame are alike, with no trace of the
  // square.
  it.each<[string, string, EvaluatedParams, string[]]>([
    ['fill', 'invert', { channel: 7 }, [CLEAR, RED]],
    ['fill', 'minimax', { operation: 0, channel: 1, radius: 8 }, [CLEAR, RED]],
    ['fill', 'swap-channels', { takeAlpha: 0 }, [RED]],
    ['fill', 'swap-hsv', { takeAlpha: 2 }, [RED]],
    ['invert', 'swap-channels', { takeAlpha: 4 }, [CLEAR, LIGHT]],
    ['invert', 'swap-channels', { takeAlpha: 5 }, [DARK, LIGHT]],
  ])('shows no region that %s was drawn in: %s %j', async (first, second, params, colors) => {
    const image = await draw([
      withDefaults(first, first === 'fill' ? { color: { ...WHITE, g: 0, b: 0 } } : {}),
      withDefaults(second, params),
    ])
    // The full list of colours is compared, so even one pixel of another shade at a region's
    // border fails.
    expect(different(pixelsOf(image))).toEqual(colors)
    // Just outside the square and well outside its region.
    expect(bytesAt(image, 15, 24)).toEqual(bytesAt(image, 21, 24))
  })
})

describe('a white shape', () => {
  // The square is 20 wide, or 2.5 cells of 8, so at least one of its edges cuts through a cell.
  // There, clear pixels could darken the white.
  it.each<[string, EvaluatedParams]>([
    ['dither', { type: 0, pixelSize: 8 }],
    ['dither', { type: 5, pixelSize: 8 }],
    ['minimax', { operation: 0, channel: 2, radius: 4.5 }],
    ['minimax', { operation: 0, channel: 2, radius: 12.5 }],
  ])('keeps a white edge under %s %j', async (id, params) => {
    const shown = pixelsOf(await draw([withDefaults(id, params)])).filter(([, , , alpha]) => alpha! > 0)
    // The square has 20 × 20 = 400 pixels. Without this, an empty or shrunken picture would pass
    // the next check.
    expect(shown.length).toBeGreaterThanOrEqual(400)
    // In premultiplied white, red equals alpha. A greater alpha means a darkened pixel; 1 is left
    // for rounding.
    expect(Math.max(...shown.map(([red, , , alpha]) => alpha! - red!))).toBeLessThanOrEqual(1)
  })

  it('is shaded by Inner Shadow also where its edge is half transparent', () => {
    // Clear up to x 4, half transparent at 5 and opaque from 6 on, drawn by the effect alone
    // without a scene.
    const soft = picture(20, 4, (x) => [1, 1, 1, x < 5 ? 0 : x === 5 ? 0.5 : 1])
    const params = { opacity: 100, direction: 90, distance: 5, softness: 0, shadowColor: { r: 0, g: 0, b: 0, a: 1 } }
    const drawn = drawEffect('inner-shadow', soft, params)
    // At x 5 the white turns black and keeps its half alpha, 128. At x 15 the pixel lies deeper
    // than the shadow's distance of 5 and stays white.
    expect([bytesAt(drawn, 5, 2), bytesAt(drawn, 15, 2)]).toEqual([
      [0, 0, 0, 128],
      [255, 255, 255, 255],
    ])
  })
})

it('Find Edges outlines shapes, but not films, photos and compositions', async () => {
  const edges = withDefaults('edge-detect')
  // Clear around the square, black inside it and white for the outline.
  expect(different(pixelsOf(await draw([edges])))).toEqual(['0,0,0,0', '0,0,0,255', '255,255,255,255'])
  const white = scene(SIZE.width, SIZE.height, [box(SIZE, { size: { x: SIZE.width, y: SIZE.height }, color: WHITE })])
  const layer = nested(SIZE, white, { effects: [edges] })
  // At 100 the layer's border falls on the frame's, at 50 it lies inside the picture, where a
  // false outline would show as white.
  for (const scale of [100, 50]) {
    const comp = scene(SIZE.width, SIZE.height, [transformed(layer, { scale: staticProperty(vec2(scale)) })])
    // Clear pixels are left out because at half size the layer no longer fills the frame.
    const shown = pixelsOf(await renderScene(comp, { compositions: [white] })).filter(([, , , alpha]) => alpha! > 0)
    expect(different(shown)).toEqual(['0,0,0,255'])
  }
})

describe('a solid that fills the frame', () => {
  const FRAME = { x: SIZE.width, y: SIZE.height }

  it('stays opaque in its corners under a generated picture', async () => {
    const alphas = pixelsOf(await draw([withDefaults('fractal-noise')], FRAME)).map(([, , , alpha]) => alpha!)
    expect(Math.min(...alphas)).toBe(255)
  })

  it('grows no seam where the cells of a Turing Pattern reach beyond it', async () => {
    const settings = { scale: 14, noise: 0, iterations: 20 }
    const image = await draw([withDefaults('turing-pattern', settings)], FRAME, { r: 0.1, g: 0.1, b: 0.1, a: 1 })
    // Bytes are reduced to steps of 32, so 26 becomes 1 and 255 becomes 8. Slight differences
    // vanish, while a visible seam would leave a second colour.
    expect(different(pixelsOf(image).map((pixel) => pixel.map((byte) => Math.round(byte / 32))))).toHaveLength(1)
  })
})

it('a text that is larger than the composition, and scaled down, is wiped away evenly', async () => {
  const shares: number[] = []
  // 0 comes first, as its sum is the whole that the others are divided by.
  for (const completion of [0, 10, 50, 90]) {
    const text = transformed(textLayer(SIZE, 'IIIIIIIIIIIIIIIIIIIIIIII', 40), { scale: staticProperty(vec2(15, 15)) })
    const layer = { ...text, effects: [withDefaults('linear-wipe', { completion })] }
    const { data } = await renderScene(scene(SIZE.width, SIZE.height, [layer]))
    // Every fourth byte is alpha, so the sum tells how much of the text is left, soft edges
    // included.
    shares.push(data.reduce((sum, value, at) => sum + (at % 4 === 3 ? value : 0), 0))
  }
  const [whole = 0, ...left] = shares
  // One decimal digit allows a difference below 0.05: at 10 percent, between 0.85 and 0.95 of the
  // text must remain. A wipe measured over an area other than the text's own would miss these
  // shares.
  expect(left.map((share) => share / whole)).toEqual([0.9, 0.5, 0.1].map((share) => expect.closeTo(share, 1) as number))
})
