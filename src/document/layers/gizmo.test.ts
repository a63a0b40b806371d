import { describe, expect, it } from 'vitest'
import type { Layer, LayerType, Transform } from '../records/layer-types.ts'
import type { Vec2, Vector } from '../records/value-types.ts'
import { axisDragDistance, axisDragLine, rotationDragArc, rotationSweepFrame } from './gizmo-drag.ts'
import { cameraFacingSign, gizmoFrame3D, gizmoFrames, layerRotationScaleMat4, sharedGizmoFrame } from './gizmo-frame.ts'
import { gizmoHandles3D, scaleHandleOffset } from './gizmo-handles.ts'
import { createComposition, createLayer, staticProperty } from './layer-factory.ts'
import { boundsOfLayerRect, movePositionInComp } from './layers-in-parent.ts'

/** Its camera stands 500 away from the middle, (180, 100). */
const empty = createComposition({ width: 360, height: 200, duration: 10 })
const at = (x: number, y: number, z: number) => staticProperty<Vector>({ x, y, z })

function layer(transform: Partial<Transform> = {}, members: Partial<Layer> = {}, type: LayerType = 'solid'): Layer {
  const plain = createLayer(type, empty)
  const placed = { position: at(180, 100, 0), ...transform }
  return { ...plain, id: 'a', threeD: true, ...members, transform: { ...plain.transform, ...placed } }
}
const compOf = (...layers: Layer[]) => ({ ...empty, layers })
const frameOf = (each: Layer) => gizmoFrame3D(compOf(each), each, 0)!
const rounded = ({ x, y }: Vec2) => [Math.round(x * 1000) / 1000 + 0, Math.round(y * 1000) / 1000 + 0]

describe('the gizmo', () => {
  it('stands on the anchor of 3D layers before the camera', () => {
    const anchored = layer({ anchor: at(10, 0, 0), position: at(180, 100, 250) })
    expect(frameOf(anchored).originView).toEqual({ x: 0, y: 0, z: 750 })
    expect(frameOf(layer({ position: at(0, 0, -499) }))).toBeNull()
    expect(frameOf(layer({}, { threeD: false }))).toBeNull()
    expect(frameOf(layer({}, {}, 'connector'))).toBeNull()
  })

  it('moves along the parent, and turns each ring with the rotations before it', () => {
    const turned = frameOf(layer({ xRotation: staticProperty(90), rotation: staticProperty(90) }))
    expect(turned.moveAxes[1]).toEqual({ x: 0, y: 1, z: 0 })
    // Turned by 90° about x, y points away and z up; the layer's own x then points along that y.
    expect(turned.rotationAxes[1]).toMatchObject({ y: expect.closeTo(0), z: expect.closeTo(1) })
    expect(turned.rotationAxes[2]).toMatchObject({ y: expect.closeTo(-1), z: expect.closeTo(0) })
    expect(turned.scaleAxes[0]).toMatchObject({ x: expect.closeTo(0), z: expect.closeTo(1) })
    const asSeen = gizmoFrame3D(compOf(layer()), layer({ rotation: staticProperty(40) }), 0, undefined, 'view')!
    expect(asSeen.moveAxes).toEqual([
      { x: 1, y: 0, z: 0 },
      { x: -0, y: -1, z: -0 },
      { x: -0, y: -0, z: -1 },
    ])
  })

  it('of several layers stands in their middle', () => {
    const layers = [layer(), layer({ position: at(280, 100, 100) }, { id: 'b' }), layer({}, { id: 'c', threeD: false })]
    expect(gizmoFrames(compOf(...layers), layers, 0).map(({ layer: { id } }) => id)).toEqual(['a', 'b'])
    expect(sharedGizmoFrame(compOf(...layers), layers, 0)!.originView).toEqual({ x: 50, y: 0, z: 550 })
  })
})

describe('its handles', () => {
  it('are as large on the display at any depth and zoom', () => {
    for (const z of [0, 700]) {
      const handles = gizmoHandles3D(frameOf(layer({ position: at(180, 100, z) })), 2)
      expect(handles.move.map(({ tip }) => rounded(tip))).toEqual([
        [227, 100],
        [180, 147],
        [180, 100],
      ])
      expect(handles.move.map(({ degenerate }) => degenerate)).toEqual([false, false, true])
      expect(handles.scale.map(({ axis, pos }) => [axis, ...rounded(pos)])).toEqual([
        [0, 211, 100],
        [1, 180, 131],
      ])
      expect(handles.viewRadius).toBeCloseTo(44.08)
    }
    const frame = frameOf(layer())
    expect(scaleHandleOffset(frame, 0, 1)).toEqual({ x: 62, y: 0 })
    expect(scaleHandleOffset(frame, 2, 1)).toBeNull()
  })

  it('show the plane and the front half of rings that can be seen', () => {
    const { planes, rings } = gizmoHandles3D(frameOf(layer()), 1)
    // Only the plane across the line of sight has an area.
    expect(planes.map(({ axis }) => axis)).toEqual([2])
    expect(rounded(planes[0]!.points[0]!)).toEqual([200.68, 120.68])
    expect(rings[2].runs[0]).toHaveLength(65)
    expect(rings[2].frontRuns).toHaveLength(64)
    expect(rings[1].frontRuns.length).toBeGreaterThan(20)
    expect(rings[1].frontRuns.length).toBeLessThanOrEqual(32)
  })
})

describe('dragging', () => {
  const frame = frameOf(layer())

  it('moves a layer as far as the pointer at its depth', () => {
    const moved = (each: Layer, axis: 0 | 1 | 2, to: Vec2) =>
      axisDragDistance(frameOf(each), axis, { x: 180, y: 100 }, to, 1)
    expect(moved(layer(), 0, { x: 190, y: 100 })).toBeCloseTo(10)
    expect(moved(layer({ position: at(180, 100, 500) }), 0, { x: 190, y: 100 })).toBeCloseTo(20)
    // An axis that points away follows the pointer upwards.
    expect(moved(layer(), 2, { x: 300, y: 90 })).toBeCloseTo(10)
  })

  it('moves along an axis that leads away to where the pointer meets it', () => {
    const aside = layer({ position: at(280, 100, 0) })
    // The axis through (100, 0) of the view: at depth 1000 it appears 50 beside the middle.
    const distance = axisDragDistance(frameOf(aside), 2, { x: 280, y: 100 }, { x: 230, y: 100 }, 1)
    expect(distance).toBeCloseTo(500)
  })

  it('shows the line of the axis', () => {
    const line = axisDragLine(frame, 'move', 0, 100)!
    expect(line.map(rounded)).toEqual([
      [80, 100],
      [280, 100],
    ])
    expect(axisDragLine(frame, 'move', 2, 100)).toBeNull()
    // From its vanishing point in the middle of the picture outwards.
    const away = axisDragLine(frameOf(layer({ position: at(280, 100, 0) })), 'move', 2, 5000)!
    expect(away.map(rounded)).toEqual([
      [180, 100],
      [5280, 100],
    ])
  })

  it('shows the arc that a rotation has swept', () => {
    const right = { x: 300, y: 100 }
    const quarter = rotationDragArc(frame, 2, right, 90, 1)
    expect([quarter.start, quarter.end].map(rounded)).toEqual([
      [256, 100],
      [180, 176],
    ])
    expect(quarter.arc[0]).toHaveLength(17)
    expect(quarter.sectors[0]).toHaveLength(18)
    expect(rotationDragArc(frame, 3, right, 720, 1).arc[0]).toHaveLength(65)
    expect(rotationDragArc(frame, 2, right, 0, 1)).toMatchObject({ sectors: [] })
    // The ring about y is seen from its edge, so the drag begins at the point that appears nearest to the pointer.
    const edge = rotationDragArc(frame, 1, right, 1, 1).start
    expect(Math.abs(edge.x - 180 - 76 / Math.sqrt(1 - (76 / 500) ** 2))).toBeLessThan(0.1)
  })

  it('turns the other way when the back of the layer is seen', () => {
    const back = layer({ yRotation: staticProperty(180) })
    expect([cameraFacingSign(compOf(back), back, 0), rotationSweepFrame(frameOf(back), 2).sign]).toEqual([-1, -1])
    expect([cameraFacingSign(compOf(layer()), layer(), 0), rotationSweepFrame(frame, 2).sign]).toEqual([1, 1])
  })
})

it('measures and moves layers in the space of their parent', () => {
  const turned = layer({ rotation: staticProperty(90), scale: at(200, 100, 100) }, { id: 'p' })
  const bounds = boundsOfLayerRect(layerRotationScaleMat4(compOf(turned), turned, 0), { x: 10, y: 0 }, { x: 20, y: 6 })
  expect(Object.values(bounds).map((value) => Math.round(value) + 0)).toEqual([-3, 0, 3, 40])
  const child = layer({}, { parentId: 'p' })
  const moved = movePositionInComp(compOf(child, turned), child, 0, { x: 1, y: 1 }, { x: 0, y: 10 })
  expect(rounded(moved)).toEqual([6, 1])
})
