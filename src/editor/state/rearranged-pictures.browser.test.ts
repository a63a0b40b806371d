import { expect, it } from 'vitest'
import { isLayer3D } from '../../document/records/three-d-switch.ts'
import { largestDifference } from '../../render/testing/pass-bench.ts'
import { renderStrip } from '../../render/testing/scene-bench.ts'
import { editorStore } from './editor-store.ts'
import { installEffectCatalogue } from '../../render/effects/catalogue/builtin-effects.ts'
import { documentSeeds, openRandomDocument } from './testing/random-document.ts'
import { REARRANGING_EDITS } from './testing/rearranging-edits.ts'
import { actions, activeComp } from './testing/test-store.ts'

installEffectCatalogue()

/**
 * What a camera enlarges is drawn in steps of 20 %, at which compositions of this size still have whole pixels. And new
 * layers lie between pixels, to which letters are fitted only while no formula holds them in their place.
 */
const size = { width: 125, height: 125 }

function frames() {
  const { compositions, assets } = editorStore.getState().project
  const jobs = [12, 50, 100].map((frame) => ({
    comp: activeComp(),
    time: frame / activeComp().fps,
    compositions,
    assets,
    mode: 'export' as const,
  }))
  return renderStrip(jobs, size)
}

/** Layers in space cut and cover each other by their depth, but only within one composition. */
function countSpaces(): number {
  const { compositions } = editorStore.getState().project
  return compositions.filter(({ layers }) => layers.some((layer) => layer.type !== 'camera' && isLayer3D(layer))).length
}

it.each(documentSeeds(12))(
  'random document %i is drawn alike after every edit that only rearranges it',
  async (seed) => {
    const random = openRandomDocument(seed, size)
    const picture = await frames()
    const spaces = countSpaces()
    for (const [name, edit] of Object.entries(REARRANGING_EDITS)) {
      const before = editorStore.getState().project
      edit(random)
      if (editorStore.getState().project === before) continue
      const difference = countSpaces() > spaces ? 0 : largestDifference(await frames(), picture)
      expect(difference, `${name}`).toBeLessThanOrEqual(3)
      actions.undo()
    }
  },
)
