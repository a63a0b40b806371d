import { afterAll, describe, expect, it } from 'vitest'
import { runStepsSync, type Steps } from '../../../base/cooperative-tasks.ts'
import { applyAffine2D } from '../../../document/geometry/affine-2d.ts'
import { createLayer, staticProperty } from '../../../document/layers/layer-factory.ts'
import type { Layer } from '../../../document/records/layer-types.ts'
import type { LayerJob } from '../../content/raster/layer-job.ts'
import { effect, replacePasses } from '../../testing/layer-effects.ts'
import { bytesAt, passBench, picture, type Pixel } from '../../testing/pass-bench.ts'
import { box, centered, drawFrame, frameSteps, renderScene, scene } from '../../testing/scene-bench.ts'
import { createEngineContext } from '../engine/create-engine-context.ts'
import { splicedFrameSteps } from '../engine/spliced-layers.ts'
import { tightenAlphaRect } from './alpha-bounds.ts'

const size = { width: 8, height: 8 }
const red = { r: 1, g: 0, b: 0, a: 1 }
const blue = { r: 0, g: 0, b: 1, a: 1 }
const white = { r: 1, g: 1, b: 1, a: 1 }
const black = { r: 0, g: 0, b: 0, a: 1 }
const bench = passBench()
const engine = createEngineContext(bench.gl)

afterAll(
  replacePasses({
    composite: [{ main: 'fragColor = texelFetch(uTex1, ivec2(gl_FragCoord.xy), 0);', mapLayerParam: 'mapLayer' }],
    // One column of colour for each copy, from the table of places.
    vignette: [
      {
        main: `vec4 place = texelFetch(uTex1, ivec2(gl_FragCoord.x, 0), 0);
               fragColor = U_PARAMS0.x > 0.5 ? vec4((place.xy + 4.0) / 8.0, place.z, 1.0) : vec4(1.0);`,
        pathPlacementParam: 'pathLayer',
        pathPlacementFlagSlot: 20,
      },
    ],
  }),
)

describe('the rectangle round what a picture shows', () => {
  const opaque: Pixel = [1, 1, 1, 1]
  const find = (rect: { x: number; y: number; w: number; h: number }, isShown: (x: number, y: number) => boolean) => {
    const target = bench.upload(picture(300, 200, (x, y) => (isShown(x, y) ? opaque : [1, 1, 1, 0])))
    const result = runStepsSync(tightenAlphaRect(engine, target, rect))
    target.delete()
    return result
  }

  it('is exact, also where tiles hold several pixels', () => {
    const all = { x: 0, y: 0, w: 300, h: 200 }
    expect(find(all, (x, y) => x === 37 && y === 12)).toEqual({ x: 37, y: 12, w: 1, h: 1 })
    expect(find(all, (x, y) => x > 5 && x < 299 && y > 20 && y < 150)).toEqual({ x: 6, y: 21, w: 293, h: 129 })
    const fractional = { x: 10.5, y: 10.5, w: 20, h: 20 }
    expect(find(fractional, () => true)).toEqual({ x: 10, y: 10, w: 21, h: 21 })
  })

  it('is the given one when nothing shows', () => {
    expect(find({ x: 1, y: 2, w: 30, h: 40 }, () => false)).toEqual({ x: 1, y: 2, w: 30, h: 40 })
  })
})

describe('an effect', () => {
  it('finds the places of copies along the outline of another layer', () => {
    const guide = createLayer('shape', { ...scene(8, 8, []) }, { shapeKind: 'rectangle', shapeSize: { x: 8, y: 8 } })
    const layers = (id: string) => [
      box(size, { size: { x: 8, y: 8 }, color: red, effects: [effect('vignette', { pathLayer: id, copies: 4 })] }),
      { ...guide, id: 'guide', visible: false },
    ]
    const image = drawFrame(engine, scene(8, 8, layers('guide')))
    const middles = [0, 1, 2, 3].map((x) => bytesAt(image, x, 0).slice(0, 2))
    expect(middles.map(String)).toEqual(['128,0', '255,128', '128,255', '0,128'])
    expect(bytesAt(drawFrame(engine, scene(8, 8, layers('gone'))), 1, 1)).toEqual([255, 255, 255, 255])
  })

  it('on a layer in space sees its map where the composition shows it', () => {
    const layer = box(size, { size: { x: 16, y: 16 }, color: red, effects: [effect('composite', { mapLayer: 'map' })] })
    const position = staticProperty({ x: 4, y: 4, z: 3 }) as Layer['transform']['position']
    const far: Layer = { ...layer, threeD: true, transform: { ...layer.transform, position } }
    const map = box(size, { at: { x: 2, y: 2 }, size: { x: 4, y: 4 }, color: blue, id: 'map', visible: false })
    const image = drawFrame(engine, scene(8, 8, [far, map]))
    expect([bytesAt(image, 0, 4)[3], bytesAt(image, 3, 4), bytesAt(image, 7, 4)[3]]).toEqual([0, [0, 0, 255, 255], 0])
  })

  it.each([
    ['round a round shape', white, [], 255],
    ['that an effect has coloured', black, [effect('invert')], 255],
    ['that a key has made transparent', white, [effect('linear-color-key', { keyColor: white, tolerance: 10 })], 0],
  ])('reads nothing in the transparent pixels of a map: %s', async (_name, color, effects, inside) => {
    const round = centered('shape', size, { shapeKind: 'ellipse', shapeSize: { x: 8, y: 8 }, defaultFill: color })
    const map = { ...round, id: 'map', visible: false, effects }
    const stencil = effect('stencil', { stencilLayer: 'map', channel: 0 })
    const layer = box(size, { size: { x: 8, y: 8 }, color: red, effects: [stencil] })
    const image = await renderScene(scene(8, 8, [layer, map]))
    expect([bytesAt(image, 0, 0)[3], bytesAt(image, 4, 4)[3]]).toEqual([0, inside])
  })

  it('gets the layer in its own space, with the effects before it and all masks', () => {
    const layer = box(size, { size: { x: 4, y: 2 }, color: red, effects: [effect('invert'), effect('gone')] })
    const comp = scene(8, 8, [{ ...layer, transform: { ...layer.transform, rotation: staticProperty(90) } }])
    const frame = runStepsSync(
      splicedFrameSteps({ comp, time: 0, depth: 0, open: [], compositions: engine.frame.compositions }),
    )
    const job: LayerJob = { state: frame.layers[0]!, drawn: comp, time: 0 }
    // Sets up the engine for the composition.
    ;(frameSteps(engine, comp) as Steps<unknown>).return(undefined)
    const source = runStepsSync(engine.parts.effects.renderSource(job, 1))!
    const image = bench.read(source.target)
    engine.targets.release(source.target)
    const at = (x: number, y: number) => {
      const place = applyAffine2D(source.matrix, { x, y })
      return bytesAt(image, Math.floor(place.x), Math.floor(place.y))
    }
    expect([at(-1.5, 0.5), at(1.5, -0.5), at(0.5, 1.5)[3], at(2.5, 0.5)[3]]).toEqual([
      [0, 255, 255, 255],
      [0, 255, 255, 255],
      0,
      0,
    ])
    expect(engine.targets.usedCount).toBe(0)
  })
})
