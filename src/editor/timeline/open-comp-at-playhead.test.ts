import { expect, it } from 'vitest'
import { createComposition, createLayer } from '../../document/layers/layer-factory.ts'
import { changeDocumentWithoutUndo } from '../state/document-commit.ts'
import { editorStore } from '../state/editor-store.ts'
import { actions, openTestComp } from '../state/testing/test-store.ts'
import { openCompAtPlayhead } from './open-comp-at-playhead.ts'

it('comes back from a mere look into a scene to where the playhead was, also where the scene isn’t seen', () => {
  const scene = { ...createComposition({ duration: 4, fps: 25 }), id: 'scene' }
  const nest = (compId: string, inPoint: number, outPoint: number) => ({
    ...createLayer('precomp', scene, { compId }),
    ...{ inPoint, outPoint },
  })
  const act = { ...createComposition({ duration: 9, fps: 24 }), id: 'act', layers: [nest('scene', 3, 6)] }
  openTestComp([nest('act', 1, 8)], { fps: 50 })
  changeDocumentWithoutUndo(({ project }) => void project.compositions.push(scene, act))
  const now = () => editorStore.getState().currentTime
  for (let frame = 0; frame < 500; frame += 7) {
    const time = frame / 50
    for (const inner of ['act', 'scene']) {
      actions.setTime(time)
      openCompAtPlayhead(inner)
      openCompAtPlayhead('comp')
      expect([inner, now()]).toEqual([inner, time])
    }
  }
  // What was moved there is followed.
  actions.setTime(0.5)
  openCompAtPlayhead('scene')
  actions.setTime(1)
  openCompAtPlayhead('comp')
  expect(now()).toBe(5)
})
