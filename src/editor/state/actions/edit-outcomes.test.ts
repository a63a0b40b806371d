/*
 * Runs edits through the store's actions and checks what they leave behind: transforms, effect
 * order, text styles, mattes, curves, undo steps, links and the selection. Each test opens a small
 * composition of its own, edits it and reads the result back from the store.
 */
import { describe, expect, it } from 'vitest'
import { defaultEffectParams } from '../../../document/effects/effect-definitions.ts'
import { EffectRegistry } from '../../../document/effects/effect-registry.ts'
import { evaluateProperty } from '../../../document/evaluation/evaluate-property.ts'
import { setLayer3D } from '../../../document/layers/three-d-values.ts'
import { primitiveShapePath } from '../../../document/paths/primitive-shapes.ts'
import type { TextProps } from '../../../document/records/layer-types.ts'
import { linkedTo } from '../../../document/testing/linked-property.ts'
import { installEffectCatalogue } from '../../../render/effects/catalogue/builtin-effects.ts'
import { editorStore } from '../editor-store.ts'
import { sortEffectsByCategory } from '../layers/effect-order.ts'
import { defaultShapePaint } from '../layers/layer-paths.ts'
import { listLayerKeyframeRefs } from '../properties/property-access.ts'
import { actions, layerNamed, openTestComp, testLayer } from '../testing/test-store.ts'

// Comes first because the registry is read right below, while the module loads.
installEffectCatalogue()

const params = defaultEffectParams(EffectRegistry.get('gaussian-blur')!)
const blurred = () =>
  testLayer('shape', 'box', { effects: [{ id: 'blur', effectId: 'gaussian-blur', enabled: true, params }] })
const outline = {
  name: 'Path',
  path: primitiveShapePath('ellipse', { x: 0, y: 0 }, { x: 9, y: 9 }),
  paint: defaultShapePaint(),
}

it('resets the depth of a layer in space with the rest of its transform', () => {
  const layer = testLayer('shape', 'box')
  setLayer3D(layer, true)
  openTestComp([layer])
  for (const name of ['anchor', 'position', 'scale'])
    actions.setPropertyValue('box', `transform.${name}`, { x: 1, y: 2, z: 30 })
  actions.resetEffects('box', ['pinned:transform'])
  // The original still has the values from before the edits, z included, so the whole transform
  // can be compared.
  expect(layerNamed('box').transform).toEqual(layer.transform)
})

it('leaves effects as the project has them when it is opened again', () => {
  const layer = testLayer('video', 'film')
  setLayer3D(layer, true)
  openTestComp([layer])
  for (const id of ['pseudo-effect', 'audio-delay']) {
    actions.addEffect('film', id, defaultEffectParams(EffectRegistry.get(id)!))
  }
  const rig = layerNamed('film').effects.find(({ effectId }) => effectId === 'pseudo-effect')!
  actions.setPseudoParams('film', rig.id, [{ id: 'p1', name: 'Place', type: 'point', vector3D: true }])
  actions.resetEffects('film', [rig.id])
  actions.addPuppetPin('film', { x: 0, y: 0 }, 0)
  // The point has to have its z after the reset, too, as its parameter is declared `vector3D`.
  expect(layerNamed('film').effects.find(({ id }) => id === rig.id)!.params['p1']!.value).toHaveProperty('z')
  // `toBe` asks for the same array: sorting must find nothing to move.
  expect(sortEffectsByCategory(layerNamed('film').effects)).toBe(layerNamed('film').effects)
})

it('pastes a cut keyframe of a text with its styles', () => {
  openTestComp([testLayer('text', 'title')])
  const text = () => (layerNamed('title').props as { text: TextProps }).text
  actions.toggleStopwatch('title', 'props.text.content', 0)
  actions.addOrUpdateKeyframe('title', 'props.text.content', 1, 'Second')
  // The stopwatch set the keyframe at 0, so index 1 is `Second`.
  const ref = listLayerKeyframeRefs(layerNamed('title'))[1]!
  const style = text().styleStates![ref.kfId]
  expect(style).toBeDefined()
  actions.cutKeyframes([ref])
  actions.pasteKeyframes('title', ref.path, 3)
  // Styles are stored by keyframe id, so the pasted one is looked up by the id that it has now.
  // After the cut it is again the second, at 3 behind 0.
  expect(text().styleStates![text().content.keyframes[1]!.id]).toEqual(style)
})

it('leaves a hidden matte hidden when it becomes a path', () => {
  openTestComp([testLayer('shape', 'matte', { visible: false }), testLayer('shape', 'box', { matteLayerId: 'matte' })])
  const [id] = actions.replaceWithStaticPaths(['matte'], [outline])
  // The link of `box` has to move to the new path's id, and the path must stay as invisible as the
  // matte was.
  expect([layerNamed('box').matteLayerId, layerNamed(id!).visible]).toEqual([id, false])
})

it('shows a path through the stencil of the layer that it replaces, unless that is replaced, too', () => {
  openTestComp([testLayer('shape', 'matte'), testLayer('shape', 'shown')])
  actions.setLayersMatte(['shown'], 'matte')
  actions.updateLayer('shown', (layer) => (layer.matteInverted = true))
  const [path] = actions.replaceWithStaticPaths(['shown'], [outline])
  expect(layerNamed(path!)).toMatchObject({ matteLayerId: 'matte', matteInverted: true })
  // The matte itself is replaced here, so there is nothing left to link to.
  const [both] = actions.replaceWithStaticPaths([path!, 'matte'], [outline])
  expect(layerNamed(both!).matteLayerId ?? null).toBeNull()
})

it('keeps an eased curve that ends at a hold when a keyframe is added to it', () => {
  const layer = testLayer('shape', 'box')
  layer.transform.rotation.keyframes = [
    { id: 'a', time: 0, value: 0, easing: 'bezier' },
    { id: 'b', time: 4, value: 100, easing: 'hold' },
    { id: 'c', time: 6, value: 0, easing: 'linear' },
  ]
  openTestComp([layer])
  // No value is passed, so each new keyframe has to take the one of the curve at its time.
  for (const time of [1, 2.4]) actions.addOrUpdateKeyframe('box', 'transform.rotation', time)
  // 0.5, 2, 3 and 3.6 lie in the three pieces into which 1 and 2.4 cut the curve; 5 lies in the
  // hold, where 100 is expected. Two digits allow a difference of less than 0.005.
  for (const time of [0.5, 2, 3, 3.6, 5]) {
    const expected = evaluateProperty(layer.transform.rotation, time, {})
    expect(evaluateProperty(layerNamed('box').transform.rotation, time, {})).toBeCloseTo(expected, 2)
  }
})

it.each<[string, () => void]>([
  ['a reset', () => actions.resetEffects('box', ['blur', 'pinned:transform', 'pinned:shape'])],
  ['a paste of the same values', () => actions.pasteEffects(['box'])],
  ['the same paint', () => actions.setLayerPaint('box', 'fill', { type: 'none' })],
  [
    'a value beyond its limit',
    () => actions.setKeyframeValues([{ layerId: 'box', path: 'transform.opacity', kfId: 'k', value: 150 }]),
  ],
])('makes no undo step of %s that changes nothing', (_what, edit) => {
  const layer = blurred()
  layer.transform.opacity.keyframes = [{ id: 'k', time: 0, value: 50, easing: 'linear' }]
  openTestComp([layer])
  // Gives the paste its values; the other edits don't need it.
  actions.copyEffects('box', ['pinned:transform'])
  // The edit runs twice, since the first may really change something: 150 moves the opacity from
  // 50 to its limit. The second asks for what is already there and has to leave the same project
  // object.
  edit()
  const { project } = editorStore.getState()
  edit()
  expect(editorStore.getState().project).toBe(project)
})

describe('what is gone', () => {
  // The paste lands in a new composition without `box`, the layer that the copy is linked to.
  function pasteElsewhere() {
    actions.copyLayers(['follower'])
    actions.createComp()
    actions.pasteLayers()
  }

  it.each<[string, string, () => void]>([
    ['a removed effect', 'effects.blur.radius', () => actions.removeEffect('box', 'blur')],
    [
      'the content of a converted layer',
      'props.text.fontSize',
      () => actions.replaceWithStaticPaths(['title'], [outline]),
    ],
    ['a layer of another composition', 'transform.rotation', pasteElsewhere],
  ])('is linked to no more: %s', (_what, path, edit) => {
    const follower = testLayer('shape', 'follower')
    // A path into `props` links to the text layer, any other to `box`.
    follower.transform.rotation = linkedTo(path.startsWith('props') ? 'title' : 'box', path)
    openTestComp([follower, blurred(), testLayer('text', 'title')])
    edit()
    // The modifier stays, but without a source.
    expect(layerNamed('follower').transform.rotation.modifiers).toMatchObject([{ source: null }])
  })

  it.each<[string, () => void]>([
    ['a removed effect', () => actions.removeEffect('box', 'blur')],
    ['an effect of the composition that was left', () => actions.createComp()],
  ])('is selected no more: %s', (_what, edit) => {
    openTestComp([blurred()])
    editorStore.setState({ selectedLayerIds: ['box'], selectedEffectIds: ['blur'] })
    edit()
    expect(editorStore.getState().selectedEffectIds).toEqual([])
  })
})
