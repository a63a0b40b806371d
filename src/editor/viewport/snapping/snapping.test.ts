import { describe, expect, it } from 'vitest'
import { createComposition, createLayer, staticProperty } from '../../../document/layers/layer-factory.ts'
import type { Layer } from '../../../document/records/layer-types.ts'
import type { Vec2 } from '../../../document/records/value-types.ts'
import type { SnapTargetSet } from '../../state/editor-store-types.ts'
import { snapMove, snapPoint } from './snap-engine.ts'
import { layerSnapPaths } from './snap-paths.ts'
import { findSnapTargets } from './snap-targets.ts'
import type { SnapScene } from './snap-types.ts'

const empty = createComposition({ width: 1000, height: 800, duration: 10 })
const project = { id: 'p', name: '', compositions: [], assets: [], activeCompId: '' }
const off: SnapTargetSet = { compCenter: false, compBounds: false, guides: false, layerBounds: false, paths: false }
const all = { boundingBoxes: true, paths: true, anchorPoints: true }

/** A square without a stroke. */
function square(id: string, x: number, y: number, side = 100, members: Partial<Layer> = {}): Layer {
  const layer = createLayer('shape', empty, { shapeSize: { x: side, y: side }, defaultStrokeWidth: 0 })
  return { ...layer, id, ...members, transform: { ...layer.transform, position: staticProperty({ x, y }) } }
}

function targetsFor(targets: Partial<SnapTargetSet>, layers: Layer[] = [], members: Partial<SnapScene> = {}) {
  return findSnapTargets({
    composition: { ...empty, layers },
    project,
    time: 0,
    guides: [],
    targets: { ...off, ...targets },
    scale: 1,
    excludedLayerIds: new Set(),
    ...members,
  })
}

const moveBy = (targets: ReturnType<typeof targetsFor>, layer: Layer, offset: Vec2) => {
  const comp = { ...empty, layers: [layer] }
  const { x, y } = layer.transform.position.value
  const paths = layerSnapPaths(comp, project, layer, 0)
  return snapMove(
    targets,
    { sources: all, anchorPoints: [{ x, y }], boxPoints: paths.flatMap((p) => p.vertices), paths },
    offset,
  )
}

describe('snapping to lines', () => {
  it('reaches as far on the screen at any zoom, and prefers the middle of the composition', () => {
    const at = (scale: number, x: number) => snapPoint(targetsFor({ compCenter: true }, [], { scale }), { x, y: 0 })
    expect(at(0.5, 486).position).toEqual({ x: 500, y: 0 })
    expect(at(4, 498.2)).toMatchObject({ position: { x: 498.2 }, lines: [] })
    const guides = [{ id: 'g', axis: 'x' as const, pos: 450 }]
    const targets = targetsFor({ compCenter: true, guides: true }, [], { guides })
    // Its left side is as far from the guide as its middle is from the composition's.
    expect(moveBy(targets, square('a', 0, 0), { x: 497, y: 100 })).toMatchObject({
      correction: { x: 3, y: 0 },
      lines: [{ source: 'compCenter' }],
    })
  })

  it('knows the sides of other layers that are seen', () => {
    const layers = [square('a', 300, 300), square('hidden', 600, 300, 100, { visible: false }), square('b', 700, 300)]
    const targets = targetsFor({ layerBounds: true }, layers, { excludedLayerIds: new Set(['b']) })
    expect(targets.lines.map(({ axis, pos }) => `${axis}${pos}`)).toEqual([
      'x250',
      'x300',
      'x350',
      'y250',
      'y300',
      'y350',
    ])
  })

  it('keeps to the direction of the drag', () => {
    const guides = (['x', 'y'] as const).map((axis) => ({ id: axis, axis, pos: 100 }))
    const targets = targetsFor({ guides: true }, [], { guides })
    expect(snapPoint(targets, { x: 97, y: 98 }, { x: 5, y: 0 })).toMatchObject({
      position: { x: 100, y: 98 },
      lines: [{ axis: 'x' }],
    })
    expect(snapPoint(targets, { x: 97, y: 90 }, { x: -3, y: -3 }).position).toEqual({
      x: expect.closeTo(100),
      y: expect.closeTo(93),
    })
  })
})

describe('snapping to outlines', () => {
  const targets = targetsFor({ paths: true }, [square('a', 300, 300)])

  it('prefers a vertex to an edge that is hardly nearer', () => {
    expect(snapPoint(targets, { x: 252, y: 248 }).point).toMatchObject({ kind: 'point', pos: { x: 250, y: 250 } })
    expect(snapPoint(targets, { x: 253.4, y: 249 })).toMatchObject({
      point: { kind: 'line' },
      position: { x: 253.4, y: 250 },
    })
  })

  it('lays shapes side to side, and never into each other', () => {
    const beside = moveBy(targets, square('b', 0, 0, 60), { x: 384, y: 313 })
    expect(beside).toMatchObject({ correction: { x: -4, y: 0 }, point: { kind: 'line' } })
    const inside = moveBy(targets, square('b', 0, 0, 60), { x: 377, y: 313 })
    expect(inside.correction).toEqual({ x: 3, y: 0 })
    // The dragged square is larger; its own vertices are out of reach.
    expect(moveBy(targets, square('b', 0, 0, 400), { x: 555, y: 320 }).correction).toEqual({ x: -5, y: -0 })
  })

  it('holds on to an outline while the pointer stays near', () => {
    const both = targetsFor({ paths: true }, [square('a', 300, 300), square('b', 405, 300)])
    const from = (x: number, attachment?: Parameters<typeof snapMove>[3]) =>
      snapMove(both, { sources: all, anchorPoints: [{ x, y: 300 }] }, { x: 0, y: 0 }, attachment)
    const first = from(351)
    expect(first.correction).toEqual({ x: -1, y: 0 })
    expect(from(354).correction).toEqual({ x: 1, y: 0 })
    expect(from(354, first.point!.attachment).correction).toEqual({ x: -4, y: 0 })
  })

  it('offers nothing of layers whose fill and stroke are invisible', () => {
    const clear = square('a', 300, 300)
    if (clear.props.type === 'shape') clear.props.shape.fillPaint = { type: 'none' }
    expect(targetsFor({ paths: true }, [clear]).paths).toEqual([])
  })
})
