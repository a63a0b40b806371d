import { describe, expect, it } from 'vitest'
import { autoSpatialTangent, isSpatialCornerKey, mirroredTangent } from '../evaluation/spatial-tangents.ts'
import { defaultCompCamera } from '../geometry/camera-projection.ts'
import type { Layer, LayerType, Transform } from '../records/layer-types.ts'
import type { Keyframe } from '../records/property-types.ts'
import type { Vector } from '../records/value-types.ts'
import { createComposition, createLayer, staticProperty } from './layer-factory.ts'
import { motionPathSegments3D } from './motion-paths.ts'
import { localPointDelta, overlayMapperForLayer, planarOverlayMapper } from './overlay-mapper.ts'
import { pathToPolylineSvg, polylinesToSvgPath } from './overlay-paths.ts'
import { layerViewFrame, offsetProjectedPoint, projectValuePoint, unprojectToLayer } from './view-frames.ts'

const ZOOM = 500
/** Seen from (100, 50, -500): a point at depth z appears at 500 / (500 + z) of its distance from the middle. */
const comp = createComposition({ width: 360, height: 100, duration: 10 })
const CENTER = { x: 180, y: 50 }

function layer(transform: Partial<Transform> = {}, members: Partial<Layer> = {}, type: LayerType = 'solid'): Layer {
  const plain = createLayer(type, comp)
  return { ...plain, id: 'layer', ...members, transform: { ...plain.transform, ...transform } }
}
const compOf = (...layers: Layer[]) => ({ ...comp, layers })

describe('overlays', () => {
  it('lie flat on layers that face the camera, and in perspective on others', () => {
    const facing = layer({ position: staticProperty({ ...CENTER, z: 0 }) }, { threeD: true })
    expect(overlayMapperForLayer(compOf(facing), facing, 0).projected).toBe(false)
    const turned = { ...facing, transform: { ...facing.transform, yRotation: staticProperty(90) } }
    const mapper = overlayMapperForLayer(compOf(turned), turned, 0)
    expect(mapper.projected).toBe(true)
    const edge = layer(
      { position: staticProperty({ x: 80, y: 50, z: 0 }), yRotation: staticProperty(90) },
      { threeD: true },
    )
    const side = overlayMapperForLayer(compOf(edge), edge, 0)
    // 100 to the left of the middle; x points away from the viewer along a turn of 90° about y.
    const seen = side.toComp({ x: -250, y: 0 })!
    expect(seen.x).toBeCloseTo(180 - (100 * ZOOM) / (ZOOM + 250), 6)
    expect(side.toLocal(seen)!.x).toBeCloseTo(-250, 6)
    expect(side.toComp({ x: 499.5, y: 0 })).toBeNull()
    // The line goes on to the near plane, one pixel before the camera.
    const [run] = side.polyline([
      { x: 0, y: 0 },
      { x: 600, y: 0 },
    ])
    expect(run![1]!.x).toBeCloseTo(180 - 100 * ZOOM, 3)
  })

  it('move layer points with the pointer', () => {
    const scaled = planarOverlayMapper([2, 0, 0, 4, 7, 7])
    expect(localPointDelta(scaled, { x: 3, y: 3 }, { x: 2, y: 2 })).toEqual({ x: 1, y: 0.5 })
    expect(localPointDelta(planarOverlayMapper([0, 0, 0, 1, 0, 0]), { x: 3, y: 3 }, { x: 2, y: 2 })).toBeNull()
  })

  it('are written as SVG paths', () => {
    expect(
      polylinesToSvgPath([
        [
          { x: 0, y: 0 },
          { x: 10, y: 5 },
        ],
        [{ x: 3, y: 3 }],
      ]),
    ).toBe('M 0 0 L 10 5')
    const zero = { x: 0, y: 0 }
    const corners = [zero, { x: 9, y: 0 }, { x: 0, y: 9 }].map((p) => ({ p, in: zero, out: zero }))
    const svg = pathToPolylineSvg(planarOverlayMapper([1, 0, 0, 1, 0, 0]), { closed: true, vertices: corners })
    expect(svg.split(/[ML]/)).toHaveLength(50)
    expect(svg.endsWith('L 0 0')).toBe(true)
  })
})

describe('a view frame', () => {
  it('takes positions to the screen and back at their depth', () => {
    const deep = layer({ position: staticProperty({ x: 0, y: 0, z: 0 }) }, { threeD: true })
    const frame = layerViewFrame(compOf(deep), deep, 0)!
    const value = { x: 280, y: 50, z: 500 }
    expect(projectValuePoint(frame, value)).toEqual({ x: 230, y: 50, depth: 1000 })
    const moved = offsetProjectedPoint(frame, value, { x: 10, y: -5 })!
    expect([moved.x, moved.y, moved.z].map((part) => Math.round(part * 1e6) / 1e6)).toEqual([300, 40, 500])
    expect(unprojectToLayer(frame, CENTER, 1)).toBeNull()
  })

  it('has 2D layers and the active camera only for another camera', () => {
    const flat = layer({}, { id: 'flat' })
    const camera = layer({}, { id: 'camera' }, 'camera')
    const both = compOf(camera, flat)
    expect([layerViewFrame(both, flat, 0), layerViewFrame(both, camera, 0)]).toEqual([null, null])
    const view = defaultCompCamera(360, 100)
    expect(layerViewFrame(both, camera, 0, view)!.planar).toBe(false)
    const frame = layerViewFrame(both, flat, 0, view)!
    expect(unprojectToLayer(frame, { x: 7, y: 8 }, NaN)).toEqual({ x: expect.closeTo(7), y: expect.closeTo(8), z: 0 })
  })
})

describe('a motion path', () => {
  const deep = layer({ position: staticProperty({ x: 0, y: 0, z: 0 }) }, { threeD: true })
  const frame = layerViewFrame(compOf(deep), deep, 0)!
  function keys(...list: [time: number, value: Vector, members?: Partial<Keyframe<Vector>>][]): Keyframe<Vector>[] {
    return list.map(([time, value, members]) => ({ id: `k${time}`, time, value, easing: 'linear', ...members }))
  }
  const whole = { winStart: -Infinity, winEnd: Infinity, fps: 30, tolerance: 0.5 }
  const flatWay = keys([0, { x: 0, y: 0, z: 0 }], [0.5, { x: 100, y: 0, z: 0 }])

  it('has a dot for each frame between its keys', () => {
    expect(motionPathSegments3D(frame, flatWay, whole).dots).toHaveLength(14)
    expect(motionPathSegments3D(frame, flatWay, { ...whole, fps: 24 }).dots).toHaveLength(11)
    const { dots, keys: shown, runs } = motionPathSegments3D(frame, flatWay, { ...whole, winStart: 0.25, winEnd: 0.41 })
    expect(dots.map(({ x }) => Math.round((x * 15) / 100))).toEqual([8, 9, 10, 11, 12])
    expect(shown).toEqual([null, null])
    expect([runs[0]![0]!.x, runs[0]!.at(-1)!.x]).toEqual([expect.closeTo(50), expect.closeTo(82)])
    expect(motionPathSegments3D(frame, flatWay, { ...whole, winStart: 1 })).toMatchObject({ runs: [], dots: [] })
  })

  it('keeps to the curve as closely as it is asked to', () => {
    const bend = { x: 0, y: 60, z: 0 }
    const curve = keys([0, { x: 0, y: 0, z: 0 }, { spatialOut: bend }], [1, { x: 90, y: 0, z: 0 }, { spatialIn: bend }])
    const { runs, keys: shown } = motionPathSegments3D(frame, curve, { ...whole, tolerance: 0.001 })
    // y(u) = 180·u(1 - u), and between two points of a parabola the line strays most in the middle.
    const highest = Math.max(...runs[0]!.map(({ y }) => y))
    expect(highest).toBeCloseTo(45, 6)
    expect(runs[0]!.length).toBeGreaterThan(17)
    expect(shown[0]).toMatchObject({ in: null, out: { end: { x: 0, y: 60 } } })
  })

  it('leads through its dots where an axis has a curve of its own', () => {
    const y = { inHandle: { x: 0.1, y: 1 } }
    const arc = keys([0, { x: 0, y: 0, z: 0 }], [1, { x: 90, y: 60, z: 0 }, { channelHandles: { y } }])
    const { runs, dots } = motionPathSegments3D(frame, arc, { ...whole, tolerance: 0.001 })
    for (const dot of dots) {
      expect(Math.min(...runs[0]!.map((point) => Math.hypot(point.x - dot.x, point.y - dot.y)))).toBeLessThan(1)
    }
  })

  it('breaks off where it passes behind the camera', () => {
    const through = keys([0, { x: 0, y: 0, z: 0 }], [1, { x: 0, y: 0, z: -900 }], [2, { x: 90, y: 0, z: 0 }])
    const { runs } = motionPathSegments3D(frame, through, whole)
    expect(runs).toHaveLength(2)
    expect(runs[0]!.at(-1)!.x).toBeCloseTo(180 - 180 * ZOOM, 0)
  })

  it('has tangents that lead through a key smoothly', () => {
    const way = keys([0, { x: 0, y: 0 }], [1, { x: 30, y: 0 }], [2, { x: 60, y: 60 }])
    expect([0, 1, 2].map((i) => autoSpatialTangent(way, i, 5))).toEqual([
      { x: 10, y: 0, z: 0 },
      { x: 10, y: 10, z: 0 },
      { x: 10, y: 20, z: 0 },
    ])
    expect(autoSpatialTangent(way.slice(0, 1), 0, 5)).toEqual({ x: 5, y: 0, z: 0 })
    expect(mirroredTangent({ x: 3, y: 0 }, { x: 0, y: 6 })).toEqual({ x: -6, y: -0 })
    const corner = (spatialIn: Vector, spatialOut: Vector) => isSpatialCornerKey({ ...way[0]!, spatialIn, spatialOut })
    expect(corner({ x: 1, y: 0 }, { x: -2, y: 0 })).toBe(false)
    expect(corner({ x: 1, y: 0 }, { x: -1, y: 0.1 })).toBe(true)
  })
})
