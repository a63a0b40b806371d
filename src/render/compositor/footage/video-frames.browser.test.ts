import { beforeEach, expect, it } from 'vitest'
import { newOpticalFlow, staticProperty } from '../../../document/layers/layer-factory.ts'
import type { Composition } from '../../../document/records/document-types.ts'
import { film, type FakeFilms, filmAsset, installFakeFilms } from '../../testing/film-bench.ts'
import { effect } from '../../testing/layer-effects.ts'
import { bytesAt, passBench } from '../../testing/pass-bench.ts'
import { box, nested, scene } from '../../testing/scene-bench.ts'
import { RenderEngine, type RenderJob } from '../engine/render-engine.ts'

const size = { width: 8, height: 8 }
const assets = [filmAsset('film'), filmAsset('other')]

let films: FakeFilms
let engine: RenderEngine

beforeEach(() => {
  films = installFakeFilms()
  engine = new RenderEngine(passBench().gl)
  return () => engine.destroy()
})

/** The red of the pixels in the middle row. */
async function redsAt(comp: Composition, time: number, job: Partial<RenderJob> = {}): Promise<number[]> {
  const bench = passBench()
  const surface = bench.target(comp.width, comp.height)
  const target = { fbo: surface.fbo, width: comp.width, height: comp.height }
  try {
    await engine.render({ comp, time, assets, target, ...job })
    const image = bench.read(surface)
    return Array.from({ length: comp.width }, (_unused, x) => bytesAt(image, x, comp.height / 2)[0]!)
  } finally {
    surface.delete()
  }
}

it('a film shows the frame of each time, and is decoded only for a new one', async () => {
  const layer = film(size, 'film', { inPoint: 1, video: { startTime: 2 } })
  const comp = scene(8, 8, [layer])
  expect(await redsAt(comp, 1.2)).toEqual(Array(8).fill(55))
  expect(
    await redsAt(scene(8, 8, [box(size, { size: { x: 2, y: 8 }, color: { r: 0, g: 1, b: 0, a: 1 } }), layer]), 1.2),
  ).toEqual([0, 0, ...Array(6).fill(55)])
  expect(await redsAt(comp, 1.21)).toEqual(Array(8).fill(55))
  expect(await redsAt(comp, 0.9)).toEqual(Array(8).fill(0))
  expect(films.decoded).toEqual(['film 55'])
  expect(engine.frameIncomplete).toBe(false)
})

it('a film with new frames between its own is part of a render that is larger than the composition', async () => {
  const opticalFlow = { ...newOpticalFlow(), enabled: staticProperty(1) }
  const comp = scene(8, 8, [film(size, 'film', { video: { opticalFlow } })])
  const surface = passBench().target(16, 16)
  await engine.render({ comp, time: 1, assets, target: { fbo: surface.fbo, width: 16, height: 16 }, mode: 'export' })
  expect(bytesAt(passBench().read(surface), 8, 8)[0]).toBe(25)
  surface.delete()
})

it('copies of a composition show its film each at a time of its own', async () => {
  const child = scene(8, 8, [film(size, 'film')])
  const at = (x: number) => ({ position: staticProperty({ x, y: 4 }) })
  for (const continuousRaster of [false, true]) {
    const copies = [0, 1, 2].map((index) => {
      const layer = nested(size, child, { inPoint: index, outPoint: 20, continuousRaster })
      return { ...layer, transform: { ...layer.transform, ...at(4 + index * 8) } }
    })
    const comp = scene(24, 8, copies)
    const reds = await redsAt(comp, 4, { compositions: [comp, child] })
    expect(reds.filter((_red, x) => x % 8 === 4)).toEqual([100, 75, 50])
  }
  expect(films.decoded).toEqual(['film 50', 'film 75', 'film 100'])
})

it('echoes show the frames before, which are decoded once', async () => {
  const ghosts = effect('ghosts', { numEchoes: 2, echoTime: -40, operator: 0 })
  const comp = scene(8, 8, [film(size, 'film', { effects: [ghosts] })])
  expect(await redsAt(comp, 1)).toEqual(Array(8).fill(25 + 24 + 23))
  expect(await redsAt(comp, 1.04)).toEqual(Array(8).fill(26 + 25 + 24))
  expect(films.decoded).toEqual(['film 23', 'film 24', 'film 25', 'film 26'])
})

it('a frame without its film is incomplete, but not for media that are offline or damaged', async () => {
  const comp = scene(8, 8, [film(size, 'film')])
  films.missing.add('film')
  expect([await redsAt(comp, 1), engine.frameIncomplete]).toEqual([Array(8).fill(0), true])
  films.missing.clear()
  expect([await redsAt(comp, 1), engine.frameIncomplete]).toEqual([Array(8).fill(25), false])
  films.damaged.add('other')
  const damaged = scene(8, 8, [film(size, 'other')])
  expect([await redsAt(damaged, 1), engine.frameIncomplete]).toEqual([Array(8).fill(0), false])
  const offline = assets.map(({ objectUrl: _url, ...asset }) => asset)
  expect([await redsAt(comp, 1, { assets: offline }), engine.frameIncomplete]).toEqual([Array(8).fill(0), false])
})

it('a stopped frame leaves the next one its films', async () => {
  const comp = scene(8, 8, [film(size, 'film')])
  const stop = new AbortController()
  const stopped = redsAt(comp, 3, { signal: stop.signal })
  setTimeout(() => stop.abort(new Error('newer frame')))
  const next = redsAt(comp, 1)
  await expect(stopped).rejects.toThrow('newer frame')
  expect(await next).toEqual(Array(8).fill(25))
})
