import { afterEach, beforeEach, describe, expect, it } from 'vitest'
import { userEvent } from 'vitest/browser'
import { interpolateKeyframes } from '../../../document/evaluation/keyframe-interpolation.ts'
import type { Layer } from '../../../document/records/layer-types.ts'
import type { Keyframe } from '../../../document/records/property-types.ts'
import type { Vector } from '../../../document/records/value-types.ts'
import { mouse, redrawn, unmount } from '../../kit/testing/browser-input.ts'
import { editorStore } from '../../state/editor-store.ts'
import { setSelectionScope } from '../../state/selection-scope.ts'
import { actions, layerNamed, openTestComp, testLayer } from '../../state/testing/test-store.ts'
import { compMouse, showOverlay } from '../testing/overlay-input.tsx'
import { MotionPathOverlay } from './motion-path-overlay.tsx'

beforeEach(() => mouse.moveTo({ x: 5, y: 5 }))
afterEach(unmount)

type Key = [time: number, value: Vector, members?: Partial<Keyframe<Vector>>]

function moving(id: string, keys: readonly Key[], members: Partial<Layer> = {}): Layer {
  const layer = testLayer('shape', id, { outPoint: 100, ...members })
  layer.transform.position.keyframes = keys.map(([time, value, more], index) => ({
    ...{ id: `${id}${index}`, time, value, easing: 'linear' },
    ...more,
  }))
  return layer
}

function open(...layers: Layer[]) {
  openTestComp(layers, { duration: 100 })
  actions.selectLayers(layers.map(({ id }) => id))
  showOverlay(MotionPathOverlay)
}

const keys = (id = 'a') => layerNamed(id).transform.position.keyframes as Keyframe<Vector>[]
const values = (id?: string) => keys(id).map(({ value }) => value)
const selectFirstKey = () => actions.selectKeyframes([{ layerId: 'a', path: 'transform.position', kfId: 'a0' }])
const selected = () => editorStore.getState().selectedKeyframes.map(({ kfId }) => kfId)
const near = (x: number, y: number) => ({ x: expect.closeTo(x, 3), y: expect.closeTo(y, 3) })
const drawing = () => document.querySelector('[data-motion-path]')!

/** Of the painted paths, at a place in the composition. */
async function pixelAt(x: number, y: number): Promise<number[]> {
  await redrawn()
  const canvas = document.querySelector<HTMLCanvasElement>('[data-motion-path-picture]')!
  const [frame, box] = [drawing().getBoundingClientRect(), canvas.getBoundingClientRect()]
  const [left, top] = [frame.left - box.left + x / 2, frame.top - box.top + y / 2]
  return [...canvas.getContext('2d')!.getImageData(left * devicePixelRatio, top * devicePixelRatio, 1, 1).data]
}

const alphaAt = async (x: number, y: number) => (await pixelAt(x, y))[3]

const LINE: Key[] = [
  [0, { x: 200, y: 200 }],
  [1, { x: 600, y: 200 }],
]

describe('keyframes in the picture', () => {
  it('move together with the selected ones, in one undo step', async () => {
    open(moving('a', LINE), moving('b', [[0, { x: 200, y: 800 }]]))
    await compMouse.drag({ x: 600, y: 200 }, { x: 700, y: 300 })
    expect(values()).toEqual([{ x: 200, y: 200 }, near(700, 300)])
    await compMouse.click({ x: 200, y: 800 }, 'Shift')
    expect(selected()).toEqual(['a1', 'b0'])
    await compMouse.drag({ x: 200, y: 800 }, { x: 250, y: 850 })
    expect([values()[1], values('b')[0]]).toEqual([near(750, 350), near(250, 850)])
    actions.undo()
    expect([values()[1], values('b')[0]]).toEqual([near(700, 300), near(200, 800)])
    await compMouse.click({ x: 700, y: 300 })
    expect(selected()).toEqual(['a1'])
  })

  it('are selected by a click also at the playhead, where the layer itself is', async () => {
    open(moving('a', LINE))
    actions.setTime(1)
    await compMouse.click({ x: 600, y: 200 })
    expect(selected()).toEqual(['a1'])
  })

  it('keep the overshoot beside them as it was', async () => {
    const eased = { easing: 'bezier' } as const
    const [from, to] = [
      { x: 200, y: 200 },
      { x: 600, y: 200 },
    ]
    open(
      moving('a', [
        [0, from, eased],
        [1, to, { ...eased, inHandle: { x: 0.5, y: 1.6 } }],
      ]),
    )
    // There the way passes its end.
    actions.addOrUpdateKeyframe('a', 'transform.position', 0.59)
    actions.selectKeyframes([{ layerId: 'a', path: 'transform.position', kfId: keys()[1]!.id }])
    await compMouse.drag(keys()[1]!.value, { x: 400, y: 200 })
    expect(values()[1]!.x).toBeLessThan(450)
    const { position } = layerNamed('a').transform
    const places = Array.from({ length: 50 }, (_, step) => (interpolateKeyframes(position, step / 50) as Vector).x)
    expect(Math.min(...places)).toBeGreaterThan(100)
    expect(Math.max(...places)).toBeLessThan(700)
  })

  it('follow the pointer below a turned parent, and stay where they are in a locked layer', async () => {
    const parent = testLayer('shape', 'parent')
    parent.transform.position.value = { x: 500, y: 500 }
    parent.transform.rotation.value = 90
    open(moving('a', [[0, { x: 100, y: 0 }]], { parentId: 'parent' }), parent)
    // The layer itself is there, so that a press is its own.
    await compMouse.drag({ x: 500, y: 600 }, { x: 500, y: 700 })
    expect(values()).toEqual([{ x: 100, y: 0 }])
    selectFirstKey()
    await compMouse.drag({ x: 500, y: 600 }, { x: 500, y: 700 })
    expect(values()).toEqual([near(200, 0)])
    actions.updateLayer('a', (layer) => {
      layer.locked = true
    })
    await compMouse.drag({ x: 500, y: 700 }, { x: 500, y: 800 })
    expect(values()).toEqual([near(200, 0)])
  })

  it('are told from those of a duplicate, which have the same ids', async () => {
    const copy = moving('copy', LINE)
    copy.transform.position.keyframes = moving(
      'a',
      LINE.map(([time, { x }]) => [time, { x, y: 600 }]),
    ).transform.position.keyframes
    open(moving('a', LINE), copy)
    const unselected = await pixelAt(600, 600)
    await compMouse.click({ x: 600, y: 200 })
    expect(await pixelAt(600, 200)).not.toEqual(unselected)
    expect(await pixelAt(600, 600)).toEqual(unselected)
    await compMouse.drag({ x: 600, y: 200 }, { x: 700, y: 300 })
    await compMouse.click({ x: 700, y: 300 }, 'Alt')
    expect(keys()[1]).toMatchObject({ value: near(700, 300), spatialOut: expect.anything() })
    expect(keys('copy')).toEqual(copy.transform.position.keyframes)
  })

  it('leave the press to a layer that rests there, unless they are selected', async () => {
    const guest = moving('b', [
      [0, { x: 600, y: 200 }],
      [1, { x: 600, y: 800 }],
    ])
    open(moving('a', LINE), guest)
    actions.setTime(3)
    const before = [values(), values('b')]
    await compMouse.drag({ x: 603, y: 203 }, { x: 700, y: 300 })
    expect([values(), values('b')]).toEqual(before)
    await compMouse.click({ x: 600, y: 200 }, 'Shift')
    await compMouse.drag({ x: 600, y: 200 }, { x: 700, y: 300 })
    expect(selected()).toHaveLength(1)
    expect([values(), values('b')].flat()).toContainEqual(near(700, 300))
  })

  it('add nothing to the page however many they are, and the nearest takes the press', async () => {
    const row = (y: number) => Array.from({ length: 200 }, (_, index): Key => [index / 25, { x: 4 * index, y }])
    open(...Array.from({ length: 30 }, (_, index) => moving(`l${index}-`, row(100 + 8 * index))))
    await compMouse.click({ x: 400, y: 180 })
    expect(selected()).toEqual(['l10-100'])
    expect(document.querySelectorAll('#root *').length).toBeLessThan(10)
    expect(await alphaAt(400, 184)).toBe(255)
  })

  it('keep their depth when a 3D layer is dragged', async () => {
    open(moving('a', [[0, { x: 500, y: 500, z: 0 }]], { threeD: true }))
    selectFirstKey()
    expect(drawing().getAttribute('data-motion-path')).toBe('3d')
    await compMouse.drag({ x: 500, y: 500 }, { x: 600, y: 450 })
    expect(values()).toEqual([{ ...near(600, 450), z: expect.closeTo(0, 3) }])
  })
})

describe('the way between keyframes', () => {
  it('becomes smooth and sharp again by Alt, and is bent by its handles', async () => {
    open(moving('a', LINE))
    await compMouse.click({ x: 200, y: 200 }, 'Alt')
    // A third of the way to the next key.
    expect(keys()[0]).toMatchObject({ spatialIn: near(-400 / 3, 0), spatialOut: near(400 / 3, 0) })
    await compMouse.drag({ x: 200 + 400 / 3, y: 200 }, { x: 200, y: 300 })
    const { spatialIn, spatialOut } = keys()[0]!
    expect(spatialOut).toEqual(near(0, 100))
    expect(spatialIn).toEqual(near(0, -400 / 3))
    await compMouse.drag({ x: 200, y: 300 }, { x: 300, y: 300 }, 'Alt')
    expect(keys()[0]).toMatchObject({ spatialIn: near(0, -400 / 3), spatialOut: near(100, 100) })
    await compMouse.click({ x: 300, y: 300 }, 'Alt')
    expect(keys()[0]).not.toHaveProperty('spatialOut')
    await compMouse.click({ x: 200, y: 200 }, 'Alt')
    expect(keys()[0]).not.toHaveProperty('spatialIn')
  })

  it('is shown ten seconds about the playhead, where all its keyframes can be selected', async () => {
    open(
      moving('a', [
        [0, { x: 0, y: 0 }],
        [5, { x: 100, y: 0 }],
        [45, { x: 700, y: 0 }],
      ]),
    )
    expect([await alphaAt(0, 4), await alphaAt(100, 4), await alphaAt(700, 4)]).toEqual([255, 255, 0])
    // From 5 s to 10 s of the 40 s that the second part takes.
    expect(await alphaAt(171, 0)).toBeGreaterThan(0)
    expect(await alphaAt(185, 0)).toBe(0)
    actions.setTime(40)
    expect([await alphaAt(100, 4), await alphaAt(700, 4)]).toEqual([0, 255])
    actions.setTime(0)
    setSelectionScope('keyframes')
    await userEvent.keyboard('{Control>}a{/Control}')
    expect(selected()).toEqual(['a0', 'a1'])
    actions.clearKeyframeSelection()
    setSelectionScope('keyframes', 'graph')
    await userEvent.keyboard('{Control>}a{/Control}')
    expect(selected()).toEqual([])
  })
})
