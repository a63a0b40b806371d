/*
 * Checks that a layer keeps its look when it gets another parent, loses it, or follows a tracker.
 * Most tests take matrices before the change, then join a parent and leave it again, and compare
 * after both steps, so that errors in either direction show. Where different numbers could draw
 * the same picture, the stored rotation, scale or modifier is checked as well. The setup before
 * each test opens one composition with flat, turned, mirrored-to-be and 3D layers and puts the
 * playhead at 2 s, which is also the time at which the matrix helpers look.
 */
import { beforeEach, expect, it } from 'vitest'
import { applyAffine2D } from '../../../document/geometry/affine-2d.ts'
import { setAudioAnalysis, setEvaluationAssets } from '../../../document/evaluation/evaluation-context.ts'
import { staticProperty } from '../../../document/layers/layer-factory.ts'
import { composeLayerMatrix2D, layerWorldMatrix } from '../../../document/layers/layer-matrices.ts'
import type { Transform } from '../../../document/records/layer-types.ts'
import { editorStore } from '../editor-store.ts'
import { actions, activeComp, layerNamed, openTestComp, testLayer } from '../testing/test-store.ts'

/**
 * Starts from the transform of a test layer, so that the members not named here stay complete, and
 * takes scale in percent.
 */
function transform(x: number, y: number, rotation = 0, scale = 100): Transform {
  return {
    ...testLayer('shape', '').transform,
    position: staticProperty({ x, y }),
    rotation: staticProperty(rotation),
    scale: staticProperty({ x: scale, y: scale }),
  }
}

/**
 * The time is fixed at 2 s and doesn't follow the playhead, which matters in tests that move it.
 */
const matrixOf = (id: string) => composeLayerMatrix2D(activeComp(), layerNamed(id), 2, new Set([id]))
const worldOf = (id: string) => layerWorldMatrix(activeComp(), layerNamed(id), 2, new Set([id]))
/**
 * Adding 0 turns -0 into 0. A tiny negative such as -1e-9 rounds to -0, which toEqual would tell
 * apart from 0.
 */
const rounded = (matrix: readonly number[]) => matrix.map((value) => Math.round(value * 1e6) / 1e6 + 0)

beforeEach(() => {
  const keyed = transform(300, 200)
  // Halfway, at 2 s, linear keyframes from (0, 0) to (600, 400) give (300, 200), the same place as
  // the plain value and as "child".
  keyed.position.keyframes = [
    { id: 'a', time: 0, value: { x: 0, y: 0 }, easing: 'linear' },
    { id: 'b', time: 4, value: { x: 600, y: 400 }, easing: 'linear' },
  ]
  // With a scale of 0 its matrix has no inverse, so no transform under it could keep a layer in
  // place.
  const flat = transform(0, 0, 0, 0)
  const growing = transform(100, 100, 90)
  // It overshoots, rests, is seen from nearer later on, and goes.
  growing.scale.keyframes = [0, 70, 60, 60, 150, 0].map((size, time) => ({
    ...{ id: `${time}`, time, easing: 'linear' },
    value: { x: size, y: size },
  }))
  const space = { x: 5, y: 20, z: 40 }
  openTestComp([
    testLayer('shape', 'child', { transform: transform(300, 200) }),
    testLayer('shape', 'keyed', { transform: keyed }),
    testLayer('shape', 'parent', { transform: transform(100, 100, 90, 50) }),
    testLayer('shape', 'flat', { transform: flat }),
    testLayer('shape', 'growing', { transform: growing }),
    testLayer('shape', '3d', { threeD: true, transform: { ...transform(10, 20), orientation: staticProperty(space) } }),
    testLayer('shape', '3d parent', {
      threeD: true,
      transform: { ...transform(9, 9, 30), orientation: staticProperty({ x: 50, y: 0, z: 170 }) },
    }),
  ])
  // Changing a parent keeps the look at the playhead, so it has to agree with the time in matrixOf
  // and worldOf.
  actions.setTime(2)
})

// The child lies (200, 100) away from the parent. Turning that back by 90 degrees gives (100,
// -200), and dividing by the parent's 50 % gives (200, -400). Likewise the rotation is 0 - 90 and
// the scale 100 / 0.5.
it('leaves a layer where it is on screen, keyframes included', () => {
  actions.setLayerParent('child', 'parent')
  const { position, rotation, scale } = layerNamed('child').transform
  expect(position.value.x).toBeCloseTo(200)
  expect(position.value.y).toBeCloseTo(-400)
  expect([rotation.value, scale.value]).toEqual([
    expect.closeTo(-90),
    { x: expect.closeTo(200), y: expect.closeTo(200) },
  ])

  const before = matrixOf('keyed')
  actions.setLayerParent('keyed', 'parent')
  expect(rounded(matrixOf('keyed'))).toEqual(rounded(before))
  actions.setLayerParent('keyed', null)
  // Looks at the keyframe at 0 s, away from the playhead, to show that the keyframes were
  // converted as well and came back to their numbers.
  const [first] = layerNamed('keyed').transform.position.keyframes
  expect(first?.value).toEqual({ x: expect.closeTo(0), y: expect.closeTo(0) })
})

// Both layers have an orientation out of the plane, so this compares the matrices in space; the
// flat ones couldn't show a wrong depth.
it('keeps a layer in its place in space', () => {
  const before = worldOf('3d')
  actions.setLayerParent('3d', '3d parent')
  expect(rounded(worldOf('3d'))).toEqual(rounded(before))
})

it('keeps a layer that faces the front as it is drawn and lit under a parent that turns within the frame', () => {
  actions.setPropertyValue('3d parent', 'transform.orientation', { x: 0, y: 0, z: 0 })
  actions.setPropertyValue('3d', 'transform.orientation', { x: 0, y: 0, z: 0 })
  // Shadows and the like go by the one, places in space by the other.
  const matrices = () => [matrixOf('3d'), worldOf('3d')].map(rounded)
  // Taken after both orientations are set to zero; the parent still turns by its plain rotation of
  // 30 degrees.
  const before = matrices()
  for (const parentId of ['3d parent', null]) {
    actions.setLayerParent('3d', parentId)
    expect(matrices()).toEqual(before)
  }
})

// The layer has an orientation and three rotations of its own at once, so that a wrong order of
// turns or a wrong sign on one axis can't cancel out.
it.each(['x', 'y', 'z'])('keeps a turned layer in its place under a parent that is mirrored in %s', (axis) => {
  actions.updateLayer('3d', ({ transform: turns }) => {
    Object.assign(turns, { xRotation: staticProperty(15), yRotation: staticProperty(25), rotation: staticProperty(35) })
  })
  // The computed key comes last and overrides one of the three sizes, which mirrors the parent in
  // just that axis.
  actions.setPropertyValue('3d parent', 'transform.scale', { x: 100, y: 100, z: 100, [axis]: -100 })
  const before = rounded(worldOf('3d'))
  for (const parentId of ['3d parent', null]) {
    actions.setLayerParent('3d', parentId)
    expect(rounded(worldOf('3d'))).toEqual(before)
  }
})

// At 1 s the rotation is 25 - 70 / 4 = 7.5 degrees. Keyframes whose angles had moved by a full
// turn would still fit at 0 and 4 s, but not there.
it('keeps the way that a keyed layer turns when it leaves a mirrored parent, and when it comes back', () => {
  const turns = [
    { id: 'a', time: 0, value: 25, easing: 'linear' },
    { id: 'b', time: 4, value: -45, easing: 'linear' },
  ] as const
  actions.updateLayer('child', ({ transform: own }) => void (own.rotation.keyframes = [...turns]))
  actions.setPropertyValue('parent', 'transform.scale', { x: -100, y: 100 })
  const matrices = () =>
    [0, 1, 4].map((time) => rounded(composeLayerMatrix2D(activeComp(), layerNamed('child'), time, new Set(['child']))))
  const before = matrices()
  for (const parentId of ['parent', null]) {
    actions.setLayerParent('child', parentId)
    expect(matrices()).toEqual(before)
  }
  // A matrix is the same for 25 and 385 degrees, so the number itself is checked too.
  expect(layerNamed('child').transform.rotation.keyframes[0]!.value).toBeCloseTo(25)
})

it.each([
  ['parent', 'bezier'],
  ['parent', 'linear'],
  ['3d parent', 'linear'],
] as const)(
  'keeps the arc of a hop whose height is timed by itself under a turned %s, with %s keyframes',
  (parentId, easing) => {
    const id = parentId === 'parent' ? 'keyed' : '3d'
    actions.setPropertyValue(parentId, 'transform.rotation', 30)
    actions.updateLayer(id, ({ threeD, transform: own }) => {
      const z = threeD ? { z: 40 } : {}
      // Gives the height a timing of its own. Under a parent turned by 30 degrees, x and y of the
      // screen are mixed in both local channels, so the handle can't just stay on y.
      const takeOff = { outHandle: { x: 0.33, y: 0.9 } }
      own.position.keyframes = [
        { id: 'a', time: 0, value: { x: 0, y: 300, ...z }, easing, channelHandles: { y: takeOff } },
        { id: 'b', time: 4, value: { x: 200, y: 100, ...z }, easing, inHandle: { x: 0.7, y: 1 } },
      ]
    })
    // Samples the times between the keyframes as well, since the arc could be lost there while
    // both ends still fit.
    const places = () =>
      [0, 1, 2, 3, 4].map((time) => rounded(layerWorldMatrix(activeComp(), layerNamed(id), time, null)))
    const before = places()
    for (const next of [parentId, null]) {
      actions.setLayerParent(id, next)
      expect(places()).toEqual(before)
    }
  },
)

it.each([
  ['child', 'parent', 'time'],
  ['3d', '3d parent', 'time'],
  ['child', 'parent', 'audio'],
  ['3d', '3d parent', 'audio'],
] as const)(
  'lets what moves, turns and grows evenly or with a voice go on as before: %s, %s, %s',
  (id, parentId, kind) => {
    // Stands in for a real analysis: the level is a tenth of the time, so 0, 1 and 9 s give 0, 0.1
    // and 0.9, and the band counts as ready.
    setAudioAnalysis({ averagedBandLevel: (_, __, ___, ____, time) => time / 10, isBandReady: () => true })
    setEvaluationAssets([{ id: 'voice', name: 'Voice', type: 'audio', duration: 10, width: 0, height: 0 }])
    actions.updateComp(({ layers }) => void layers.push(testLayer('audio', 'voice', {}, { assetId: 'voice' })))
    // Doubled and mirrored at once, so the strengths of the modifiers have to change in size as
    // well as in sign.
    actions.setPropertyValue(parentId, 'transform.scale', { x: 200, y: -200, ...(id === '3d' && { z: 200 }) })
    for (const name of ['position', 'rotation', 'scale'] as const) {
      const path = `transform.${name}`
      actions.addModifier(id, path, kind)
      const multiplier = staticProperty<number>(name === 'position' ? 30 : 5)
      // A voice may move something more from some word on.
      if (kind === 'audio')
        multiplier.keyframes = [5, 9].map((value, time) => ({ id: `${time}`, time, value, easing: 'hold' }))
      const patch = { multiplier, ...(kind === 'audio' && { layerId: 'voice' }) }
      actions.updateModifier(id, path, layerNamed(id).transform[name].modifiers![0]!.id, patch)
    }
    const places = () =>
      [0, 1, 9].map((time) => rounded(layerWorldMatrix(activeComp(), layerNamed(id), time, null, true)))
    const before = places()
    // Makes sure that the modifiers do something; if nothing moved, the comparisons below would
    // pass without testing them.
    expect(before[2]).not.toEqual(before[0])
    for (const next of [parentId, null]) {
      actions.setLayerParent(id, next)
      expect(places()).toEqual(before)
    }
  },
)

// Mirroring turns the sense of a rotation around, so what a modifier adds to it has to change its
// sign along with the plain value.
it.each([
  ['child', 'parent'],
  ['3d', '3d parent'],
])('lets what shakes or follows another rotation turn on as before in a mirrored parent: %s, %s', (id, parentId) => {
  const z = id === '3d' ? { z: 100 } : {}
  actions.setPropertyValue(parentId, 'transform.scale', { x: -100, y: 100, ...z })
  actions.setPropertyValue('keyed', 'transform.rotation', 50)
  const path = 'transform.rotation'
  // The order counts: the link is added first, and the line after the loop takes the first
  // modifier to be it.
  for (const kind of ['parent', 'wiggle'] as const) actions.addModifier(id, path, kind)
  const [link] = layerNamed(id).transform.rotation.modifiers!
  // Replaces the source and shift of the link and leaves the wiggle with its defaults, so both act
  // on one rotation.
  actions.updateModifier(id, path, link!.id, { source: { layerId: 'keyed', path }, shift: staticProperty(20) })
  const places = () =>
    [0, 1, 2.4].map((time) => rounded(layerWorldMatrix(activeComp(), layerNamed(id), time, null, true)))
  const before = places()
  expect(before[2]).not.toEqual(before[0])
  for (const next of [parentId, null]) {
    actions.setLayerParent(id, next)
    expect(places()).toEqual(before)
  }
})

// Mirrored by width, a layer at 20 degrees is held by a width of -100 and an angle of -20. A
// height of -100 at 160 degrees would draw the same but stand the layer on its head, so the
// numbers are checked and not just the matrix.
it.each([
  ['child', 'parent'],
  ['3d', '3d parent'],
])('leaves what stood upright under a parent that is mirrored left to right upright: %s', (id, parentId) => {
  const places = { position: staticProperty({ x: 100, y: 100, z: 0 }), rotation: staticProperty(0) }
  for (const layer of [id, parentId]) {
    actions.updateLayer(layer, ({ transform: own }) => {
      // Cloned for each layer, as otherwise both would hold the same two properties and an edit of
      // one would reach the other.
      Object.assign(own, structuredClone(places))
      delete own.orientation
    })
  }
  actions.setPropertyValue(id, 'transform.rotation', 20)
  actions.setPropertyValue(parentId, 'transform.scale', { x: -100, y: 100, z: 100 })
  const before = rounded(worldOf(id))
  for (const [next, width, angle] of [
    [parentId, -100, -20],
    [null, 100, 20],
  ] as const) {
    actions.setLayerParent(id, next)
    const { orientation, rotation, scale } = layerNamed(id).transform
    expect([scale.value.x, scale.value.y]).toEqual([expect.closeTo(width), expect.closeTo(100)])
    // Adds both angles up, since in space the turn within the frame may be kept in the orientation
    // or in the rotation.
    expect(rotation.value + (orientation?.value.z ?? 0)).toBeCloseTo(angle)
    expect(rounded(worldOf(id))).toEqual(before)
  }
})

// Compares the stored numbers and not the matrices, because a mirrored or turned-about set of
// numbers can draw the same picture and still surprise whoever reads the fields.
it.each([
  ['child', 'parent', 'skewed, too'],
  ['3d', '3d parent', 'mirrored in depth'],
])('brings back the numbers of what leaves a mirrored parent: %s, %s that is %s', (id, parentId) => {
  actions.updateLayer('keyed', ({ transform: own }) => {
    Object.assign(own, { rotation: staticProperty(45), scale: staticProperty({ x: 100, y: 50 }) })
  })
  // Puts the mirrored parent into "keyed", which is turned by 45 degrees and squeezed to half its
  // height; a turn inside an uneven scale is what skews.
  actions.updateLayer('parent', (layer) => {
    Object.assign(layer.transform, { rotation: staticProperty(45), scale: staticProperty({ x: -100, y: 100 }) })
    layer.parentId = 'keyed'
  })
  actions.updateLayer('3d parent', ({ transform: own }) => {
    Object.assign(own, { rotation: staticProperty(120), scale: staticProperty({ x: 100, y: 100, z: -100 }) })
    delete own.orientation
  })
  actions.updateLayer('3d', ({ transform: own }) => {
    delete own.orientation
  })
  const numbers = () => {
    const { orientation, rotation, scale } = layerNamed(id).transform
    // A layer may have no orientation before and get one on the way, so a missing one is read as
    // three zeros.
    return rounded([rotation.value, scale.value.x, scale.value.y, ...Object.values(orientation?.value ?? [0, 0, 0])])
  }
  const before = numbers()
  for (const next of [parentId, null]) actions.setLayerParent(id, next)
  expect(numbers()).toEqual(before)
})

// Under the mirrored parent the child's own scale is mirrored too, and the two cancel out on
// leaving. What is left is a turn by 170 degrees, which sizes of -100 and -100 at -10 degrees
// would draw just as well; the test asks for the positive ones.
it.each([
  ['child', 'parent'],
  ['3d', '3d parent'],
])('leaves no layer with a negative size when its mirrored parent has turned meanwhile: %s', (id, parentId) => {
  actions.updateLayer('3d parent', ({ transform: own }) => {
    delete own.orientation
  })
  actions.setPropertyValue(parentId, 'transform.scale', { x: -100, y: 100, z: 100 })
  // The parent is turned before each step, so the child leaves under another angle than the one it
  // joined at.
  for (const [next, angle] of [
    [parentId, 0],
    [null, 170],
  ] as const) {
    actions.setPropertyValue(parentId, 'transform.rotation', angle)
    actions.setLayerParent(id, next)
  }
  const { x, y } = layerNamed(id).transform.scale.value
  expect([x, y]).toEqual([expect.closeTo(100), expect.closeTo(100)])
})

// The mirror changes -780 to 780 and the parent's 90 degrees come off, which gives 690. An angle
// of 330 would look the same but lose a full turn, and with it the count when keyframes are added.
it('keeps count of the turns that a wheel has made when it joins and leaves a mirrored parent', () => {
  actions.setPropertyValue('parent', 'transform.scale', { x: -100, y: 100 })
  actions.setPropertyValue('child', 'transform.rotation', -780)
  actions.setLayerParent('child', 'parent')
  expect(layerNamed('child').transform.rotation.value).toBeCloseTo(780 - 90)
  actions.setLayerParent('child', null)
  expect(layerNamed('child').transform.rotation.value).toBeCloseTo(-780)
})

// A new wiggle has an amplitude of 20. The parent draws at 50 %, so it takes 40 to shake as far on
// screen.
it('lets what shakes do it as strongly as before under a parent of another size', () => {
  actions.addModifier('child', 'transform.position', 'wiggle')
  actions.setLayerParent('child', 'parent')
  const [modifier] = layerNamed('child').transform.position.modifiers!
  expect(modifier).toMatchObject({ amplitude: { value: expect.closeTo(40) } })
})

// The growth of 5 becomes 5 / 0.5 = 10. The parent is scaled evenly, so its turn gives no reason
// to split the modifier into separate axes.
it('leaves what grows evenly linked under a turned parent of another size', () => {
  actions.addModifier('child', 'transform.scale', 'time')
  actions.updateModifier('child', 'transform.scale', layerNamed('child').transform.scale.modifiers![0]!.id, {
    multiplier: staticProperty(5),
  })
  actions.setPropertyValue('parent', 'transform.rotation', 30)
  actions.setLayerParent('child', 'parent')
  const [modifier] = layerNamed('child').transform.scale.modifiers!
  expect(modifier).toMatchObject({ axis: 'linked', multiplier: { value: expect.closeTo(10) } })
})

it('refuses circles, and changes nothing for the same parent or under one without extent', () => {
  actions.setLayerParent('child', 'parent')
  // The same project object must still be there after the three refused or needless calls; an
  // equal copy would mean that an edit was made.
  const { project } = editorStore.getState()
  actions.setLayerParent('parent', 'child')
  actions.setLayerParent('child', 'child')
  actions.setLayerParent('child', 'parent')
  expect(editorStore.getState().project).toBe(project)
  // Under the flat parent the link is still set, but the transform stays as it was, because no
  // numbers could make up for a scale of 0.
  const unturned = layerNamed('keyed').transform
  actions.setLayerParent('keyed', 'flat')
  expect(layerNamed('keyed')).toMatchObject({ parentId: 'flat', transform: unturned })
})

// The playhead is at 0 s, or at 6 s after the last keyframe, and the size is 0 at both. The
// matrices are still taken at 2 s, where the parent has 60 %, so they show whether the child was
// fitted to a size that can be used.
it.each([0, 6])('neither collapses nor flies away when its parent has no size, yet or any more: at %d s', (time) => {
  const before = rounded(matrixOf('child'))
  actions.setTime(time)
  actions.setLayerParent('child', 'growing')
  expect(rounded(matrixOf('child'))).toEqual(before)
  actions.setLayerParent('child', null)
  expect(rounded(matrixOf('child'))).toEqual(before)
})

it('moves between a tracker, the stabilised picture and the video itself without a jump', () => {
  // At 25 frames a second, the samples at 0, 50 and 100 fall on 0, 2 and 4 s. The playhead at 2 s
  // is on the middle one.
  const samples = { 0: { x: 10, y: 10, ok: true }, 50: { x: 70, y: 30, ok: true }, 100: { x: 90, y: 90, ok: true } }
  const tracker = { id: 't', name: 't', point: { x: 0, y: 0 }, trackSize: 1, searchSize: { x: 1, y: 1 } }
  const rest = { confidence: 1, quality: 'low', samples, rev: 0, samplesRev: 0 } as const
  const video = testLayer('video', 'video', { transform: transform(80, 90, 20, 70) })
  if (video.props.type === 'video') {
    video.props.video.tracking = { fps: 25, sourceSize: { x: 100, y: 100 }, trackers: [{ ...tracker, ...rest }] }
  }
  openTestComp([testLayer('shape', 'child', { transform: transform(300, 200) }), video])
  actions.setTime(2)
  const before = rounded(matrixOf('child'))
  actions.setLayerParentTracker('child', 'video', 't')
  expect(layerNamed('child')).toMatchObject({ parentId: 'video', parentTrackerId: 't', parentTrackerMode: 'position' })
  expect(rounded(matrixOf('child'))).toEqual(before)
  // Two seconds on, the tracked point has moved, so the child's origin must have left (300, 200);
  // otherwise it would merely stand still and not follow.
  const later = composeLayerMatrix2D(activeComp(), layerNamed('child'), 4, new Set(['child']))
  expect(applyAffine2D(later, { x: 0, y: 0 })).not.toEqual({ x: 300, y: 200 })
  const { project } = editorStore.getState()
  // In position mode a second tracker has no effect, so this asks for the parent that is already
  // set and must leave the project untouched.
  actions.setLayerParentTracker('child', 'video', { trackerId: 't', mode: 'position', secondaryTrackerId: 'other' })
  expect(editorStore.getState().project).toBe(project)
  // Goes by way of the stabilised picture without a check in between. The look at the end fits
  // only if both steps kept it, and the plain parent must also clear the tracker and the
  // stabilised mark.
  actions.setLayerParentStabilized('child', 'video')
  actions.setLayerParent('child', 'video')
  expect(layerNamed('child')).toMatchObject({ parentId: 'video', parentTrackerId: null, parentStabilized: false })
  expect(rounded(matrixOf('child'))).toEqual(before)
})
