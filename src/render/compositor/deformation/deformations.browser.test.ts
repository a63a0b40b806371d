import { afterEach, describe, expect, it, vi } from 'vitest'
import { runStepsSync } from '../../../base/cooperative-tasks.ts'
import type { Composition } from '../../../document/records/document-types.ts'
import type { EffectInstance } from '../../../document/records/layer-types.ts'
import type { PropertyValue } from '../../../document/records/value-types.ts'
import { PUPPET_OVERLAY_MESHES } from '../../content/puppet/overlay-meshes.ts'
import { installEffectCatalogue } from '../../effects/catalogue/builtin-effects.ts'
import { effect } from '../../testing/layer-effects.ts'
import { bytesAt, passBench, type Picture, pixelAt } from '../../testing/pass-bench.ts'
import { box, drawFrame, frameSteps, scene, textLayer } from '../../testing/scene-bench.ts'
import { createEngineContext } from '../engine/create-engine-context.ts'

const size = { width: 96, height: 64 }
const orange = { r: 1, g: 0.5, b: 0.25, a: 1 }
installEffectCatalogue()
const engine = createEngineContext(passBench().gl)

/** Each pin with its place at rest and now. */
function puppet(pins: readonly (readonly [x: number, y: number, toX: number, toY: number])[]): EffectInstance {
  const data = pins.map(([restX, restY], index) => ({ id: `pin_${index + 1}`, restX, restY }))
  const places = pins.map(([, , x, y], index) => [`pin_${index + 1}`, { x, y }])
  return effect('puppet', { meshData: { pins: data } as unknown as PropertyValue, ...Object.fromEntries(places) })
}

/** 60 × 20 pixels in the middle. */
function bar(effects: EffectInstance[], changes: Partial<Parameters<typeof box>[1]> = {}): Composition {
  const layer = box(size, {
    id: 'bar',
    at: { x: 18, y: 22 },
    size: { x: 60, y: 20 },
    color: orange,
    effects,
    ...changes,
  })
  return scene(96, 64, [layer])
}

const bent = puppet([
  [-25, 0, -25, 8],
  [0, 0, 0, -12],
  [25, 0, 25, 8],
])

function visible({ data }: Picture): number[][] {
  const pixels: number[][] = []
  for (let k = 0; k < data.length; k += 4) if (data[k + 3]! > 0.02) pixels.push([...data.subarray(k, k + 4)])
  return pixels
}

/** Visible pixels whose colour isn't that of the bar. */
const stained = (image: Picture, tolerance: number) =>
  visible(image).filter(([r, g, b]) => Math.max(Math.abs(r! - 1), Math.abs(g! - 0.5), Math.abs(b! - 0.25)) > tolerance)

const alphaSum = (image: Picture) => visible(image).reduce((sum, [, , , a]) => sum + a!, 0)

afterEach(() => {
  vi.restoreAllMocks()
  engine.publishesMeshes = false
  engine.parts.deformations.releaseDocument?.(new Set())
})

describe('a layer with puppet pins', () => {
  it('stays as it is while the pins rest, and moves with them pixel by pixel', () => {
    const plain = drawFrame(engine, bar([]))
    expect(
      drawFrame(
        engine,
        bar([
          puppet([
            [-20, 0, -20, 0],
            [20, 0, 20, 0],
          ]),
        ]),
      ).data,
    ).toEqual(plain.data)
    const moved = drawFrame(
      engine,
      bar([
        puppet([
          [-20, 0, -10, 5],
          [20, 0, 30, 5],
        ]),
      ]),
    )
    expect([
      bytesAt(moved, 27, 27)[3],
      bytesAt(moved, 28, 27),
      bytesAt(moved, 87, 46),
      bytesAt(moved, 88, 46)[3],
    ]).toEqual([0, [255, 128, 64, 255], [255, 128, 64, 255], 0])
  })

  it('bends, and keeps its colour and about its area', () => {
    const image = drawFrame(engine, bar([bent]))
    expect([bytesAt(image, 48, 20)[3], bytesAt(image, 48, 36)[3], bytesAt(image, 24, 42)[3]]).toEqual([255, 0, 255])
    expect(stained(image, 0.01)).toEqual([])
    expect(alphaSum(image) / 1200).toBeGreaterThan(0.95)
    expect(alphaSum(image) / 1200).toBeLessThan(1.2)
  })

  it('is bent as a whole where an effect on its path has made it larger', () => {
    const grown = drawFrame(engine, bar([effect('offset-path', { amount: 6 }), bent]))
    const large = drawFrame(engine, bar([bent], { at: { x: 12, y: 16 }, size: { x: 72, y: 32 } }))
    const differences = grown.data.map((value, index) => Math.abs(value - large.data[index]!))
    expect(differences.reduce((sum, value) => sum + value, 0) / alphaSum(large)).toBeLessThan(0.02)
  })

  it('leaves nothing in the gaps that open between its letters', async () => {
    const frame = { width: 160, height: 90 }
    const pulled = puppet([
      [-45, 0, -45, -15],
      [0, 0, 0, 10],
      [45, 0, 45, -15],
    ])
    const comp = scene(160, 90, [{ ...textLayer(frame, 'Puppet', 30), effects: [pulled] }])
    const image = await vi.waitUntil(() => {
      engine.frameIncomplete = false
      const drawn = drawFrame(engine, comp)
      return !engine.frameIncomplete && drawn
    })
    const isVisible = (x: number, y: number) => image.data[4 * (y * frame.width + x) + 3]! > 0.05
    const steps = [-2, -1, 0, 1, 2]
    const specks = Array.from(
      { length: 160 * 90 },
      (_, index) => [index % 160, Math.floor(index / 160)] as const,
    ).filter(
      ([x, y]) => isVisible(x, y) && steps.flatMap((dy) => steps.filter((dx) => isVisible(x + dx, y + dy))).length < 3,
    )
    expect(specks).toEqual([])
  })

  it('has the same clean colours in float frames', () => {
    const steps = frameSteps(engine, bar([bent], { opacity: 100 }))
    engine.frame = { ...engine.frame, isFloat: true }
    engine.targets.format = 'rgba32f'
    const target = runStepsSync(steps)
    const image = passBench().read(target)
    engine.targets.release(target)
    expect(stained(image, 1e-4)).toEqual([])
    expect(pixelAt(image, 48, 20)[3]).toBe(1)
  })

  it('shows parts that lie outside of the frame at rest', () => {
    const comp = bar(
      [
        puppet([
          [-20, 0, 30, 0],
          [20, 0, 70, 0],
        ]),
      ],
      {},
    )
    const layer = comp.layers[0]!
    const position = { ...layer.transform.position, value: { x: -20, y: 32 } }
    const image = drawFrame(engine, { ...comp, layers: [{ ...layer, transform: { ...layer.transform, position } }] })
    expect([bytesAt(image, 1, 32)[3], bytesAt(image, 58, 32)[3], bytesAt(image, 61, 32)[3]]).toEqual([255, 255, 0])
  })

  it('is looked at again only when it may have changed, and keeps its mesh as long as it looks the same', () => {
    engine.publishesMeshes = true
    const sources = vi.spyOn(engine.parts.effects, 'renderSource')
    const draw = (effects: EffectInstance[], time = 0, height = 20) => {
      const shape = { id: 'bar', at: { x: 18, y: 22 }, size: { x: 60, y: height }, color: orange, effects }
      drawFrame(engine, scene(96, 64, [box(size, shape)]), { time })
      return PUPPET_OVERLAY_MESHES.get('bar')!.rest
    }
    const other = puppet([
      [-25, 0, -25, 0],
      [0, 0, 0, 9],
      [25, 0, 25, 0],
    ])
    const rest = draw([bent])
    expect([draw([other]), draw([bent], 0.04)].every((next) => next === rest)).toBe(true)
    expect(sources).toHaveBeenCalledTimes(1)
    // Effects before it may change with the time.
    const tinted = [effect('hue-saturation', { hue: 40 }), bent]
    const restTinted = draw(tinted)
    expect([draw(tinted) === restTinted, draw(tinted, 0.04) === restTinted]).toEqual([true, true])
    expect(sources).toHaveBeenCalledTimes(3)
    expect(draw([bent], 0.04, 28)).not.toBe(rest)
  })

  it('is looked at again when something was missing', () => {
    const draw = engine.parts.effects.renderSource.bind(engine.parts.effects)
    const sources = vi.spyOn(engine.parts.effects, 'renderSource')
    sources.mockImplementationOnce(function* (job, effectIndex) {
      engine.frameIncomplete = true
      return yield* draw(job, effectIndex)
    })
    drawFrame(engine, bar([bent]))
    expect(engine.frameIncomplete).toBe(true)
    drawFrame(engine, bar([bent]))
    drawFrame(engine, bar([bent]))
    expect(sources).toHaveBeenCalledTimes(2)
  })

  it('gives its mesh to the editor when that is wanted, and takes it back without pins', () => {
    PUPPET_OVERLAY_MESHES.clear()
    drawFrame(engine, bar([bent]))
    expect(PUPPET_OVERLAY_MESHES.size).toBe(0)
    engine.publishesMeshes = true
    drawFrame(engine, bar([bent]))
    const { verts, rest, tris, surfaceTris } = PUPPET_OVERLAY_MESHES.get('bar')!
    expect(verts.length).toBe(rest.length)
    expect(tris.length).toBeLessThan(surfaceTris.length)
    drawFrame(engine, bar([puppet([])]))
    expect(PUPPET_OVERLAY_MESHES.size).toBe(0)
  })

  it('releases all targets when it is stopped at any step', () => {
    for (let stop = 1; ; stop += 7) {
      engine.parts.deformations.releaseDocument?.(new Set())
      const steps = frameSteps(engine, bar([bent]))
      let step = steps.next()
      for (let count = 1; count < stop && !step.done; count++) step = steps.next()
      if (step.done) {
        engine.targets.release(step.value)
        break
      }
      steps.return(undefined as never)
      expect(engine.targets.usedCount).toBe(0)
    }
    expect(engine.targets.usedCount).toBe(0)
  })
})

describe('a layer with a mesh warp', () => {
  const warp = (params: Record<string, PropertyValue>) => effect('mesh-warp', params)

  it.each([
    ['its grid is untouched', {}],
    ['its vertices are back at rest', { mv_1_1: { x: -10, y: -10 / 3 } }],
    ['it has no distortion', { mv_1_1: { x: 0, y: 9 }, distortion: 0 }],
  ])('stays as it is while %s', (_name, params) => {
    expect(drawFrame(engine, bar([warp(params)])).data).toEqual(drawFrame(engine, bar([])).data)
  })

  it('is bent, with clean colours and smooth borders', () => {
    const image = drawFrame(engine, bar([warp({ mv_0_0: { x: -30, y: -25 }, mv_0_3: { x: 40, y: -10 } })]))
    expect([bytesAt(image, 19, 12)[3], bytesAt(image, 48, 20)[3], bytesAt(image, 80, 25)[3]]).toEqual([255, 0, 255])
    expect(stained(image, 0.02)).toEqual([])
    expect(visible(image).filter(([, , , a]) => a! > 0.1 && a! < 0.9).length).toBeGreaterThan(20)
  })

  it('is shown whole where it has grown beyond its grid, and moves there with the edge', () => {
    const meshData = { x: -15, y: -10, w: 30, h: 10 }
    const image = drawFrame(engine, bar([warp({ meshData, mv_0_0: { x: -15, y: -16 }, mv_3_0: { x: -15, y: -6 } })]))
    const columns = [19, 48, 76].map((x) => [14, 18, 24, 30, 41].map((y) => bytesAt(image, x, y)[3]))
    expect(columns).toEqual([
      [0, 255, 255, 255, 0],
      [0, 0, 255, 255, 255],
      [0, 0, 255, 255, 255],
    ])
  })
})

it.each([
  [0, 0.7],
  [3, 1.2],
  [8, 1.8],
])('bends a limb without lumps at an expansion of %i', (expansion, mostPixels) => {
  const pins = puppet([
    [-80, 0, -80, 25],
    [0, 0, 0, -5],
    [80, 0, 63, 50],
  ])
  pins.params['expansion'] = { value: expansion, keyframes: [] }
  const frame = { width: 260, height: 160 }
  const limb = box(frame, { at: { x: 20, y: 20 }, size: { x: 220, y: 40 }, color: orange, effects: [pins] })
  const image = drawFrame(engine, scene(frame.width, frame.height, [limb]))
  const topAt = (x: number) => {
    let [y, top] = [0, 0]
    for (; pixelAt(image, x, y)[3]! < 0.99; y++) top += 1 - pixelAt(image, x, y)[3]!
    return top
  }
  // How the curvature of the upper edge changes, in steps of 6 pixels.
  const bumps = Array.from({ length: 100 }, (_unused, index) => {
    const x = 70 + index
    return Math.abs(topAt(x + 18) - 3 * topAt(x + 12) + 3 * topAt(x + 6) - topAt(x))
  })
  expect(Math.max(...bumps)).toBeLessThan(mostPixels)
})
