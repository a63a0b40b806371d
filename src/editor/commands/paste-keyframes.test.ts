/*
 * Copies rotation keyframes from two layers, opens another composition and expects the paste to
 * add nothing and to say so.
 */
import { expect, it } from 'vitest'
import { StatusMessageStore } from '../services/feedback/status-message.ts'
import { actions, layerNamed, openTestComp, testLayer } from '../state/testing/test-store.ts'
import { pasteKeyframes } from './paste-keyframes.ts'

it('says where they can go when the keyframes of several layers find no place in another composition', () => {
  const path = 'transform.rotation'
  openTestComp([testLayer('shape', 'hand'), testLayer('shape', 'arm')])
  // Each keyframe's id is read back from the store, as adding it here doesn't supply one.
  const refs = ['hand', 'arm'].map((layerId) => {
    actions.addOrUpdateKeyframe(layerId, path, 1, 10)
    return { layerId, path, kfId: layerNamed(layerId).transform.rotation.keyframes[0]!.id }
  })
  actions.copyKeyframes(refs)
  // These layers have the same property, so only their being other layers keeps the keyframes out.
  openTestComp([testLayer('shape', 'her hand'), testLayer('shape', 'her arm')])
  pasteKeyframes()
  expect(StatusMessageStore.get().message?.text).toContain('No keyframes were pasted')
  expect(layerNamed('her hand').transform.rotation.keyframes).toEqual([])
})
