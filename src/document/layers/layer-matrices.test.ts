import { describe, expect, it } from 'vitest'
import { affineFromTransform, applyAffine2D } from '../geometry/affine-2d.ts'
import { projectLayerPoint } from '../geometry/camera-projection.ts'
import { multiplyMat4, rotationYMat4, transformPoint3, translationMat4 } from '../geometry/matrix-math.ts'
import type { Layer, LayerType, Transform } from '../records/layer-types.ts'
import type { VideoTracking } from '../records/tracking-types.ts'
import type { Vec2 } from '../records/value-types.ts'
import { createComposition, createLayer, staticProperty } from './layer-factory.ts'
import { compCameraView, composeLayerMatrix2D, layerWorldMatrix } from './layer-matrices.ts'
import { parentLayerMatrix2D } from './layer-placement.ts'
import { placeLayer } from './layer-render-state.ts'

const empty = createComposition({ width: 200, height: 100, duration: 10 })

function layer(
  id: string,
  transform: Partial<Transform> = {},
  members: Partial<Layer> = {},
  type: LayerType = 'solid',
) {
  const plain = createLayer(type, empty)
  return { ...plain, id, inPoint: 0, outPoint: 10, ...members, transform: { ...plain.transform, ...transform } }
}

const at = (x: number, y: number, z?: number) => staticProperty(z === undefined ? { x, y } : { x, y, z })

function matrixOf(layers: Layer[], id: string, t = 0) {
  const found = layers.find((each) => each.id === id)!
  return composeLayerMatrix2D({ ...empty, layers }, found, t, new Set([id]), true)
}

describe('2D matrices', () => {
  it('turn clockwise about the anchor, which lands on the position', () => {
    const turned = affineFromTransform({ x: 50, y: 20 }, { x: 100, y: 100 }, 90, { x: 3, y: 4 })
    expect(applyAffine2D(turned, { x: 3, y: 4 })).toEqual({ x: 50, y: 20 })
    expect(applyAffine2D(turned, { x: 4, y: 4 })).toEqual({ x: expect.closeTo(50), y: expect.closeTo(21) })
  })

  it('follow the parents, whatever their time range, and end at a loop', () => {
    const a = layer('a', { position: at(10, 0), scale: at(200, 200) }, { parentId: 'b' })
    const b = layer('b', { position: at(0, 7) }, { parentId: 'a', outPoint: 0, visible: false })
    expect(matrixOf([a, b], 'a')).toEqual([2, 0, 0, 2, 10, 7])
    expect(matrixOf([a, b], 'b')).toEqual([2, 0, 0, 2, 10, 14])
    const itself = layer('c', { position: at(1, 2) }, { parentId: 'c' })
    expect(matrixOf([itself], 'c')).toEqual([1, 0, 0, 1, 1, 2])
    expect(matrixOf([{ ...a, parentId: 'gone' }], 'a')).toEqual([2, 0, 0, 2, 10, 0])
  })
})

describe('world matrices', () => {
  const turned = layer('p', { position: at(10, 20, 30), rotation: staticProperty(90) }, { threeD: true })
  turned.transform.xRotation = staticProperty(90)

  it('lift 2D parents, and give 2D children only the flat part of a 3D parent', () => {
    const child = layer('c', { position: at(5, 0, 8) }, { threeD: true, parentId: 'flat' })
    const flat = layer('flat', { position: at(100, 0), scale: at(200, 100) })
    const world = layerWorldMatrix({ ...empty, layers: [child, flat] }, child, 0, new Set(['c']), true)
    expect(transformPoint3(world, { x: 1, y: 0, z: 1 })).toEqual({ x: 112, y: 0, z: 9 })
    const flatChild = layer('c', { position: at(5, 0) }, { parentId: 'p' })
    const [, , , , x, y] = matrixOf([flatChild, turned], 'c')
    expect([x, y]).toEqual([expect.closeTo(10), expect.closeTo(25)])
  })

  it('treat missing 3D rotations as none', () => {
    const plain = layer('p', { position: at(10, 20) }, { threeD: true })
    delete plain.transform.orientation
    delete plain.transform.xRotation
    delete plain.transform.yRotation
    expect(layerWorldMatrix(empty, plain, 0, new Set(['p']))).toEqual(translationMat4(10, 20, 0))
  })
})

describe('the camera of a composition', () => {
  const camera = (id: string, members: Partial<Layer> = {}, transform: Partial<Transform> = {}) =>
    layer(id, { position: at(0, 0, -500), ...transform }, members, 'camera')
  const viewOf = (...layers: Layer[]) => compCameraView({ ...empty, layers }, 1)

  it('is the soloed camera, else the first visible one, else that of the composition', () => {
    const third = { position: at(0, 0, -3) }
    const layers = [camera('a', { visible: false }), camera('b'), camera('c', { solo: true }, third)]
    expect(viewOf(...layers).view[14]).toBe(3)
    expect(viewOf(layers[0]!, layers[1]!).view[14]).toBe(500)
    expect(viewOf(layers[0]!)).toMatchObject({ zoom: (50 * 200) / 36, near: 1, centerX: 100, centerY: 50 })
  })

  it('ignores its own scale but not the place that a scaled parent gives it', () => {
    const parent = layer('p', { scale: at(300, 300, 300), position: at(0, 0, 0) }, { threeD: true })
    const view = viewOf(camera('a', { parentId: 'p' }, { scale: at(0, 50, 200) }), parent).view
    expect(view).toEqual(translationMat4(0, 0, 1500).map((number) => expect.closeTo(number)))
  })

  it('never zooms out beyond one pixel, and does without a broken zoom', () => {
    const zoomed = (zoom: number) => {
      const layerOfCamera = camera('a')
      if (layerOfCamera.props.type === 'camera') layerOfCamera.props.camera.zoom = staticProperty(zoom)
      return viewOf(layerOfCamera).zoom
    }
    expect([zoomed(0.2), zoomed(NaN)]).toEqual([1, (50 * 200) / 36])
  })
})

describe('layers that follow a video', () => {
  const point = (x: number, y: number) => ({ x, y, ok: true })
  /** Tracked from (100, 50), the middle, to (120, 50) within one second at 1 fps. */
  function video(tracking: Partial<VideoTracking> = {}, transform: Partial<Transform> = {}, threeD = false): Layer {
    const made = layer('video', { position: at(100, 50), ...transform }, { threeD }, 'video')
    if (made.props.type !== 'video') throw new Error('Not a video')
    const tracker = { id: 'k', name: 'k', point: { x: 0, y: 0 }, samples: { 0: point(100, 50), 1: point(120, 50) } }
    made.props.video.tracking = {
      fps: 1,
      sourceSize: { x: 200, y: 100 },
      trackers: [tracker],
      ...tracking,
    } as VideoTracking
    return made
  }
  const follower = (members: Partial<Layer>) => layer('c', { position: at(0, 3) }, { parentId: 'video', ...members })
  const stabilize = (strength: number) =>
    ({
      stabilize: {
        enabled: true,
        type: 'position',
        positionTrackerId: 'k',
        referenceFrame: 0,
        strength: staticProperty(strength),
      },
    }) as Partial<VideoTracking>
  const placeOf = (layers: Layer[], t: number): Vec2 => applyAffine2D(matrixOf(layers, 'c', t), { x: 0, y: 0 })

  it('sit on the tracked point, in the stabilised picture too', () => {
    const tracked = follower({ parentTrackerId: 'k' })
    expect(placeOf([tracked, video()], 1)).toEqual({ x: 120, y: 53 })
    expect(placeOf([tracked, video(stabilize(100))], 1)).toEqual({ x: 100, y: 53 })
    expect(placeOf([tracked, video(stabilize(50))], 1)).toEqual({ x: 110, y: 53 })
  })

  it('move on evenly while the shutter is open for a frame, and stay in a stabilised picture', () => {
    const tracked = follower({ parentTrackerId: 'k' })
    const placesDuringFrame = (film: Layer) =>
      [0.75, 1, 1.25].map((t) => placeLayer({ ...empty, layers: [tracked, film] }, tracked, t, 1).matrix[4])
    const moving = [0, 1, 2].map((frame) => [frame, point(100 + 20 * frame, 50)])
    const trackers = [{ id: 'k', samples: Object.fromEntries(moving) }] as unknown as VideoTracking['trackers']
    expect(placesDuringFrame(video({ trackers }))).toEqual([115, 120, 125])
    expect(placesDuringFrame(video({ trackers, ...stabilize(100) }))).toEqual([100, 100, 100])
  })

  it('stay on a steadied picture also while dust covers the tracker that they follow', () => {
    const shaken = (id: string, x: number, lost: number) => ({
      id,
      samples: Object.fromEntries([0, 8, -6, 9].map((y, frame) => [frame, { x, y: 50 + y, ok: frame !== lost }])),
    })
    const trackers = [shaken('k', 100, 1), shaken('other', 180, 2)] as unknown as VideoTracking['trackers']
    const settings = stabilize(100).stabilize!
    const steadied = video({
      trackers,
      stabilize: { ...settings, type: 'position-rotation', rotationTrackerId: 'other' },
    })
    const placesOn = (id: string) => [0, 1, 2, 3].map((t) => placeOf([follower({ parentTrackerId: id }), steadied], t))
    for (const place of placesOn('k')) expect(place).toEqual({ x: 100, y: expect.closeTo(53) })
    for (const place of placesOn('other')) expect(place).toEqual({ x: 180, y: expect.closeTo(53) })
  })

  it('move with the stabilised picture unless it has no strength', () => {
    const moved = follower({ parentStabilized: true })
    expect(placeOf([moved, video(stabilize(50))], 1)).toEqual({ x: 90, y: 53 })
    expect(placeOf([moved, video(stabilize(0))], 1)).toEqual({ x: 100, y: 53 })
  })

  it('appear where the camera shows the tracked point of a 3D video, unless it lies behind the camera', () => {
    const tracked = follower({ parentTrackerId: 'k' })
    const turn = { orientation: staticProperty({ x: 0, y: 60, z: 0 }) }
    const tilted = video({}, { position: at(100, 50, 40), ...turn }, true)
    const comp = { ...empty, layers: [tracked, tilted] }
    const world = multiplyMat4(translationMat4(100, 50, 40), rotationYMat4(60))
    const onScreen = projectLayerPoint(world, compCameraView(comp, 1), { x: 20, y: 0 })!
    expect(placeOf(comp.layers, 1)).toEqual({ x: expect.closeTo(onScreen.x), y: expect.closeTo(onScreen.y + 3) })
    // Motion paths and formulas put its position where it is drawn.
    expect(applyAffine2D(parentLayerMatrix2D(comp, tracked, 1), { x: 0, y: 3 })).toEqual(placeOf(comp.layers, 1))
    const behind = video({}, { position: at(100, 50, -4000) }, true)
    expect(placeOf([tracked, behind], 1)).toEqual({ x: 120, y: 53 })
  })
})
