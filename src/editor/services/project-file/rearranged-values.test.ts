import { expect, it } from 'vitest'
import type { Project } from '../../../document/records/document-types.ts'
import { findComp } from '../../state/document-lookups.ts'
import { editorStore } from '../../state/editor-store.ts'
import { drawnLayers, firstDifference } from '../../state/testing/drawn-layers.ts'
import { installEvaluation } from '../../state/testing/picture-trial.ts'
import { documentSeeds, openRandomDocument } from '../../state/testing/random-document.ts'
import { REARRANGING_EDITS, SHARED_NAMES } from '../../state/testing/rearranging-edits.ts'
import { actions } from '../../state/testing/test-store.ts'
import { completeProject } from './complete-project.ts'
import { migrateProject } from './migrate-project.ts'

installEvaluation()

const FRAMES = [0, 11, 33, 50, 80, 121, 143]

const project = () => editorStore.getState().project
function drawn(from: Project = project()) {
  const { fps } = findComp(from, 'comp')!
  const times = FRAMES.map((frame) => frame / fps)
  return drawnLayers(from, 'comp', times)
}

it.each(documentSeeds(60))('random document %i looks the same after every edit that only rearranges it', (seed) => {
  const random = openRandomDocument(seed)
  const picture = drawn()
  const edits = Object.entries(REARRANGING_EDITS)
  // Some edits stay, and the others find what those made.
  for (const [name, edit] of [...edits, ...edits]) {
    const before = project()
    edit(random)
    const after = project()
    if (after === before) continue
    expect(firstDifference(picture, drawn(), 1e-4), `${name}`).toBeNull()
    actions.undo()
    expect(project() === before, `${name}: undo`).toBe(true)
    // Where names are shared, formulas count the layers, whose numbers the next edit changes.
    if (name === SHARED_NAMES || random.chance(0.5)) continue
    actions.redo()
    expect(project() === after, `${name}: redo`).toBe(true)
  }
  const reopened = JSON.parse(JSON.stringify(project())) as Project
  completeProject(reopened)
  expect(firstDifference(project(), migrateProject(reopened), 1e-12)).toBeNull()
})
