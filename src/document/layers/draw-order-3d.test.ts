/*
 * Checks three decisions about painting: the order of layers in space, whether a layer is drawn at
 * all, and whether a nested composition joins the outer drawing. The order tests send hand-made
 * placements through drawOrder3D and read back the ids, bottom first. Each placement is measured
 * as an 80 by 80 square around its own origin, seen by the default camera of a 360 by 200
 * composition. The other two tests ask their question of small lists of layers.
 */
import { describe, expect, it } from 'vitest'
import { defaultCompCamera } from '../geometry/camera-projection.ts'
import { isContinuousRasterPrecomp, isLayerDrawn } from '../geometry/draw-rules.ts'
import { eulerXYZToMat4, multiplyMat4, translationMat4 } from '../geometry/matrix-math.ts'
import type { Layer } from '../records/layer-types.ts'
import type { Vec3 } from '../records/value-types.ts'
import { drawOrder3D, type PlacedLayer } from './draw-order-3d.ts'
import { createComposition, createLayer, staticProperty } from './layer-factory.ts'

const comp = createComposition({ width: 360, height: 200 })
const layer = (id: string, members: Partial<Layer> = {}): Layer => ({ ...createLayer('solid', comp), id, ...members })

describe('the order of layers in space', () => {
  const flat = (id: string, members: Partial<PlacedLayer> = {}): PlacedLayer => ({
    layer: layer(id),
    isMatteSource: false,
    ...members,
  })
  // The turn applies before the move, so the square pivots about its own centre, which then lands
  // at x, 100, z.
  const deep = (id: string, z: number, turn: Partial<Vec3> = {}, x = 180): PlacedLayer => {
    const world = multiplyMat4(translationMat4(x, 100, z), eulerXYZToMat4({ x: 0, y: 0, z: 0, ...turn }))
    return flat(id, { layer: layer(id, { threeD: true }), world })
  }
  const orderOf = (states: PlacedLayer[]) =>
    drawOrder3D(
      states,
      () => defaultCompCamera(360, 200),
      () => ({ center: { x: 0, y: 0 }, size: { x: 80, y: 80 } }),
    ).map(({ state }) => state.layer.id)

  it('is by depth between layers that keep their place', () => {
    // The flat layers split the stack into f, then a b c, then g, then d e. Larger z is farther
    // away and is painted first within a run, so depths 0, 50, 20 give b, c, a.
    const states = [flat('f'), deep('a', 0), deep('b', 50), deep('c', 20), flat('g'), deep('d', 0), deep('e', 90)]
    expect(orderOf(states)).toEqual(['f', 'b', 'c', 'a', 'g', 'e', 'd'])
    // It has a world matrix and still parts the run, so b stays above a although it lies deeper.
    const adjustment = { ...deep('x', 5), layer: layer('x', { adjustment: true }) }
    expect(orderOf([deep('a', 0), adjustment, deep('b', 50)])).toEqual(['a', 'x', 'b'])
    // Neither shows anything.
    for (const hidden of [{ isMatteSource: true }, { layer: layer('x', { isNull: true }) }]) {
      // A matte source comes out before the run and a null after it, so x is filtered out and just
      // the sorting of the other three counts.
      const order = orderOf([deep('a', 0), flat('x', hidden), deep('b', 50), deep('c', 20)])
      expect(order.filter((id) => id !== 'x')).toEqual(['b', 'c', 'a'])
    }
  })

  it('stays that of the stack within one plane, whichever side it shows', () => {
    // Both lie in the plane that runs away at 45°, the second turned over and farther along it.
    const states = [deep('near', 0, { y: 45 }), deep('far', -60, { y: 225 }, 240), deep('apart', -200)]
    expect(orderOf(states)).toEqual(['near', 'far', 'apart'])
  })
})

it('hides layers unless they are shown, soloed or another one is cut out by them', () => {
  const layers = [layer('a'), layer('hidden', { visible: false }), layer('matte', { visible: false }), layer('user')]
  layers[3]!.matteLayerId = 'matte'
  expect(layers.filter((each) => isLayerDrawn(each, { ...comp, layers })).map(({ id }) => id)).toEqual([
    'a',
    'matte',
    'user',
  ])
  // The predicate looks at the composition's list too, so that must hold the same soloed copies.
  const soloed = layers.map((each) => (each.id === 'a' ? { ...each, solo: true } : each))
  expect(soloed.filter((each) => isLayerDrawn(each, { ...comp, layers: soloed })).map(({ id }) => id)).toEqual(['a'])
})

it('draws a nested composition as part of the outer one only when nothing needs its picture', () => {
  const precomp = { ...createLayer('precomp', comp), id: 'pre', continuousRaster: true }
  const stencil = { id: 'fx', effectId: 'stencil', enabled: true, params: { stencilLayer: staticProperty('pre') } }
  const isJoined = (nested: Layer, other: Layer) =>
    isContinuousRasterPrecomp(nested, { ...comp, layers: [nested, other] })
  expect(isJoined(precomp, layer('a'))).toBe(true)
  expect(isJoined(precomp, layer('a', { effects: [stencil] }))).toBe(false)
  expect(isJoined({ ...precomp, adjustment: true }, layer('a'))).toBe(false)
  expect(isJoined({ ...precomp, visible: false }, layer('a', { matteLayerId: 'pre' }))).toBe(false)
})
