import { afterEach, beforeEach, describe, expect, it } from 'vitest'
import { userEvent } from 'vitest/browser'
import { interpolateKeyframes } from '../../../document/evaluation/keyframe-interpolation.ts'
import { createMaskEffect, staticProperty } from '../../../document/layers/layer-factory.ts'
import { cornerVertex } from '../../../document/paths/path-model.ts'
import type { Layer } from '../../../document/records/layer-types.ts'
import type { PathValue, Vec2 } from '../../../document/records/value-types.ts'
import { mount, mouse, unmount } from '../../kit/testing/browser-input.ts'
import { editorStore } from '../../state/editor-store.ts'
import { getPropertyAtPath } from '../../state/properties/property-access.ts'
import { getSelectionScope, setSelectionScope } from '../../state/selection-scope.ts'
import { actions, activeComp, layerNamed, openTestComp, testLayer } from '../../state/testing/test-store.ts'
import { resolvePenTarget } from '../drawing/pen-target.ts'
import { PenTool } from './pen-tool.tsx'

const SCALE = 0.5
const ORIGIN = { x: 40, y: 30 }
type Keys = Parameters<typeof mouse.moveTo>[1][]

function open(...layers: Layer[]) {
  openTestComp(layers)
  editorStore.setState({ activeTool: 'pen', snappingEnabled: false })
  const props = { scale: SCALE, suspended: false, compId: 'comp', compWidth: 1000, compHeight: 1000 }
  mount(
    <div style={{ position: 'absolute', left: ORIGIN.x, top: ORIGIN.y, width: 500, height: 500 }}>
      <PenTool {...props} />
    </div>,
  )
}

const go = (x: number, y: number, ...keys: Keys) =>
  mouse.moveTo({ x: ORIGIN.x + x * SCALE, y: ORIGIN.y + y * SCALE }, ...keys)

async function click(x: number, y: number, ...keys: Keys) {
  await go(x, y, ...keys)
  await mouse.press('left', 1, ...keys)
  await mouse.release(1, ...keys)
}

async function drag(from: readonly [number, number], to: readonly [number, number], ...keys: Keys) {
  await go(...from, ...keys)
  await mouse.press('left', 1, ...keys)
  await go((from[0] + to[0]) / 2, (from[1] + to[1]) / 2, ...keys)
  await go(...to, ...keys)
  await mouse.release(1, ...keys)
}

const topLayer = () => activeComp().layers[0]!
function pathOf(layer = topLayer(), path = 'props.shape.path'): PathValue {
  return interpolateKeyframes(getPropertyAtPath(layer, path)!, editorStore.getState().currentTime) as PathValue
}
const round = ({ x, y }: Vec2) => [Math.round(x) + 0, Math.round(y) + 0]
const points = (path = pathOf()) => path.vertices.map(({ p }) => round(p))
const handles = (index: number, path = pathOf()) => [path.vertices[index]!.in, path.vertices[index]!.out].map(round)

/** A layer with a square mask of 400 pixels that is being edited, in the composition's own pixels. */
function openMask(change: (layer: Layer) => void = () => {}) {
  const mask = { ...createMaskEffect(), id: 'mask' }
  const vertices = [cornerVertex(100, 100), cornerVertex(500, 100), cornerVertex(500, 500), cornerVertex(100, 500)]
  mask.params['path'] = staticProperty({ closed: true, vertices })
  const solid = testLayer('solid', 'solid', { effects: [mask] })
  solid.transform.position = staticProperty({ x: 0, y: 0 })
  change(solid)
  open(solid)
  actions.selectLayers(['solid'])
  actions.selectEffects(['mask'])
}
const maskPath = () => pathOf(layerNamed('solid'), 'effects.mask.path')

beforeEach(() => open())
afterEach(unmount)

describe('drawing', () => {
  it('makes a layer of clicks, one undo step each, until Enter', async () => {
    await click(100, 100)
    await click(300, 100)
    await click(300, 300)
    expect(topLayer().name).toBe('Path')
    expect(points()).toEqual([
      [100, 100],
      [300, 100],
      [300, 300],
    ])
    actions.undo()
    expect(points()).toHaveLength(2)
    await userEvent.keyboard('{Enter}')
    expect(editorStore.getState().penDrawing).toBe(false)
    expect(activeComp().layers).toHaveLength(1)
    // Its open end goes on.
    await click(300, 100)
    await click(500, 500)
    expect(points()).toHaveLength(3)
    actions.undo()
    actions.undo()
    actions.undo()
    expect(activeComp().layers).toHaveLength(0)
  })

  it('ends with a double click, once there is a segment', async () => {
    const doubleClick = async (x: number, y: number) => {
      await click(x, y)
      await mouse.press('left', 2)
      await mouse.release(2)
    }
    await doubleClick(100, 100)
    expect(editorStore.getState().penDrawing).toBe(true)
    await doubleClick(300, 100)
    await expect.poll(() => editorStore.getState().penDrawing).toBe(false)
    expect(points()).toEqual([
      [100, 100],
      [300, 100],
    ])
  })

  it('pulls out handles: level with Shift, one with Alt', async () => {
    await drag([100, 100], [200, 140], 'Shift')
    await drag([400, 100], [500, 100], 'Alt')
    await drag([400, 400], [400, 500])
    expect([0, 1, 2].map((index) => handles(index))).toEqual([
      [
        [-100, 0],
        [100, 0],
      ],
      [
        [0, 0],
        [100, 0],
      ],
      [
        [0, -100],
        [0, 100],
      ],
    ])
    actions.undo()
    expect(points()).toHaveLength(2)
  })

  it('closes at the first vertex, which a drag rounds', async () => {
    await click(100, 100)
    await click(300, 100)
    await click(300, 300)
    await drag([100, 100], [100, 40])
    expect(pathOf().closed).toBe(true)
    expect(handles(0)).toEqual([
      [0, 60],
      [0, -60],
    ])
    expect(editorStore.getState().penDrawing).toBe(false)
    actions.undo()
    expect(pathOf().closed).toBe(false)
  })

  it('closes at a first vertex whose handles are short', async () => {
    await drag([100, 100], [112, 88])
    await click(300, 100)
    await click(300, 300)
    await click(100, 100)
    expect(pathOf().closed).toBe(true)
    expect(handles(0)).toEqual([
      [-12, 12],
      [12, -12],
    ])
    await drag([112, 88], [140, 100])
    expect(handles(0)[1]).toEqual([40, 0])
  })

  it('leaves nothing of a path that Escape ends after one click, and keeps longer ones', async () => {
    await click(100, 100)
    await userEvent.keyboard('{Escape}')
    expect(activeComp().layers).toHaveLength(0)
    await click(100, 100)
    await click(300, 100)
    await go(500, 100)
    await mouse.press()
    await go(600, 100)
    await userEvent.keyboard('{Escape}')
    await mouse.release()
    expect(points()).toHaveLength(2)
    expect(editorStore.getState().penDrawing).toBe(false)
  })

  it('puts vertices under the pointer on a layer that is seen in perspective', async () => {
    const solid = testLayer('solid', 'solid', { threeD: true })
    solid.transform.yRotation = staticProperty(50)
    open(solid)
    actions.selectLayers(['solid'])
    await click(400, 450)
    await drag([600, 550], [650, 500])
    const { plane, value } = resolvePenTarget()!
    expect(plane.projected).toBe(true)
    const [first, second] = value.vertices
    const end = { x: second!.p.x + second!.out.x, y: second!.p.y + second!.out.y }
    expect([first!.p, second!.p, end].map((point) => round(plane.toComp(point)!))).toEqual([
      [400, 450],
      [600, 550],
      [650, 500],
    ])
  })

  it('masks the selected layer, in its own pixels', async () => {
    const solid = testLayer('solid', 'solid')
    solid.transform.scale = staticProperty({ x: 200, y: 200 })
    open(solid)
    actions.selectLayers(['solid'])
    await click(500, 500)
    await click(600, 500)
    const mask = layerNamed('solid').effects[0]!
    const [first, second] = pathOf(layerNamed('solid'), `effects.${mask.id}.path`).vertices
    expect(second!.p.x - first!.p.x).toBeCloseTo(50)
    expect(activeComp().layers).toHaveLength(1)
  })
})

describe('editing', () => {
  /** The mask moves 100 pixels to the right in 2 seconds. */
  const animate = ({ effects }: Layer) => {
    const property = effects[0]!.params['path']!
    const { closed, vertices } = property.value as PathValue
    const moved = vertices.map((vertex) => ({ ...vertex, p: { x: vertex.p.x + 100, y: vertex.p.y } }))
    property.keyframes = [
      { id: 'a', time: 0, value: structuredClone({ closed, vertices }), easing: 'linear' },
      { id: 'b', time: 2, value: { closed, vertices: moved }, easing: 'linear' },
    ]
  }
  const keyPoints = () =>
    layerNamed('solid').effects[0]!.params['path']!.keyframes.map(({ value }) => points(value as PathValue))

  it('sets a keyframe where a vertex of an animated path is moved', async () => {
    openMask(animate)
    actions.setTime(1)
    await drag([150, 100], [250, 60])
    expect(keyPoints().map((key) => [key[0], key[2]])).toEqual([
      [
        [100, 100],
        [500, 500],
      ],
      [
        [250, 60],
        [550, 500],
      ],
      [
        [200, 100],
        [600, 500],
      ],
    ])
  })

  it('leaves a locked mask as it is', async () => {
    openMask(({ effects }) => Object.assign(effects[0]!, { locked: true }))
    await drag([100, 100], [200, 200])
    await click(500, 100, 'Control')
    expect(points(maskPath()).slice(0, 2)).toEqual([
      [100, 100],
      [500, 100],
    ])
  })

  it('takes vertices away and adds them, in all keyframes alike', async () => {
    openMask(animate)
    await click(300, 104, 'Control')
    expect(keyPoints().map((key) => [key.length, ...key[1]!])).toEqual([
      [5, 300, 100],
      [5, 400, 100],
    ])
    await click(500, 500, 'Control')
    expect(keyPoints().map((key) => key.length)).toEqual([4, 4])
    actions.undo()
    actions.undo()
    expect(keyPoints().map((key) => key.length)).toEqual([4, 4])
  })

  it('adds a corner to a side that is straight in all keyframes', async () => {
    openMask(animate)
    await click(100, 300, 'Control')
    await click(500, 100, 'Alt')
    await click(500, 300, 'Control')
    const keys = getPropertyAtPath(layerNamed('solid'), 'effects.mask.path')!.keyframes
    const added = keys.map(({ value }) => [5, 2].map((index) => handles(index, value as PathValue)[0]))
    expect(added.map(([onLine, onCurve]) => [onLine, Math.hypot(...onCurve!) > 0])).toEqual([
      [[0, 0], true],
      [[0, 0], true],
    ])
  })

  it('moves the vertices that a rectangle selects, and by arrow keys, each in one undo step', async () => {
    openMask()
    await drag([50, 50], [550, 150])
    await drag([100, 100], [140, 180])
    const moved = [
      [140, 180],
      [540, 180],
      [500, 500],
      [100, 500],
    ]
    expect(points(maskPath())).toEqual(moved)
    await userEvent.keyboard('{Shift>}{ArrowLeft}{/Shift}')
    expect(points(maskPath())[1]).toEqual([530, 180])
    actions.undo()
    expect(points(maskPath())).toEqual(moved)
    actions.undo()
    expect(points(maskPath())[0]).toEqual([100, 100])
    // Both are still selected; with Shift the rectangle takes one out.
    await drag([50, 50], [150, 150], 'Shift')
    await userEvent.keyboard('{Delete}')
    expect(points(maskPath())).toEqual([
      [100, 100],
      [500, 500],
      [100, 500],
    ])
  })

  it('leaves the vertices alone while another panel is worked in', async () => {
    openMask()
    await click(100, 100)
    expect(getSelectionScope()).toBe('points')
    setSelectionScope('keyframes')
    await userEvent.keyboard('{Delete}')
    expect(points(maskPath())).toHaveLength(4)
  })

  it('rounds a corner with Alt; a handle turns the other one, unless Alt breaks them', async () => {
    openMask()
    await click(500, 100, 'Alt')
    const smooth = handles(1, maskPath())
    expect(smooth).toEqual([
      [-67, -67],
      [67, 67],
    ])
    await drag([567, 167], [500, 300])
    const [arriving, leaving] = handles(1, maskPath())
    expect(leaving).toEqual([0, 200])
    expect(arriving).toEqual([0, -94])
    await drag([500, 300], [700, 100], 'Alt')
    expect(handles(1, maskPath())).toEqual([
      [0, -94],
      [200, 0],
    ])
    await click(700, 100, 'Alt')
    expect(handles(1, maskPath())[1]).toEqual([0, 0])
  })

  it('begins another mask by a click in the open, but only when no vertex was selected', async () => {
    openMask()
    await click(100, 100)
    await click(600, 700)
    await click(700, 700)
    await expect.poll(() => editorStore.getState().penDrawing).toBe(true)
    const [begun] = layerNamed('solid').effects.filter(({ id }) => id !== 'mask')
    expect(points(pathOf(layerNamed('solid'), `effects.${begun!.id}.path`))).toEqual([[700, 700]])
  })
})
