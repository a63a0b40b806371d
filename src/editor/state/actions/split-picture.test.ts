import { expect, it } from 'vitest'
import { addNamed, addSound, changeOfPicture, installEvaluation, modify } from '../testing/picture-trial.ts'
import { actions, openTestComp } from '../testing/test-store.ts'

installEvaluation()

it('keeps what adds up a sound on both sides of a cut, also when the sound is cut with it', () => {
  openTestComp([])
  const music = addSound('audio')
  const dancer = addNamed('Dancer')
  actions.addOrUpdateKeyframe(dancer, 'transform.rotation', 10, 1)
  actions.addOrUpdateKeyframe(dancer, 'transform.rotation', 90, 3)
  modify(dancer, 'transform.rotation', 'audio', { layerId: music, additive: true })
  for (const cut of [[dancer], [dancer, music]]) {
    expect(changeOfPicture([1, 1.9, 2, 2.72, 3.96], () => actions.splitLayers(cut, 2), 1e-4)).toBeNull()
    actions.undo()
  }
})
