/*
 * Checks the actions that move layers: up and down the stack, along the timeline and across the
 * picture. Each test starts from five shapes whose ids are also their places in the stack, so an
 * order or an index can be read straight from the ids. The cases in time compare in and out
 * points, keyframes and what is shown at single frames, since a small rounding error would show
 * just there. The nudging tests tell a layer's own position from where it ends up in the
 * composition through its parents.
 */
import { beforeEach, describe, expect, it } from 'vitest'
import { interpolateKeyframes } from '../../../document/evaluation/keyframe-interpolation.ts'
import { isLayerActiveAt } from '../../../document/geometry/draw-rules.ts'
import { composeLayerMatrix2D } from '../../../document/layers/layer-matrices.ts'
import type { AnimatedProperty } from '../../../document/records/property-types.ts'
import { formatTextVariable, textVariableModifiers } from '../../../document/text/text-variables.ts'
import { editorStore } from '../editor-store.ts'
import { getPropertyAtPath } from '../properties/property-access.ts'
import { modify } from '../testing/picture-trial.ts'
import { actions, activeComp, layerNamed, layerNames, openTestComp, testLayer } from '../testing/test-store.ts'

beforeEach(() => openTestComp(['0', '1', '2', '3', '4'].map((id) => testLayer('shape', id))))

const times = (id: string) => [layerNamed(id).inPoint, layerNamed(id).outPoint]

describe('the stack', () => {
  it('takes layers as one block, and keeps the camera on top', () => {
    actions.reorderLayers(['3', '1'], 0)
    // The moved layers keep the order they have in the stack, not that of the argument, which
    // names '3' first.
    expect(layerNames()).toEqual(['1', '3', '0', '2', '4'])
    // An index past the end counts as the last place. The second such call finds the layer there
    // already and must leave the version alone.
    actions.reorderLayer('1', 99)
    expect(layerNames()).toEqual(['3', '0', '2', '4', '1'])
    const { docVersion } = editorStore.getState()
    actions.reorderLayer('1', 99)
    expect(editorStore.getState().docVersion).toBe(docVersion)
  })
})

describe('layers in time', () => {
  it('move with their keyframes, those of modifiers included, and their markers', () => {
    actions.addOrUpdateKeyframe('0', 'transform.opacity', 1, 50)
    actions.addModifier('0', 'transform.opacity', 'wiggle')
    const modifierId = layerNamed('0').transform.opacity.modifiers![0]!.id
    actions.addOrUpdateKeyframe('0', `transform.opacity.mod.${modifierId}.amplitude`, 2, 5)
    actions.moveLayersInTime([{ id: '0', targetIn: 2 }])
    const { opacity } = layerNamed('0').transform
    // The layer goes from 0–10 to 2–12, so its keyframe at 1 moves to 3 and the one inside the
    // modifier from 2 to 4.
    expect(times('0')).toEqual([2, 12])
    expect(opacity.keyframes[0]?.time).toBe(3)
    expect(opacity.modifiers).toMatchObject([{ amplitude: { keyframes: [{ time: 4 }] } }])
    actions.moveLayerBoundsToTime(['0'], 'out', 5)
    // The end is put on 5 and the length of 10 stays, so the start may fall before the composition
    // begins.
    expect(times('0')).toEqual([-5, 5])
  })

  it('count down from the same number', () => {
    openTestComp([testLayer('text', 'clock')])
    // The variable adds this offset to the running time. From 10 it falls by 2 a second while the
    // time rises by 1, so 10 - t is shown; from 250 it falls by 50 while 25 frames pass, which
    // gives 250 - 25t.
    const countdown = (from: number) => {
      const keyframes = [0, 10].map((time) => ({
        id: `${time}`,
        time,
        value: from * (1 - time / 5),
        easing: 'linear' as const,
      }))
      return { value: 0, keyframes }
    }
    modify('clock', 'props.text.content', 'textvar', { timeOffset: countdown(10) })
    modify('clock', 'props.text.content', 'textvar', { mode: 'frames', frameOffset: countdown(250) })
    function shown(frame: number) {
      const content = getPropertyAtPath(layerNamed('clock'), 'props.text.content') as AnimatedProperty<string>
      return textVariableModifiers(content).map((variable) => formatTextVariable(variable, frame / 25, 25))
    }
    const numbers = [0, 1, 100, 249].map(shown)
    expect(numbers).toEqual([
      ['00:10', '250'],
      ['00:09', '249'],
      ['00:06', '150'],
      ['00:00', '1'],
    ])
    actions.moveLayersInTime([{ id: 'clock', targetIn: 2 }])
    // Two seconds are 50 frames. Moving the keyframes alone would show 12 - t, as the time itself
    // has gone on by 2, so the values of the offsets must make up for it.
    expect([50, 51, 150, 299].map(shown)).toEqual(numbers)
  })

  it.each([25, 30_000 / 1001])('end and step on the very frame after a drag at %f frames a second', (fps) => {
    actions.trimLayers([{ id: '0', target: 50 / fps }], 'out')
    for (const frame of [0, 20, 40]) actions.addOrUpdateKeyframe('0', 'transform.opacity', frame / fps, frame)
    actions.updateLayer('0', ({ transform }) => transform.opacity.keyframes.forEach((key) => (key.easing = 'hold')))
    // Each round drags the same layer on from the last, so rounding errors could add up over 100
    // moves, above all at 30,000/1001 frames a second, where frame times are no round numbers.
    for (let start = 1; start <= 100; start++) {
      actions.moveLayersInTime([{ id: '0', targetIn: start / fps }])
      const layer = layerNamed('0')
      const isActive = (frame: number) => isLayerActiveAt(layer, (start + frame) / fps)
      const opacity = (frame: number) => interpolateKeyframes(layer.transform.opacity, (start + frame) / fps)
      // The layer is 50 frames long: frame 0 belongs to it, frame 50 no longer does.
      expect([-1, 0, 49, 50].map(isActive)).toEqual([false, true, true, false])
      // With 'hold' a key that lies a trace too late still shows the value before it on its own
      // frame, so frames 20 and 40 are where a drift would be seen.
      expect([19, 20, 39, 40].map(opacity)).toEqual([0, 20, 20, 40])
    }
  })

  it('line up from the top of the stack', () => {
    for (const [id, start] of [
      ['0', 0],
      ['1', 5],
      ['2', 1],
    ] as const) {
      actions.updateCompById('comp', (comp) => {
        Object.assign(comp.layers[Number(id)]!, { inPoint: start, outPoint: start + 2 })
      })
    }
    actions.sequenceLayers(['2', '0', '1'], 'asc')
    // The stack decides the order, not the argument. The first in line keeps its start: here layer
    // '0' at 0, and for 'desc' layer '2' at 4, with the others following every 2 seconds.
    expect(['0', '1', '2'].map((id) => times(id)[0])).toEqual([0, 2, 4])
    actions.sequenceLayers(['0', '1', '2'], 'desc')
    expect(['0', '1', '2'].map((id) => times(id)[0])).toEqual([8, 6, 4])
  })

  it('close up with the pieces of a cut layer in their order, unless another one was made in the stack', () => {
    actions.splitLayers(['1'], 4)
    actions.splitLayers([activeComp().layers[1]!.id], 6)
    // Each cut puts the later piece above the earlier one, so from the top the pieces run
    // backwards in time: 6–10, 4–6 and 0–4.
    const [, last, middle, first] = activeComp().layers.map(({ id }) => id)
    // Answers the ids by their start. '3' and '4' were not lined up, so they are left out.
    const closedUp = (order: 'asc' | 'desc') => {
      actions.sequenceLayers(['0', first!, middle!, last!, '2'], order)
      const others = ['3', '4']
      const inTime = activeComp().layers.toSorted((a, b) => a.inPoint - b.inPoint)
      return inTime.map(({ id }) => id).filter((id) => !others.includes(id))
    }
    expect(closedUp('asc')).toEqual(['0', first, middle, last, '2'])
    // Only the layers around the pieces turn about; the cut layer itself must still play forwards.
    expect(closedUp('desc')).toEqual(['2', first, middle, last, '0'])
    actions.moveLayersInStack([middle!], 'forward')
    // Moving a piece in the stack breaks that bond, and the pieces are then lined up from the top
    // like any other layers.
    expect(closedUp('asc')).toEqual(['0', middle, last, first, '2'])
  })
})

it('nudges positions in keyframes and keeps the depth', () => {
  actions.setLayersThreeD(['0'], true)
  actions.setPropertyValue('0', 'transform.position', { x: 1, y: 2, z: 300 })
  actions.nudgeLayers(['0'], 10, 0, 1)
  expect(layerNamed('0').transform.position.value).toEqual({ x: 11, y: 2, z: 300 })
  actions.addOrUpdateKeyframe('0', 'transform.position', 0)
  actions.nudgeLayers(['0'], 0, -1, 1)
  // At time 1 there was no keyframe, so the nudge adds one from the value found there and leaves
  // the one at 0 as it is.
  expect(layerNamed('0').transform.position.keyframes).toMatchObject([
    { time: 0, value: { y: 2 } },
    { time: 1, value: { x: 11, y: 1, z: 300 } },
  ])
})

it('nudges a child once that is selected with its parent, also when only the child can move', () => {
  actions.setLayerParent('0', '1')
  actions.setLayerParent('1', '2')
  const steps = () => ['0', '1', '2'].map((id) => layerNamed(id).transform.position.value.x)
  // Taken after the parents are set, so a position that this changes isn't counted as a nudge.
  const before = steps()
  const moved = () => steps().map((x, index) => x - before[index]!)
  actions.nudgeLayers(['0', '2'], 10, 0, 0)
  // Layer '2' carries '0' along through '1'; moving '0' as well would shift it by 20 in the
  // picture.
  expect(moved()).toEqual([0, 0, 10])
  actions.updateCompById('comp', (comp) => void (comp.layers[2]!.locked = true))
  actions.nudgeLayers(['0', '2'], 10, 0, 0)
  // With '2' locked nothing carries '0', so it moves by itself. The 10 of layer '2' is still that
  // of the first nudge.
  expect(moved()).toEqual([10, 0, 10])
})

it('nudges a layer the way the arrow points, whichever way its parent is turned, mirrored or sized', () => {
  actions.setPropertyValue('1', 'transform.scale', { x: -50, y: 50 })
  actions.setPropertyValue('1', 'transform.rotation', 90)
  actions.setLayerParent('0', '1')
  const place = () => {
    // The last two numbers of the matrix are the place in the composition, which is what an arrow
    // key is to change.
    const [x, y] = composeLayerMatrix2D(activeComp(), layerNamed('0'), 0, new Set(['0'])).slice(4)
    return [x!, y!]
  }
  const [x, y] = place()
  actions.nudgeLayers(['0'], 10, -1, 0)
  // The parent turns a child's step (x, y) into (-y / 2, -x / 2), so for (10, -1) in the picture
  // the child's own position must change by (2, -20).
  expect(place()).toEqual([expect.closeTo(x! + 10), expect.closeTo(y! - 1)])
})
