import { describe, expect, it } from 'vitest'
import { IDENTITY_AFFINE } from '../geometry/affine-2d.ts'
import { convexHullPoints } from '../paths/convex-hull.ts'
import { exactPathBounds } from '../paths/path-bounds.ts'
import { listContours, pathVertices } from '../paths/path-model.ts'
import { paddedShapeBounds, polygonStarBounds } from '../paths/polygon-star-bounds.ts'
import { primitiveShapePath } from '../paths/primitive-shapes.ts'
import type { EffectInstance, Layer, LayerType, ShapeProps } from '../records/layer-types.ts'
import type { PropertyValue, Vec2 } from '../records/value-types.ts'
import { connectorPath } from './connector-path.ts'
import { createComposition, createLayer, createMaskEffect, staticProperty } from './layer-factory.ts'
import { compCameraView, layerWorldMatrix } from './layer-matrices.ts'
import { convexHullPath, referencedLayerOutline } from './layer-outlines.ts'
import { shapeLayerPath } from './shape-outlines.ts'

const empty = createComposition({ width: 1000, height: 1000, duration: 10 })

function layerAt(id: string, type: LayerType, x: number, y: number, members: Partial<Layer> = {}): Layer {
  const layer = { ...createLayer(type, empty), id, inPoint: 0, outPoint: 10, ...members }
  const z = members.threeD ? { z: 0 } : {}
  layer.transform = { ...layer.transform, position: staticProperty({ x, y, ...z }) }
  return layer
}

function shapeAt(id: string, x: number, y: number, shape: Partial<ShapeProps> = {}, members: Partial<Layer> = {}) {
  const layer = layerAt(id, 'shape', x, y, members)
  if (layer.props.type !== 'shape') throw new Error('Not a shape')
  const size = staticProperty({ x: 100, y: 100 })
  const cornerRadius = staticProperty(0)
  layer.props = { type: 'shape', shape: { ...layer.props.shape, kind: 'rectangle', size, cornerRadius, ...shape } }
  return layer
}

function joining(id: string, type: 'connector' | 'convexHull', layerIds: string[], more: Partial<ShapeProps> = {}) {
  const layer = layerAt(id, type, 0, 0)
  if (layer.props.type !== type) throw new Error(`Not a ${type}`)
  layer.props.shape = { ...layer.props.shape, layerIds, ...more }
  return layer
}

function effect(effectId: string, params: Record<string, PropertyValue>): EffectInstance {
  const properties = Object.entries(params).map(([id, value]) => [id, staticProperty(value)])
  return { id: `fx-${effectId}`, effectId, enabled: true, params: Object.fromEntries(properties) }
}

const box = (path: Parameters<typeof exactPathBounds>[0] | null) => {
  const bounds = path && exactPathBounds(path)
  return bounds && [bounds.minX, bounds.minY, bounds.maxX, bounds.maxY].map((value) => Math.round(value * 100) / 100)
}

describe('shape outlines', () => {
  it('are rounded before path effects change them', () => {
    const grown = shapeAt('a', 0, 0, { cornerRadius: staticProperty(10) })
    expect(shapeLayerPath(empty, grown, 0)!.vertices).toHaveLength(9)
    grown.effects = [effect('offset-path', { amount: 5 }), { ...effect('inflate', { amount: 50 }), enabled: false }]
    expect(box(shapeLayerPath(empty, grown, 0))).toEqual([-55, -55, 55, 55])
    expect(shapeLayerPath(empty, layerAt('t', 'text', 0, 0), 0)).toBeNull()
  })

  it('have exact boxes', () => {
    const { min, max } = polygonStarBounds(100, 100, 5)
    expect([min.x, min.y, max.x, max.y].map((value) => +value.toFixed(3))).toEqual([-47.553, -50, 47.553, 40.451])
    expect(paddedShapeBounds(200, 100, 4, undefined, 0, 10, 'center').max).toEqual({
      x: expect.closeTo(55),
      y: expect.closeTo(55),
    })
  })
})

describe('connectors', () => {
  const layers = [
    layerAt('a', 'solid', 10, 10),
    layerAt('b', 'text', 200, 10, { visible: false }),
    layerAt('c', 'solid', 200, 300),
    layerAt('later', 'solid', 0, 0, { inPoint: 5 }),
    layerAt('sound', 'audio', 0, 0),
  ]
  const pathOf = (ids: string[], closed = false, all = layers) => {
    const connector = joining('con', 'connector', ids, { closed })
    return connectorPath({ ...empty, layers: [...all, connector] }, connector, 0)
  }

  it('join the anchors of layers that are there', () => {
    const path = pathOf(['a', 'gone', 'b', 'con', 'later', 'sound', 'c', ''], true)!
    expect(path.closed).toBe(true)
    expect(path.vertices.map(({ p }) => [p.x, p.y])).toEqual([
      [10, 10],
      [200, 10],
      [200, 300],
    ])
    expect(pathOf(['a', 'b'], true)!.closed).toBe(false)
    expect(pathOf(['a'])).toBeNull()
  })

  it('split where they pass behind the camera', () => {
    const behind = layerAt('far', 'solid', 500, 500, { threeD: true })
    behind.transform.position = staticProperty({ x: 500, y: 500, z: -5000 })
    const path = pathOf(['a', 'b', 'far', 'c'], false, [...layers, behind])!
    expect(listContours(path).map((contour) => contour.closed)).toEqual([false, false])
    expect(path.vertices[0]!.p).toEqual({ x: expect.closeTo(10), y: expect.closeTo(10) })
  })
})

describe('convex hulls', () => {
  const hullBox = (layers: Layer[], ids = layers.map(({ id }) => id), respectArrays = false) => {
    const hull = joining('hull', 'convexHull', ids, { respectArrays })
    return box(convexHullPath({ ...empty, layers: [...layers, hull] }, hull, 0))
  }

  it('have only the corners, in order', () => {
    const points: Vec2[] = []
    for (let x = 0; x <= 4; x++) for (let y = 0; y <= 4; y++) points.push({ x, y })
    expect(convexHullPoints(points)).toEqual([
      { x: 0, y: 0 },
      { x: 4, y: 0 },
      { x: 4, y: 4 },
      { x: 0, y: 4 },
    ])
  })

  it('enclose shapes and what masks leave of media, hidden or not', () => {
    const shape = shapeAt('a', 100, 100, {}, { visible: false })
    expect(hullBox([shape, layerAt('t', 'text', 900, 900), layerAt('s', 'solid', 900, 900)])).toEqual([
      50, 50, 150, 150,
    ])
    const image = layerAt('i', 'precomp', 500, 500)
    expect(hullBox([image])).toEqual([0, 0, 1000, 1000])
    const mask = createMaskEffect()
    const path = primitiveShapePath('rectangle', { x: -250, y: 0 }, { x: 500, y: 1000 })
    mask.params['path'] = staticProperty(path)
    mask.params['mode'] = staticProperty(1)
    expect(hullBox([{ ...image, effects: [mask] }])).toEqual([500, 0, 1000, 1000])
    expect(hullBox([{ ...shape, adjustment: true }])).toBeNull()
  })

  it('see 3D layers through the camera', () => {
    const near = shapeAt('a', 500, 500, {}, { threeD: true })
    expect(hullBox([near])).toEqual([450, 450, 550, 550])
    const half = compCameraView(empty, 0).zoom / 2
    near.transform.position = staticProperty({ x: 500, y: 500, z: -half })
    expect(hullBox([near])).toEqual([400, 400, 600, 600])
  })

  it('enclose the copies of arrays when asked to, also copies of copies', () => {
    const linear = effect('linear-array', { copies: 3, offset: { x: 120, y: 0 }, scaleStep: 50 })
    const shape = shapeAt('a', 100, 100, {}, { effects: [linear] })
    expect(hullBox([shape], ['a'])).toEqual([50, 50, 150, 150])
    expect(hullBox([shape], ['a'], true)).toEqual([50, 50, 352.5, 150])
    shape.effects.push(effect('radial-array', { copies: 2, radius: 0 }))
    expect(hullBox([shape], ['a'], true)).toEqual([-152.5, 50, 352.5, 150])
  })

  it('stand on paths of other layers, and end where they lead back to themselves', () => {
    const guide = shapeAt('guide', 500, 100, {
      kind: 'path',
      path: staticProperty({ ...primitiveShapePath('rectangle', { x: 0, y: 0 }, { x: 200, y: 0 }), closed: false }),
    })
    const array = effect('path-array', { copies: 2, pathLayer: 'guide', spacing: 1, distance: 200, orient: 0 })
    const shape = shapeAt('a', 100, 100, {}, { effects: [array] })
    expect(hullBox([guide, shape], ['a'], true)).toEqual([350, 50, 650, 150])
    array.params['pathLayer'] = staticProperty('hull')
    expect(hullBox([shape], ['a'], true)).toEqual([50, 50, 150, 150])
  })
})

describe('outlines as other layers see them', () => {
  it('are mapped into the other layer, and grown', () => {
    const comp = { ...empty, layers: [shapeAt('a', 300, 100)] }
    const seen = (offset: number) => box(referencedLayerOutline(comp, comp.layers[0]!, 0, [2, 0, 0, 2, 100, 0], offset))
    expect(seen(0)).toEqual([75, 25, 125, 75])
    expect(seen(10)).toEqual([70, 20, 130, 80])
    expect(referencedLayerOutline(comp, null, 0, IDENTITY_AFFINE)).toBeNull()
    expect(referencedLayerOutline(comp, comp.layers[0]!, 0, [0, 0, 0, 0, 1, 1])).toBeNull()
  })

  it('lie on the plane of a turned layer', () => {
    const target = layerAt('t', 'solid', 500, 500, { threeD: true })
    target.transform.yRotation = staticProperty(60)
    const comp = { ...empty, layers: [shapeAt('a', 500, 500), target] }
    const world = layerWorldMatrix(comp, target, 0, new Set(['t']), true)
    const frame = { world, camera: compCameraView(comp, 0) }
    const path = referencedLayerOutline(comp, comp.layers[0]!, 0, IDENTITY_AFFINE, 0, frame)!
    const xs = pathVertices(path).map(({ p }) => p.x)
    // Seen at 60°, 50 pixels on screen are about 100 on the plane.
    expect(Math.max(...xs) - Math.min(...xs)).toBeGreaterThan(195)
    expect(Math.max(...xs) - Math.min(...xs)).toBeLessThan(210)
  })
})

it('passes the path effects of a connector on to what follows it', () => {
  const connector = joining('line', 'connector', ['a', 'b'])
  connector.effects = [effect('wave-path', { amount: 20, wavelength: 100 })]
  const comp = { ...empty, layers: [connector, shapeAt('a', 100, 500), shapeAt('b', 500, 500)] }
  const [, top, , bottom] = box(referencedLayerOutline(comp, connector, 0, IDENTITY_AFFINE))!
  expect(bottom! - top!).toBeCloseTo(40, 0)
})
