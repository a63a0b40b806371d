/*
 * Holds a table of named random edits that change how a composition is built and are meant to
 * leave its picture alone. They draw their layers from the active composition and change it
 * through the store's actions. Edits that move layers inside first check whether the picture can
 * survive this and otherwise do nothing, so a call may leave the document as it was. Edits made of
 * several actions run as one undo batch.
 */
import { timeRemapPropertyOf } from '../../../document/evaluation/time-remap.ts'
import type { Composition } from '../../../document/records/document-types.ts'
import { isBoundToCompTime } from '../layers/comp-start.ts'
import { partingsOf } from '../layers/partings.ts'
import { hasOwnSource } from '../layers/source-comp.ts'
import { runInUndoBatch } from '../undo-history.ts'
import type { Random } from './random.ts'
import { actions, activeComp } from './test-store.ts'

/** Neighbours, as others would have to change places to go inside together. */
function someLayers(random: Random): string[] {
  const { layers } = activeComp()
  const start = random.upTo(layers.length)
  // Takes one to four layers, fewer near the end: from index 6 of eight, two at most.
  return layers.slice(start, start + 1 + random.upTo(4)).map(({ id }) => id)
}

/** Whether the dialog promises that all stays as it is. */
function isKeptInside(comp: Composition, layerIds: readonly string[], isTrimmed: boolean): boolean {
  const moved = comp.layers.filter(({ id }) => layerIds.includes(id))
  // Trimmed, the new composition begins with the earliest of its layers: in points of 1 s and 2.5
  // s give 1. Untrimmed, it shares the start of the outer one.
  const start = isTrimmed ? Math.min(...moved.map(({ inPoint }) => inPoint)) : 0
  if (moved.some((layer) => isBoundToCompTime(comp, layer, start))) return false
  return partingsOf(comp, new Set(layerIds)).length === 0
}

export const SHARED_NAMES = 'give names, some of them twice'

/** What only rearranges a composition, so that its picture stays. */
export const REARRANGING_EDITS: Readonly<Record<string, (random: Random) => void>> = {
  'keep everything on a layer'(random) {
    const layer = random.pick(activeComp().layers)
    // The settings of a retimed film have no clock of their own inside, a text takes the path as it sees it, and hulls see
    // a shape in one composition, but not in two.
    const isOther =
      (layer.props.type === 'precomp' && layer.props.precomp.holdsSource) ||
      (layer.type === 'video' && timeRemapPropertyOf(layer) !== undefined) ||
      layer.effects.some(({ effectId }) => effectId === 'text-path')
    if (hasOwnSource(layer) && !isOther) actions.precompose([layer.id], { mode: 'leave' })
  },
  'move inside'(random) {
    const ids = someLayers(random)
    if (isKeptInside(activeComp(), ids, false)) actions.precompose(ids)
  },
  'move inside, trimmed'(random) {
    const ids = someLayers(random)
    if (isKeptInside(activeComp(), ids, true)) actions.precompose(ids, { duration: 'trim' })
  },
  'duplicate all, and hide the sources'() {
    const sources = activeComp().layers.flatMap(({ id, type }) => (type === 'camera' ? [] : id))
    runInUndoBatch(() => {
      // The copies have to be made while the sources are still visible; after hiding, they would
      // be copies of hidden layers.
      actions.duplicateLayers(sources)
      for (const id of sources) actions.updateLayer(id, (layer) => void (layer.visible = false))
    })
  },
  'paste into another composition, and show that'() {
    // Read before the switch, because activeComp answers with the new composition afterwards. The
    // ids noted here are needed again once "comp" is back, to remove the originals before the copy
    // takes their place as a single layer.
    const { layers, width, height, fps, duration } = activeComp()
    runInUndoBatch(() => {
      actions.copyLayers(layers.map(({ id }) => id))
      const copy = actions.createComp({ width, height, fps, duration })
      actions.setActiveComp(copy)
      actions.pasteLayers()
      actions.setActiveComp('comp')
      actions.removeLayers(layers.map(({ id }) => id))
      actions.addCompAsLayer(copy)
    })
  },
  [SHARED_NAMES](random) {
    const { layers } = activeComp()
    // The names in use are in the pool, so a layer can take that of another. Effects have just two
    // names to share.
    const names = [...layers.map(({ name }) => name), 'New', 'Other']
    runInUndoBatch(() => {
      for (const { id } of random.some(layers)) actions.renameLayer(id, random.pick(names))
      for (const { id, effects } of layers) {
        for (const effect of random.some(effects)) actions.renameEffect(id, effect.id, random.pick(['Rig', 'Blur']))
      }
    })
  },
  split(random) {
    const ids = someLayers(random)
    // Cuts on one of the frames 0 to 99, at 25 fps no later than 3.96 s.
    const time = random.upTo(100) / activeComp().fps
    actions.splitLayers(ids, time)
  },
}
