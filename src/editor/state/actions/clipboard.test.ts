/*
 * Checks what the clipboard holds after copying keyframes and effects, and that a copy which finds
 * nothing leaves it alone. Each test starts from layer `a` with two blurs and layer `b` without
 * effects.
 */
import { beforeEach, expect, it } from 'vitest'
import type { EffectInstance } from '../../../document/records/layer-types.ts'
import { getEditorClipboard } from '../editor-clipboard.ts'
import { actions, layerNamed, openTestComp, testLayer } from '../testing/test-store.ts'

const blur = (id: string): EffectInstance => ({
  id,
  effectId: 'blur',
  enabled: true,
  params: { radius: { value: 1, keyframes: [] } },
})

beforeEach(() =>
  openTestComp([testLayer('shape', 'a', { effects: [blur('b1'), blur('b2')] }), testLayer('shape', 'b')]),
)

/**
 * Adds a keyframe at each time, its value equal to the time, and answers references to all
 * keyframes of that property. Paths outside `effects` are read as the opacity, the one such
 * property used here.
 */
function refsOf(layerId: string, path: string, times: number[]) {
  for (const time of times) actions.addOrUpdateKeyframe(layerId, path, time, time)
  const [root, id = '', param = ''] = path.split('.')
  const layer = layerNamed(layerId)
  const property =
    root === 'effects' ? layer.effects.find((effect) => effect.id === id)!.params[param]! : layer.transform.opacity
  return property.keyframes.map(({ id: kfId }) => ({ layerId, path, kfId }))
}

it('holds keyframes by what their properties are, from the first one on', () => {
  const opacity = refsOf('b', 'transform.opacity', [3.5])
  const radius = refsOf('a', 'effects.b2.radius', [2, 4])
  // The earliest of 3.5, 2 and 4 becomes 0, which gives 1.5, 0 and 2. Opacity is passed twice but
  // expected once, and the radius is keyed by the effect's kind, `blur`, beside the path with its
  // id.
  actions.copyKeyframes([...opacity, ...radius, ...opacity])
  expect(getEditorClipboard()).toMatchObject({
    kind: 'keyframes',
    sourceLayerIds: ['b', 'a'],
    sourceEffects: [{ sourceLayerId: 'a', index: 1, instance: { id: 'b2' } }],
    entries: [
      { key: 'transform.opacity', valueKind: 'number', keyframes: [{ time: 1.5 }] },
      { key: 'effects.blur.radius', sourcePath: 'effects.b2.radius', keyframes: [{ time: 0 }, { time: 2 }] },
    ],
  })
})

it('keeps what it holds when there is nothing to copy, and cuts in one step', () => {
  const refs = refsOf('b', 'transform.opacity', [1, 2])
  const before = layerNamed('b')
  actions.cutKeyframes(refs)
  expect(layerNamed('b').transform.opacity.keyframes).toEqual([])
  actions.undo()
  // The same object, not just an equal one, has to come back after a single undo.
  expect(layerNamed('b')).toBe(before)
  const copied = getEditorClipboard()
  actions.copyLayers(['gone'])
  actions.copyEffects('b', ['gone'])
  actions.copyKeyframes([{ layerId: 'gone', path: 'x', kfId: 'y' }])
  expect(getEditorClipboard()).toBe(copied)
})

it('copies effects together with groups of the layer itself', () => {
  actions.setPanelExpansion('effect:b2', true)
  actions.copyEffects('a', ['b2', 'pinned:transform'])
  expect(getEditorClipboard()).toMatchObject({
    kind: 'effects',
    effects: [{ id: 'b2' }],
    pinned: [{ id: 'transform' }],
    expansion: { 'effect:b2': true },
  })
})
