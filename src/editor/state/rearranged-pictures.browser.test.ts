import { expect, it } from 'vitest'
import { largestDifference } from '../../render/testing/pass-bench.ts'
import { renderStrip } from '../../render/testing/scene-bench.ts'
import { editorStore } from './editor-store.ts'
import { installEffectCatalogue } from '../../render/effects/catalogue/builtin-effects.ts'
import { documentSeeds, openRandomDocument } from './testing/random-document.ts'
import { REARRANGING_EDITS } from './testing/rearranging-edits.ts'
import { actions, activeComp } from './testing/test-store.ts'

installEffectCatalogue()

const size = { width: 96, height: 64 }

function frames() {
  const { compositions } = editorStore.getState().project
  const jobs = [12, 50, 100].map((frame) => ({
    comp: activeComp(),
    time: frame / activeComp().fps,
    compositions,
    mode: 'export' as const,
  }))
  return renderStrip(jobs, size)
}

it.each(documentSeeds(12))(
  'random document %i is drawn alike after every edit that only rearranges it',
  async (seed) => {
    const random = openRandomDocument(seed, size)
    const picture = await frames()
    for (const [name, edit] of Object.entries(REARRANGING_EDITS)) {
      const before = editorStore.getState().project
      edit(random)
      if (editorStore.getState().project === before) continue
      expect(largestDifference(await frames(), picture), `${name}`).toBeLessThanOrEqual(3)
      actions.undo()
    }
  },
)
