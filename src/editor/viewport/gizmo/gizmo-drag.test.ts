/*
 * Tests gizmo drags by their outcome: a small composition is built, a drag is made and given
 * pointer positions, and the edits it returns are checked directly or written back into the
 * composition and measured there. The drag helper fills in defaults, so a test names only what
 * matters to it. Both that helper and the box measurement look at the first layer, which is why
 * the order of layers in a composition counts.
 */
import { describe, expect, it } from 'vitest'
import { projectLayerPoint } from '../../../document/geometry/camera-projection.ts'
import { gizmoFrame3D, gizmoOriginPoint, sharedGizmoFrame } from '../../../document/layers/gizmo-frame.ts'
import { gizmoHandles3D } from '../../../document/layers/gizmo-handles.ts'
import { layerBox } from '../../../document/layers/layer-bounds.ts'
import { createComposition, createLayer, staticProperty } from '../../../document/layers/layer-factory.ts'
import { cameraLayerView, layerWorldMatrix } from '../../../document/layers/layer-matrices.ts'
import type { Composition } from '../../../document/records/document-types.ts'
import type { Layer, Transform } from '../../../document/records/layer-types.ts'
import type { Vec2, Vec3, Vector } from '../../../document/records/value-types.ts'
import { combineGizmoDrags, createGizmoDrag, type GizmoDragOptions } from './gizmo-drag.ts'
import type { GizmoDrag, TransformEdit } from './gizmo-types.ts'

/**
 * Layers are placed at (200, 100) by default, which is the middle of this composition.
 */
const empty = createComposition({ width: 400, height: 200, duration: 10 })
const turn = (x: number, y: number, z: number) => staticProperty({ x, y, z })
const vector = (x: number, y: number, z?: number) => staticProperty<Vector>(z === undefined ? { x, y } : { x, y, z })

/**
 * Given transform properties replace the defaults, and the members may switch off 3D, but the id
 * and the merged transform come last and can't be overridden by them.
 */
function layer(id: string, transform: Partial<Transform> = {}, members: Partial<Layer> = {}): Layer {
  const plain = createLayer('solid', empty)
  const place = { position: vector(200, 100, 0), scale: vector(100, 100, 100), orientation: turn(0, 0, 0) }
  return {
    ...plain,
    threeD: true,
    ...members,
    id,
    transform: { ...plain.transform, ...place, ...transform } as Transform,
  }
}
const flat = (id: string, transform: Partial<Transform> = {}, members: Partial<Layer> = {}) =>
  layer(id, { position: vector(200, 100), scale: vector(100, 100), ...transform }, { threeD: false, ...members })
const compOf = (...layers: Layer[]): Composition => ({ ...empty, layers })

/**
 * Uneven angles and a scale of 150 percent, so that a result can't come out right if the parent's
 * matrix is ignored.
 */
const turned = { position: vector(240, 90, 60), orientation: turn(20, 130, 40), scale: vector(150, 150, 150) }
const parent = layer('parent', turned)

/** A drag of the first layer, seen at 200 %. */
function dragOf(
  comp: Composition,
  options: Pick<GizmoDragOptions, 'operation'> & Partial<GizmoDragOptions>,
): GizmoDrag | null {
  const frame = options.frame ?? gizmoFrame3D(comp, comp.layers[0]!, 0, undefined, 'global')!
  // Unless a test says otherwise, the drag starts right on the gizmo's origin, with constraint 3,
  // which follows the screen and no single axis.
  const start = gizmoOriginPoint(frame)
  const [first] = comp.layers
  return createGizmoDrag({
    comp,
    layers: [first!],
    time: 0,
    frame,
    start,
    scale: 2,
    constraint: 3,
    ...options,
  } as never)
}

function applied(comp: Composition, edits: readonly TransformEdit[]): Composition {
  const layers = comp.layers.map((each) => {
    // The slice cuts off "transform.", which has 10 characters, and leaves the property's name.
    // Properties without an edit keep their value.
    const own = edits
      .filter(({ id }) => id === each.id)
      .map(({ path, value }) => [path.slice(10), staticProperty(value)])
    return { ...each, transform: { ...each.transform, ...Object.fromEntries(own) } }
  })
  return { ...comp, layers }
}
const project = { assets: [], compositions: [] }
const boxOf = (comp: Composition) => layerBox(comp, project, comp.layers[0]!, 0)
const closeTo = ({ x, y }: Vec2) => ({ x: expect.closeTo(x, 3), y: expect.closeTo(y, 3) })
/**
 * Finds the first match among all layers, and gives undefined when there is none.
 */
const valueOf = (edits: readonly TransformEdit[], path: string) => edits.find((edit) => edit.path.endsWith(path))?.value

describe('a gizmo drag', () => {
  const child = layer('child', { position: vector(30, 20, 40) }, { parentId: 'parent' })

  it('keeps the layer under the pointer, whatever turns and scales its parent', () => {
    // The child comes first, as it is the one to be dragged and measured.
    const comp = compOf(child, parent)
    const { x, y } = boxOf(comp).anchorComp
    const drag = dragOf(comp, { operation: 'move' })!
    const pointer = { x: x + 37, y: y - 21 }
    expect(boxOf(applied(comp, drag.editsAt(pointer, false))).anchorComp).toEqual(closeTo(pointer))
    // Fine movement counts a tenth, so 37 becomes 3.7. It is measured from the start of the drag,
    // not from the call before.
    expect(boxOf(applied(comp, drag.editsAt(pointer, true))).anchorComp).toEqual(closeTo({ x: x + 3.7, y: y - 2.1 }))
    expect(applied(comp, drag.startEdits()).layers[0]!.transform.position.value).toEqual({ x: 30, y: 20, z: 40 })
  })

  it('moves along an axis or a plane, in steps and by typed numbers', () => {
    const comp = compOf(layer('a'))
    const move = (constraint: GizmoDragOptions['constraint'], more: Partial<GizmoDragOptions> = {}) =>
      dragOf(comp, { operation: 'move', constraint, ...more })!
    const at = { x: 224, y: 117 }
    expect(valueOf(move(0).editsAt({ x: 224, y: 100 }, false), 'position')).toEqual({
      x: expect.closeTo(224),
      y: 100,
      z: 0,
    })
    // The way of 24 along x snaps to 20, and the 17 downwards are ignored.
    expect(valueOf(move(0).editsAt(at, false, true), 'position')).toEqual({ x: 220, y: 100, z: 0 })
    // The axes of a frame point up and towards the viewer.
    expect(valueOf(move(1).editsAt(at, false, true, 7), 'position')).toEqual({ x: 200, y: 93, z: 0 })
    // The lock turns axis 2 into constraint 2 + 4 = 6, the plane across z, as the feedback shows.
    const plane = move(2, { planeLock: true })
    expect(valueOf(plane.editsAt(at, false), 'position')).toMatchObject(closeTo(at))
    expect(plane.feedback).toMatchObject({ constraint: 6, pointer: at })
    // A typed value that isn't a finite number changes nothing, not even the feedback.
    expect(plane.editsAt(at, false, false, NaN)).toEqual([])
    // Its plane is seen from the side.
    expect(dragOf(comp, { operation: 'move', constraint: 4, start: { x: 200, y: 100 } })).toBeNull()
  })

  it('stays in its plane when it goes in steps, however the camera looks at it', () => {
    // The camera looks at the plane from a slant, so steps along the screen's axes would lead out
    // of it.
    const eye = createLayer('camera', empty)
    eye.transform.position = vector(150, -200, -400)
    eye.transform.orientation = turn(-35, 10, 0)
    const comp = compOf(layer('a'), eye)
    const frame = gizmoFrame3D(comp, comp.layers[0]!, 0, cameraLayerView(comp, eye, 0), 'global')!
    const { x, y } = gizmoOriginPoint(frame)
    const drag = dragOf(comp, { operation: 'move', constraint: 5, frame })!
    const moved = valueOf(drag.editsAt({ x: x + 83, y: y - 31 }, false, true), 'position') as Vec3
    // Expects a value to be a multiple of 10, whichever one it is.
    const toStep = (value: number) => expect.closeTo(10 * Math.round(value / 10))
    expect(moved).toEqual({ x: toStep(moved.x), y: expect.closeTo(100), z: toStep(moved.z) })
    // A layer that never moved would pass the check above, so this makes sure that it went some
    // way.
    expect(Math.hypot(moved.x - 200, moved.z)).toBeGreaterThan(50)
  })

  it('turns on past whole turns, also in a mirrored parent, and back to the start', () => {
    // A negative x scale mirrors the space, in which the child has to turn the other way to follow
    // the pointer.
    const mirrored = flat('parent', { scale: vector(-100, 100) })
    const own = flat('own', { rotation: staticProperty(10) }, { parentId: 'parent' })
    const comp = compOf(layer('a'), own, mirrored)
    const drag = dragOf(comp, { operation: 'rotate', layers: [comp.layers[0]!, own] })!
    // Points on a circle of 50 units round the pivot. As y points down, growing degrees go
    // clockwise on screen.
    const around = (degrees: number): Vec2 => {
      const angle = (degrees * Math.PI) / 180
      return { x: 200 + 50 * Math.cos(angle), y: 100 + 50 * Math.sin(angle) }
    }
    // The drag starts on the pivot, where a turn has no direction, so the first point away from it
    // only sets the angle to count from.
    drag.editsAt(around(0), false)
    let edits: TransformEdit[] = []
    // Each call adds the shorter way round since the last one, so the steps must stay below half a
    // turn. Fifteen steps of 30 add up to 450.
    for (let degrees = 0; degrees <= 450; degrees += 30) edits = drag.editsAt(around(degrees), false)
    expect(drag.feedback.rotationDegrees).toBeCloseTo(450)
    expect(valueOf(edits, 'rotation')).toBeCloseTo(10 - 450)
    // The orientation is worked out from a matrix, which doesn't remember whole turns: 450 comes
    // back as 90. The flat layer's rotation above keeps them.
    expect(valueOf(edits, 'orientation')).toMatchObject({ z: expect.closeTo(90) })
    // The nearest multiple of 15 to 457 is 450, so the result is exact.
    expect(valueOf(drag.editsAt(around(457), false, true), 'rotation')).toBe(10 - 450)
    expect(valueOf(drag.startEdits(), 'rotation')).toBe(10)
  })

  // Each row has a name, the layer, the yaw of the camera's rig in degrees and the constraint: 2
  // turns about z, 3 about the line of sight.
  it.each([
    ['a layer in space about the line of sight', layer('a', { orientation: turn(0, 70, 0) }), 70, 3],
    ['a layer in space about z', layer('a'), 0, 2],
    ['a flat layer about z', flat('a'), 0, 2],
    ['a flat layer about z, seen from behind', flat('a'), 180, 2],
    ['a flat layer about the line of sight, seen from behind', flat('a'), 180, 3],
  ] as const)('turns %s with the pointer', (_, subject, yaw, constraint) => {
    // The camera hangs 500 units in front of this layer, so turning the rig carries it round the
    // subject; 180 degrees puts it behind.
    const rig = layer('rig', { orientation: turn(0, yaw, 0) })
    const eye = { ...createLayer('camera', empty), parentId: 'rig' }
    eye.transform.position = vector(0, 0, -500)
    const comp = compOf(subject, eye, rig)
    const camera = cameraLayerView(comp, eye, 0)
    const frame = gizmoFrame3D(comp, subject, 0, camera, 'global')!
    const { x, y } = gizmoOriginPoint(frame)
    const drag = dragOf(comp, { operation: 'rotate', constraint, frame, start: { x: x + 50, y } })!
    // Where a point beside the layer's origin appears on screen, which shows the turn as a viewer
    // sees it.
    const seen = (shown: Composition) =>
      projectLayerPoint(layerWorldMatrix(shown, shown.layers[0]!, 0, null, true), camera, { x: 40, y: 0 })!
    const before = seen(comp)
    const after = seen(applied(comp, drag.editsAt({ x, y: y + 50 }, false)))
    // The pointer went from the right of the pivot to below it, a quarter turn clockwise. That
    // takes an offset (dx, dy) to (-dy, dx), so (40, 0) would become (0, 40).
    expect(after).toMatchObject(closeTo({ x: x - (before.y - y), y: y + (before.x - x) }))
  })

  it('rolls layers in space freely', () => {
    const comp = compOf(layer('a'), flat('b'))
    const drag = dragOf(comp, { operation: 'rotate', constraint: 7, layers: comp.layers })!
    // The ball's radius is 76 screen pixels, or 38 units at 200 %. A way of √½ of that from the
    // middle reaches the point 45 degrees round the ball.
    const edits = drag.editsAt({ x: 200 + 38 * Math.SQRT1_2, y: 100 }, false)
    // The flat layer gets no edit, since it can't leave its plane.
    expect(edits).toEqual([{ id: 'a', path: 'transform.orientation', value: expect.anything() }])
    expect(valueOf(edits, 'orientation')).toMatchObject({
      x: expect.closeTo(0),
      y: expect.closeTo(-45),
      z: expect.closeTo(0),
    })
  })

  it('scales along the handle that was dragged, and leaves mirrored sides mirrored', () => {
    const comp = compOf(layer('a', { scale: vector(100, -50, 100), orientation: turn(0, 0, 30) }))
    const frame = gizmoFrame3D(comp, comp.layers[0]!, 0, undefined, 'local')!
    const [handle] = gizmoHandles3D(frame, 2).scale
    const { x, y } = gizmoOriginPoint(frame)
    const drag = dragOf(comp, { operation: 'scale', constraint: 0, frame, start: handle!.pos })!
    // Twice as far from the origin as the handle, so the growth is 1 and the factor 2.
    const twice = { x: x + 2 * (handle!.pos.x - x), y: y + 2 * (handle!.pos.y - y) }
    const edits = drag.editsAt(twice, false)
    expect(valueOf(edits, 'scale')).toEqual({ x: expect.closeTo(200), y: expect.closeTo(-50), z: expect.closeTo(100) })
    // Stretching along one of the layer's own axes doesn't tilt the others, so the orientation has
    // to stay.
    expect(valueOf(edits, 'orientation')).toMatchObject({
      x: expect.closeTo(0),
      y: expect.closeTo(0),
      z: expect.closeTo(30),
    })
    // A typed number is the factor itself, whatever the pointer does: 1.5 makes 150 percent.
    expect(valueOf(drag.editsAt(twice, false, false, 1.5), 'scale')).toMatchObject({ x: expect.closeTo(150) })
    // The axis that points at the viewer has no handle.
    expect(dragOf(comp, { operation: 'scale', constraint: 2 })).toBeNull()
    const all = dragOf(comp, { operation: 'scale' })!
    // To the right and up both count as growth: (30 + 20) units at 200 % are 100 screen pixels,
    // which double the scale. The negative side stays negative.
    expect(valueOf(all.editsAt({ x: x + 30, y: y - 20 }, false), 'scale')).toEqual({ x: 200, y: -100, z: 200 })
  })

  it('of several layers, each in its own frame, is one', () => {
    const comp = compOf(layer('a'), layer('b', { position: vector(100, 50, 0) }))
    const frame = sharedGizmoFrame(comp, comp.layers, 0, undefined, 'global')!
    const drags = comp.layers.map((each) => dragOf(comp, { operation: 'move', layers: [each] })!)
    // The last argument asks for the frames of all drags as guides, hence the two expected below.
    const both = combineGizmoDrags(drags, frame, true)
    const edits = both.editsAt({ x: 210, y: 100 }, false)
    expect(edits.map(({ id }) => id)).toEqual(['a', 'b'])
    // The feedback is that of the first drag, but with the shared frame in place of its own.
    expect(both.feedback).toMatchObject({ frame, pointer: { x: 210, y: 100 }, guideFrames: { length: 2 } })
  })
})
