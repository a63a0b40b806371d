/*
 * Checks the logic behind the graph editor without rendering it: which properties are plotted, how
 * series get colours and channels, how curves are sampled, and how handles turn into points and
 * back. The cases that need a document use a test composition with a solid layer a and a text
 * layer b, and change it without undo steps. The others call pure functions with small keyframes
 * made by `key`. The stores are shared by the tests, so graphs and selection scope are reset
 * before each one.
 */
import { beforeEach, describe, expect, it } from 'vitest'
import type { Keyframe } from '../../../document/records/property-types.ts'
import type { Vec3 } from '../../../document/records/value-types.ts'
import { changeDocumentWithoutUndo } from '../../state/document-commit.ts'
import { editorStore } from '../../state/editor-store.ts'
import { setSelectionScope } from '../../state/selection-scope.ts'
import { actions, activeComp, openTestComp, testLayer } from '../../state/testing/test-store.ts'
import { graphChannelsOf, matchChannel } from '../../state/graph/graph-channels.ts'
import { GraphEditorStore } from '../../state/graph/graph-editor-store.ts'
import { isHandleBroken, keyframeHandlePoints, pointToHandle } from './graph-handles.ts'
import { formatGraphNumber } from './graph-numbers.ts'
import { buildGraphSeries } from './graph-series.ts'
import { sampleCurveRuns } from './view/sample-curve.ts'
import { graphKeyframeRefs, graphTargetsFromSelection } from '../../state/graph/graph-targets.ts'
import { setLinkedAxis2D, setLinkedAxis3D } from '../../state/properties/linked-axes.ts'

const POSITION = { layerId: 'a', path: 'transform.position' }
const OPACITY = { layerId: 'a', path: 'transform.opacity' }

/**
 * The id comes from the time, so the keyframe at 1 s is 'k1'. `members` is spread last and can
 * override anything, such as the easing.
 */
function key(time: number, value: number, members: Partial<Keyframe> = {}): Keyframe {
  return { id: `k${time}`, time, value, easing: 'linear', ...members }
}

/**
 * Replaces the whole list on the first layer, which is a.
 */
function setOpacityKeys(...keyframes: Keyframe[]) {
  changeDocumentWithoutUndo((draft) => {
    draft.project.compositions[0]!.layers[0]!.transform.opacity.keyframes = keyframes as Keyframe<number>[]
  })
}

const targets = (...refs: { layerId: string; path: string }[]) => refs.map((target) => ({ target, label: target.path }))
/**
 * A function, because a change of the document may put a new project into the store; a constant
 * could go on showing the old one.
 */
const project = () => editorStore.getState().project

beforeEach(() => {
  openTestComp([testLayer('solid', 'a'), testLayer('text', 'b')])
  GraphEditorStore.close()
  GraphEditorStore.clearFocus()
  setSelectionScope('layers')
})

describe('what is plotted', () => {
  it('switches properties with curves on and off', () => {
    GraphEditorStore.toggleProperty(POSITION, 'Position')
    GraphEditorStore.toggleProperty(OPACITY, 'Opacity')
    const before = GraphEditorStore.get().graphs
    // Text content has no curve and the layer 'gone' doesn't exist. Both toggles must leave the
    // list as it was.
    GraphEditorStore.toggleProperty({ layerId: 'b', path: 'props.text.content' }, 'Text')
    GraphEditorStore.toggleProperty({ layerId: 'gone', path: 'transform.opacity' }, 'Opacity')
    expect(GraphEditorStore.get().graphs).toEqual(before)
    GraphEditorStore.toggleProperty(POSITION, 'Position')
    expect(GraphEditorStore.get().graphs.map(({ label }) => label)).toEqual(['Opacity'])
  })

  it('follows the selection: all that it touches when opened, whole properties afterwards', () => {
    setOpacityKeys(key(0, 0), key(1, 50), key(2, 100))
    const ref = (kfId: string) => ({ ...OPACITY, kfId })
    actions.selectKeyframes([ref('k1')])
    // With false, one selected keyframe of three isn't enough for its property to be plotted.
    // Opening the editor takes it in nevertheless, and later the property counts once all three
    // are selected.
    expect(graphTargetsFromSelection(editorStore.getState(), false)).toEqual([])
    GraphEditorStore.toggle()
    expect(GraphEditorStore.get().selectedGraphs).toEqual([{ target: OPACITY, label: 'Opacity' }])
    actions.selectKeyframes([ref('k0'), ref('k1'), ref('k2')])
    expect(graphTargetsFromSelection(editorStore.getState(), false)).toHaveLength(1)
  })

  it('offers no keyframes of locked layers', () => {
    setOpacityKeys(key(0, 0), key(1, 50))
    // The same property twice, as two channels of one vector would give it. Its two keyframes must
    // be listed once, so two are expected and not four.
    const channels = [{ target: OPACITY }, { target: OPACITY }]
    expect(graphKeyframeRefs(project(), channels)).toHaveLength(2)
    changeDocumentWithoutUndo((draft) => {
      draft.project.compositions[0]!.layers[0]!.locked = true
    })
    expect(graphKeyframeRefs(project(), channels)).toEqual([])
  })
})

describe('series', () => {
  it('keep their colours while others come and go, far from the accent', () => {
    // Carries the colour places from one call to the next. With a fresh map for each call, opacity
    // would have no earlier place to keep.
    const slots = new Map<string, number>()
    const scale = { layerId: 'a', path: 'transform.scale' }
    const colorsOf = (...refs: { layerId: string; path: string }[]) =>
      buildGraphSeries(targets(...refs), project(), [], 0, false, slots).map(({ colors }) => Object.values(colors))
    const [position, opacity] = colorsOf(POSITION, OPACITY)
    expect(colorsOf(OPACITY)).toEqual([opacity])
    // Position was absent from the call before, so its place is free and scale takes it over,
    // while opacity keeps its own.
    expect(colorsOf(OPACITY, scale)).toEqual([opacity, position])
    for (const color of position!) {
      // Takes the last number before the closing bracket of the colour as its hue.
      const hue = Number(/([\d.]+)\)$/.exec(color)![1])
      // Distance from hue 0 around the circle, in either direction: a hue of 350 counts as 10 and
      // would fail.
      expect(Math.min(hue, 360 - hue)).toBeGreaterThanOrEqual(45)
    }
  })

  it('clamp what is set and keep the ratio of linked axes', () => {
    const scale = { layerId: 'a', path: 'transform.scale' }
    const build = (unlinked: string[]) =>
      buildGraphSeries(targets(OPACITY, scale), project(), unlinked, null, false, new Map())
    const [opacity, linked] = build([])
    // `set` takes the present value and the wanted one, and cuts 140 down to 100, the upper limit
    // of opacity.
    expect(opacity!.channels[0]!.set(50, 140)).toBe(100)
    // x doubles from 100 to 200, so the linked y doubles from 50 to 100. With layer a among the
    // unlinked ids, below, y stays 50.
    expect(linked!.channels[0]!.set({ x: 100, y: 50 }, 200)).toEqual({ x: 200, y: 100 })
    expect(build(['a'])[1]!.channels[0]!.set({ x: 100, y: 50 }, 200)).toEqual({ x: 200, y: 50 })
  })

  it('show an orientation as it turns: the shortest way, and in steps where it is held', () => {
    // The index serves as the time: z is 0 at 0 s, 300 at 1 s and 0 again at 2 s. The middle
    // keyframe holds its value until the last one.
    const keyframes = [0, 300, 0].map((z, time): Keyframe<Vec3> => {
      return { id: `k${time}`, time, value: { x: 0, y: 0, z }, easing: time === 1 ? 'hold' : 'linear' }
    })
    changeDocumentWithoutUndo((draft) => {
      draft.project.compositions[0]!.layers[0]!.transform.orientation = { value: { x: 0, y: 0, z: 0 }, keyframes }
    })
    const orientation = { layerId: 'a', path: 'transform.orientation' }
    const [series] = buildGraphSeries(targets(orientation), project(), [], null, false, new Map())
    const [run] = sampleCurveRuns(series!, series!.channels[2]!, { start: 0, end: 3 }, 60)
    // A run is a flat list of time and value in turn, so times stand at even places. This finds
    // the last time not after the wanted one and returns the number behind it; where a time occurs
    // twice, the later pair wins.
    const valueAt = (time: number) => run![run!.findLastIndex((at, index) => index % 2 === 0 && at <= time) + 1]
    // From 0 to 300 degrees the short way is 60 backwards, so a quarter of the way gives -15 and
    // not 75.
    expect(valueAt(0.25)).toBeCloseTo(-15, 6)
    // At the keyframe itself the stored 300 shows again instead of -60. It holds until just before
    // 2 s and then jumps to 0.
    expect([valueAt(1), valueAt(2 - 1e-7), valueAt(2)]).toEqual([300, 300, 0])
  })

  it('find the matching channel in another property', () => {
    const vector = graphChannelsOf({ value: { x: 0, y: 0 }, keyframes: [] })!
    const number = graphChannelsOf({ value: 1, keyframes: [] })!
    const color = graphChannelsOf({ value: { r: 0, g: 0, b: 0, a: 1 }, keyframes: [] })!
    // A plain number has the single channel 'v', which stands in for 'x' but not for 'y'.
    // Otherwise all axes of a vector would land on the same number.
    expect([matchChannel(number, 'x')?.key, matchChannel(number, 'y')?.key]).toEqual(['v', undefined])
    // In the other direction 'v' goes to the first channel, x of a vector and r of a colour.
    expect([matchChannel(vector, 'v')?.key, matchChannel(color, 'v')?.key]).toEqual(['x', 'r'])
  })
})

describe('handles', () => {
  const [value] = graphChannelsOf({ value: 0, keyframes: [] })!

  it('of linear keys lie at a third and two thirds of the straight line', () => {
    const keys = [key(0, 0), key(3, 30), key(6, 60)]
    // The arriving handle lies two thirds into the first segment, at 2 s. The leaving one lies a
    // third into the second, at 30 + 30 / 3 = 40. The loose precision allows for handles stored as
    // rounded thirds.
    const { in: arriving, out: leaving } = keyframeHandlePoints(keys, 1, value!)
    expect(arriving!.point.t).toBeCloseTo(2, 1)
    expect(leaving!.point.v).toBeCloseTo(40, 0)
    expect(isHandleBroken(keys, 1, value!)).toBe(false)
    // With 90 in the middle the line rises by 30 a second and then falls by 10, so the handles no
    // longer lie on one straight line.
    expect(isHandleBroken([keys[0]!, key(3, 90), keys[2]!], 1, value!)).toBe(true)
    expect(keyframeHandlePoints([key(0, 0, { easing: 'hold' }), keys[1]!], 1, value!).in).toBeNull()
  })

  it('keep their height where the value stays the same', () => {
    const span = { a: key(0, 5), b: key(2, 5) }
    // Both values are 5, so a height can't be expressed as a share of the change. The 80 is
    // ignored and y comes from the fallback, while x is still 1 / 2.
    expect(pointToHandle(span, value!, { t: 1, v: 80 }, { x: 0.2, y: 0.7 })).toEqual({ x: 0.5, y: 0.7 })
    // The time 3 lies beyond the end of the segment at 2, so x is cut from 1.5 to 1. y isn't
    // affected: 5 / 10 = 0.5.
    expect(pointToHandle({ a: key(0, 0), b: key(2, 10) }, value!, { t: 3, v: 5 }, { x: 0, y: 0 })).toEqual({
      x: 1,
      y: 0.5,
    })
  })
})

// The ratio is x to y. From (0, 0) none can be formed and 1 is used; setting y of (10, 5) to 0
// returns the ratio 2, with which y = 5 later brings back x = 10. In three dimensions the axes
// share a factor, here 2 / 4, and an axis that starts at 0 gives none, so the others stay.
it('links axes by their present ratio, then by the remembered one', () => {
  expect(setLinkedAxis2D('x', 4, { x: 0, y: 0 })).toEqual({ value: { x: 4, y: 4 }, ratio: 1 })
  expect(setLinkedAxis2D('y', 0, { x: 10, y: 5 })).toEqual({ value: { x: 0, y: 0 }, ratio: 2 })
  expect(setLinkedAxis2D('y', 5, { x: 0, y: 0 }, 2).value).toEqual({ x: 10, y: 5 })
  expect(setLinkedAxis3D('z', 2, { x: 1, y: 3, z: 4 }).value).toEqual({ x: 0.5, y: 1.5, z: 2 })
  expect(setLinkedAxis3D('x', 2, { x: 0, y: 3, z: 4 }).value).toEqual({ x: 2, y: 3, z: 4 })
})

// Small remainders and negative zero come out as a plain '0' without a minus sign, and 2.499 is
// rounded without a trailing zero.
it.each([
  [3, '3'],
  [-0, '0'],
  [1.5, '1.5'],
  [0.004, '0'],
  [2.499, '2.5'],
  [-0.001, '0'],
  [NaN, 'NaN'],
])('writes %d as %s', (value, text) => expect(formatGraphNumber(value)).toBe(text))

it('tells nobody when the same curves are shown again', () => {
  GraphEditorStore.setDisplay(activeComp().id, [{ target: OPACITY, channel: 'v', color: 'red' }])
  const shown = GraphEditorStore.get()
  // The target is a copy, so equality has to be found by content. `toBe` then asks for the very
  // same state object, since a new one would look like a change to those who compare by identity.
  GraphEditorStore.setDisplay(activeComp().id, [{ target: { ...OPACITY }, channel: 'v', color: 'red' }])
  expect(GraphEditorStore.get()).toBe(shown)
})
