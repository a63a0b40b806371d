import { beforeAll, describe, expect, it, vi } from 'vitest'
import { PATIENCE_MS } from '../../../tools/patience.ts'
import { createLayer, staticProperty } from '../../document/layers/layer-factory.ts'
import type { Asset, ColorManagementSettings, Composition } from '../../document/records/document-types.ts'
import type { Layer } from '../../document/records/layer-types.ts'
import { effect } from '../testing/layer-effects.ts'
import { managedColors } from '../testing/managed-colors.ts'
import { differentPixels, largestDifference, passBench, type Picture } from '../testing/pass-bench.ts'
import { box, centered, nested, paintedImage, renderScene, scene, sharedEngine } from '../testing/scene-bench.ts'
import { MAP_LAYER_ID, TELLING_EFFECTS, tellingEffect } from '../testing/telling-settings.ts'

// Switching colour management on must not change what an effect's settings do.

const SIZE = { width: 480, height: 270 }
const FRAME = { width: 48, height: 27 }
const PIXELS = FRAME.width * FRAME.height

let settings: ColorManagementSettings
let patches: Asset
beforeAll(async () => {
  settings = await managedColors()
  patches = await paintedImage('patches', SIZE, (context) => {
    for (let i = 0; i < 72; i++) {
      const [column, row] = [i % 12, Math.floor(i / 12)]
      const grey = 20 * column + row
      const hue = `hsl(${30 * column}, ${30 + 30 * row}%, ${25 + 15 * row}%)`
      context.fillStyle = row < 3 ? hue : `rgb(${grey}, ${grey}, ${grey})`
      context.fillRect(40 * column, 45 * row, 40, 45)
    }
  })
})

async function draw(comp: Composition, compositions: Composition[], workingSpace: string | null): Promise<Picture> {
  const engine = sharedEngine(passBench().gl)
  if (workingSpace) engine.colorManagement = { ...settings, workingSpace }
  const { signal } = new AbortController()
  try {
    return await renderScene(comp, { ...FRAME, time: 1.1, assets: [patches], compositions, mode: 'export', signal })
  } finally {
    delete engine.colorManagement
  }
}

const whole = { size: { x: SIZE.width, y: SIZE.height } }
const orange = { r: 0.8, g: 0.4, b: 0.2, a: 1 }
const picture = () => centered('image', SIZE, { assetId: patches.id })
const map = (color = { r: 0.4, g: 0.6, b: 0.3, a: 1 }) =>
  box(SIZE, { ...whole, color, id: MAP_LAYER_ID, visible: false })

/** Their float formulas go on where bytes end at black and white. */
const LEAVES_RANGE = new Map([
  ['brightness-contrast', 12],
  ['levels-rgba', 35],
  ['color-correction', 42],
])
/** These mix or blend the layer with something else, as layers are blended: with light. */
const BLENDS_LIGHT = new Set(['composite', 'voronoi-mosaic', 'inner-shadow'])

describe('in the logarithmic space, which is furthest from a display', () => {
  const effects = TELLING_EFFECTS.filter(
    ({ id, textOnly, pathOnly }) => !textOnly && !pathOnly && !BLENDS_LIGHT.has(id),
  )

  it.each(effects.map((definition) => [definition.id, definition] as const))('%s', async (id, definition) => {
    // Whatever moves or mixes light is shown one colour, of which every mixture is the same.
    const layer = definition.inDisplayColors === true ? picture() : box(SIZE, { ...whole, color: orange })
    const comp = scene(SIZE.width, SIZE.height, [{ ...layer, effects: [tellingEffect(definition)] }, map()])
    const [own, managed] = [await draw(comp, [], null), await draw(comp, [], 'ACEScct')]
    expect(differentPixels(own, managed, LEAVES_RANGE.get(id) ?? 2)).toBeLessThan(PIXELS / 50)
  })
})

describe('in every working space', () => {
  // Within 0 to 1, as float frames lose nothing in between.
  const levels = effect('levels', { gamma: 1.3, outBlack: 0.1, outWhite: 0.9 })
  const curve = effect('exposure', { exposure: -0.5 })
  const blur = effect('gaussian-blur', { radius: 20 })
  const graded = (layer: Layer, ...effects: Layer['effects']) => ({ ...layer, effects })
  const child = () => scene(SIZE.width, SIZE.height, [graded(picture(), levels)])
  const adjustment = () =>
    graded({ ...createLayer('solid', { ...child() }), adjustment: true, inPoint: 0, outPoint: 10 }, levels)
  const flat = (changes: Partial<Layer>) => box(SIZE, { ...whole, color: orange, ...changes })

  const scenes: Record<string, () => Layer[] | { layers: Layer[]; child: Composition }> = {
    'grades that follow each other': () => [graded(picture(), levels, curve)],
    'grades with a blur between them': () => [graded(flat({}), levels, blur, curve)],
    'an adjustment layer': () => [adjustment(), picture()],
    'an adjustment layer over another': () => [adjustment(), adjustment(), picture()],
    'a nested composition with a grade of its own': () => {
      const inner = child()
      return { layers: [graded(nested(SIZE, inner), curve)], child: inner }
    },
    'a nested composition that gives way to its layers': () => {
      const inner = child()
      return { layers: [nested(SIZE, inner, { continuousRaster: true })], child: inner }
    },
    'a half transparent layer': () => {
      const layer = flat({ effects: [levels] })
      return [{ ...layer, transform: { ...layer.transform, opacity: staticProperty(50) } }]
    },
    'a matte by luminance': () => [
      { ...picture(), id: 'matte', visible: false },
      flat({ matteLayerId: 'matte', matteSource: 'luma' }),
    ],
    'a fill that runs between two colours': () => [graded(picture(), effect('fill', { fillType: 1 }))],
    'echoes that are added up': () => [
      graded(picture(), effect('ghosts', { echoTime: -100, numEchoes: 1, decay: 0.5 })),
    ],
  }

  it.each(Object.entries(scenes))('%s', async (_name, build) => {
    const built = build()
    const { layers, child: inner } = Array.isArray(built) ? { layers: built, child: null } : built
    const comp = scene(SIZE.width, SIZE.height, layers)
    const compositions = inner ? [inner] : []
    const own = await draw(comp, compositions, null)
    for (const space of ['ACEScg', 'ACEScct', 'sRGB Encoded Rec.709 (sRGB)']) {
      expect([space, differentPixels(own, await draw(comp, compositions, space), 2)]).toEqual([space, 0])
    }
  })

  it('particles on a ramp between two colours', async () => {
    const still = { rate: 25, speed: 0, lifetime: 9, lifeVariation: 0, fadeIn: 0, fadeOut: 0, drag: 0, inertia: 0 }
    const square = { shape: 1, size: 500, sizeVariation: 0, endSize: 100, rotationVariation: 0 }
    const stops = [orange, { r: 0.1, g: 0.6, b: 0.9, a: 1 }].map((color, pos) => ({ pos, color }))
    const emitter = effect('particle-emitter', { ...still, ...square, colorMode: 4, randomRamp: stops })
    const comp = scene(SIZE.width, SIZE.height, [
      box(SIZE, { at: { x: 240, y: 135 }, size: { x: 1e-5, y: 1e-5 }, color: orange, effects: [emitter] }),
    ])
    const complete = (space: string | null) =>
      vi.waitFor(async () => {
        const image = await draw(comp, [], space)
        expect(sharedEngine(passBench().gl).frameIncomplete).toBe(false)
        return image
      }, PATIENCE_MS)
    const own = await complete(null)
    expect(own.data[3]).toBe(1)
    expect(differentPixels(own, await complete('ACEScg'), 2)).toBe(0)
  })

  it.each(['glow', 'cc-light-rays'])('the light of %s beside its layer', async (id) => {
    const lamp = box(SIZE, { at: { x: 200, y: 100 }, size: { x: 80, y: 70 }, color: orange, effects: [effect(id)] })
    const comp = scene(SIZE.width, SIZE.height, [lamp], { bgColor: { r: 0, g: 0, b: 0, a: 1 } })
    expect(differentPixels(await draw(comp, [], null), await draw(comp, [], 'ACEScg'), 3)).toBeLessThan(PIXELS / 100)
  })

  it('lamps out of focus', async () => {
    const lamp = (x: number) => box(SIZE, { at: { x, y: 120 }, size: { x: 40, y: 40 }, color: orange })
    const ground = box(SIZE, { ...whole, color: { r: 0.2, g: 0.2, b: 0.3, a: 1 } })
    const night = { ...scene(SIZE.width, SIZE.height, [lamp(100), lamp(300), ground]), id: 'night' }
    const comp = scene(SIZE.width, SIZE.height, [graded(nested(SIZE, night), effect('lens-blur', { radius: 60 }))])
    const [own, managed] = [await draw(comp, [night], null), await draw(comp, [night], 'ACEScg')]
    expect(largestDifference(own, managed)).toBeLessThan(6)
  })

  it('levels that leave nothing but black and white', async () => {
    const hard = effect('levels-rgba', { rgbInputBlack: 0.5, rgbInputWhite: 0.5, rgbGamma: 0.1 })
    const comp = scene(SIZE.width, SIZE.height, [graded(flat({}), hard)])
    expect(differentPixels(await draw(comp, [], null), await draw(comp, [], 'ACEScg'), 2)).toBe(0)
  })

  it('a grey map moves nothing', async () => {
    const moving = effect('displacement-map', { mapLayer: MAP_LAYER_ID, maxDisp: { x: 90, y: 90 } })
    const frameWith = (...effects: Layer['effects']) =>
      draw(
        scene(SIZE.width, SIZE.height, [graded(picture(), ...effects), map({ r: 0.5, g: 0.5, b: 0.5, a: 1 })]),
        [],
        'ACEScg',
      )
    expect(differentPixels(await frameWith(), await frameWith(moving), 2)).toBe(0)
  })
})
