import { afterAll, describe, expect, it } from 'vitest'
import type { EffectInstance, Layer } from '../../../document/records/layer-types.ts'
import type { PathValue, PropertyValue } from '../../../document/records/value-types.ts'
import { effect, replacePasses } from '../../testing/layer-effects.ts'
import { bytesAt, passBench, type Picture } from '../../testing/pass-bench.ts'
import { box, drawFrame, nested, scene } from '../../testing/scene-bench.ts'
import { createEngineContext } from '../engine/create-engine-context.ts'

const size = { width: 8, height: 8 }
const red = { r: 1, g: 0, b: 0, a: 1 }
const blue = { r: 0, g: 0, b: 1, a: 1 }
const engine = createEngineContext(passBench().gl)

afterAll(
  replacePasses({
    // Paints the buffer: red by opacity, then green by place of the map.
    composite: [
      {
        main: 'fragColor = vec4(U_PARAMS0.x, U_PARAMS0.y / 8.0, texelFetch(uTex1, ivec2(gl_FragCoord.xy), 0).ba);',
        mapLayerParam: 'mapLayer',
        mapLayerOpacitySlot: 20,
        mapLayerRectSlot: 21,
      },
    ],
    // Blue where there was a layer before all effects.
    emboss: [
      {
        main: 'fragColor = vec4(0.0, 0.0, texelFetch(uTex1, ivec2(gl_FragCoord.xy), 0).r, 1.0);',
        needsLayerOriginal: true,
      },
    ],
    'fractal-noise': [{ main: 'fragColor = vec4(0.0, 1.0, 0.0, 1.0);' }],
    // One column of green for each instance, from its number on.
    sand: [
      {
        main: `vec4 map = texelFetch(uTex1, ivec2(4), 0);
               fragColor = gl_FragCoord.x > U_PARAMS0.x * 2.0 ? vec4(map.rgb, 1.0) : vec4(0.0);`,
        slots: (params) => ({ 20: Number(params['_instanceIndex'] ?? 0) }),
        mapLayerParam: 'instanceLayer',
        mapLayerOptional: true,
        mapLayerPositionIndependent: true,
      },
    ],
  }),
)

const left = (effects: EffectInstance[], changes: Partial<Layer> = {}) =>
  box(size, { size: { x: 4, y: 8 }, color: red, effects, ...changes })
const draw = (...layers: Layer[]) => drawFrame(engine, scene(8, 8, layers))

function rectangle(x: number, y: number, width: number, height: number): PathValue {
  const corner = (cx: number, cy: number) => ({ p: { x: cx, y: cy }, in: { x: 0, y: 0 }, out: { x: 0, y: 0 } })
  const vertices = [corner(x, y), corner(x + width, y), corner(x + width, y + height), corner(x, y + height)]
  return { closed: true, vertices }
}

describe('the effects of a layer', () => {
  it('change its picture one after the other', () => {
    const image = draw(left([effect('invert'), effect('gone'), effect('emboss')]))
    expect([bytesAt(image, 1, 1), bytesAt(image, 6, 1)]).toEqual([
      [0, 0, 255, 255],
      [0, 0, 0, 255],
    ])
  })

  it('end at the content, for those that fill it', () => {
    const image = draw(left([effect('fractal-noise')]))
    expect([bytesAt(image, 3, 1)[3], bytesAt(image, 4, 1)[3]]).toEqual([255, 0])
  })

  it('apply all masks where the first one stands', () => {
    const mask = (id: string, path: PathValue, mode: number) => ({
      ...effect('mask', { path: path as PropertyValue, mode }),
      id,
    })
    const layer = left([mask('a', rectangle(-2, -4, 4, 8), 0), effect('invert'), mask('b', rectangle(-2, -4, 4, 4), 1)])
    const image = draw(layer)
    expect([bytesAt(image, 1, 1)[3], bytesAt(image, 1, 6)]).toEqual([0, [0, 255, 255, 255]])
  })

  it('can show again what a mask hides, however far away', () => {
    const hole = effect('mask', { path: rectangle(-32, -4, 8, 8) as PropertyValue })
    const effects = [hole, effect('invert', { channel: 7 })]
    const image = drawFrame(
      engine,
      scene(64, 8, [box({ width: 64, height: 8 }, { size: { x: 64, y: 8 }, color: red, effects })]),
    )
    expect([bytesAt(image, 1, 1)[3], bytesAt(image, 60, 1)]).toEqual([0, [255, 0, 0, 255]])
  })
})

describe('a layer that an effect uses as its map', () => {
  const reads = (id: string) => left([effect('composite', { mapLayer: id })])
  const map = (changes: object = {}) =>
    box(size, { at: { x: 2, y: 0 }, size: { x: 4, y: 8 }, color: blue, id: 'map', visible: false, ...changes })

  it('comes with its picture, its opacity and its place', () => {
    const image = draw(reads('map'), map({ opacity: 60 }))
    expect([bytesAt(image, 3, 1), bytesAt(image, 6, 1)[3]]).toEqual([[153, 64, 255, 255], 0])
  })

  it('has its own effects, and its own opacity within collapsed compositions', () => {
    const child = scene(8, 8, [reads('map'), map({ opacity: 60, effects: [effect('invert')] })])
    const layer = nested(size, child, { continuousRaster: true })
    layer.transform = { ...layer.transform, opacity: { value: 50, keyframes: [] } }
    const comp = scene(8, 8, [layer])
    const image = drawFrame(engine, comp, { compositions: [comp, child] })
    expect(bytesAt(image, 3, 1)).toEqual([153, 64, 0, 128])
  })

  it.each([
    ['is missing', 'gone', {}],
    ['is not shown at the time', 'map', { inPoint: 1 }],
    ['is the layer itself', 'own', {}],
  ])('changes nothing when it %s', (_name, id, changes) => {
    const layer = { ...reads(id), id: 'own' }
    expect(bytesAt(draw(layer, map(changes)), 1, 1)).toEqual([255, 0, 0, 255])
  })

  it('ends when both use each other', () => {
    const other = map({ effects: [effect('composite', { mapLayer: 'own' })] })
    expect(bytesAt(draw({ ...reads('map'), id: 'own' }, other), 3, 1)).toEqual([255, 64, 0, 255])
  })

  it('is drawn once for each kind of particle, the first on top', () => {
    const params = { shape: 6, instanceLayer: 'a', instanceLayer_1: 'b' }
    const kinds = [
      box(size, { size: { x: 2, y: 2 }, color: red, id: 'a', visible: false }),
      box(size, { size: { x: 2, y: 2 }, color: blue, id: 'b', visible: false }),
    ]
    const image = draw(left([effect('sand', params)]), ...kinds)
    expect([bytesAt(image, 1, 1), bytesAt(image, 3, 1)]).toEqual([
      [255, 0, 0, 255],
      [255, 0, 0, 255],
    ])
  })
})

describe('error diffusion', () => {
  it('goes along with a layer that leaves the frame', () => {
    const gray = { r: 0.4, g: 0.3, b: 0.7, a: 1 }
    const dither = effect('dither', { type: 5, levels: 2 })
    const [whole, cut] = [0, -3].map((y) =>
      draw(box(size, { at: { x: 0, y }, size: { x: 8, y: 8 }, color: gray, effects: [dither] })),
    )
    const rows = ({ data }: Picture, from: number, to: number) => [...data.slice(32 * from, 32 * to)]
    expect(rows(cut!, 0, 5)).toEqual(rows(whole!, 3, 8))
  })

  it('gives a layer few colours in cells of its own, and keeps its outline', () => {
    const gray = { r: 0.4, g: 0.4, b: 0.4, a: 0.5 }
    const dither = effect('dither', { type: 5, levels: 2, pixelSize: 2 })
    const image = draw(box(size, { at: { x: 2, y: 2 }, size: { x: 4, y: 4 }, color: gray, effects: [dither] }))
    const at = (x: number, y: number) => bytesAt(image, x, y)
    expect([at(2, 2), at(3, 3), at(4, 2), at(5, 3), at(6, 2)[3]]).toEqual([
      [255, 255, 255, 128],
      [255, 255, 255, 128],
      [0, 0, 0, 128],
      [0, 0, 0, 128],
      0,
    ])
  })
})
