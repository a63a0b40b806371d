import { afterEach, beforeEach, expect, it } from 'vitest'
import { setAudioAnalysis } from '../../../document/evaluation/evaluation-context.ts'
import { installSpatialEvaluation } from '../../../document/geometry/spatial-evaluation.ts'
import type { Modifier, ModifierKind } from '../../../document/records/property-types.ts'
import { installFormulas } from '../../../formulas/install-formulas.ts'
import { installEffectCatalogue } from '../../../render/effects/catalogue/builtin-effects.ts'
import { editorStore } from '../editor-store.ts'
import { getPropertyAtPath } from '../properties/property-access.ts'
import { drawnLayers, firstDifference } from '../testing/drawn-layers.ts'
import { actions, layerNamed, openTestComp } from '../testing/test-store.ts'
import type { ModifierPatch } from './modifiers.ts'
import type { PrecomposeOptions } from './precompose.ts'

installEffectCatalogue()
installFormulas()
installSpatialEvaluation()

const TIMES = [1, 1.4, 2.72, 3.96]
const ROTATION = 'transform.rotation'
const WIDTH = 'props.shape.strokeWidth'

beforeEach(() => {
  setAudioAnalysis({ averagedBandLevel: (_, __, ___, ____, time) => Math.abs(Math.sin(time)), isBandReady: () => true })
  openTestComp([])
})
afterEach(() => setAudioAnalysis(null))

/** A layer from 1 s to the end, as its button adds it. */
function add(name: string, type: 'shape' | 'text' = 'shape'): string {
  const id = actions.addLayer(type, { targetIds: [] })
  actions.renameLayer(id, name)
  actions.trimLayersToTime([id], 'in', 1)
  return id
}

function modify(layerId: string, path: string, kind: ModifierKind, settings: ModifierPatch = {}) {
  actions.addModifier(layerId, path, kind)
  const { id } = getPropertyAtPath(layerNamed(layerId), path)!.modifiers!.at(-1) as Modifier
  actions.updateModifier(layerId, path, id, settings)
}

function turn(layerId: string) {
  actions.addOrUpdateKeyframe(layerId, ROTATION, 10, 1)
  actions.addOrUpdateKeyframe(layerId, ROTATION, 90, 3)
}

function addSound(type: 'audio' | 'video'): string {
  actions.addAsset({ id: type, name: type, type, duration: 20, width: 64, height: 64, hasAudio: true })
  return actions.addLayer(type, { assetId: type, assetDuration: 20, name: 'Music' })
}

const drawn = () => drawnLayers(editorStore.getState().project, 'comp', TIMES)

/** What an edit changes of the picture. */
function changeBy(edit: () => void): string | null {
  const before = drawn()
  edit()
  return firstDifference(before, drawn(), 1e-6)
}

const WAYS: readonly PrecomposeOptions[] = [{ duration: 'match' }, { duration: 'trim' }, { mode: 'leave' }]

it.each(WAYS)('keeps motion that is linked, whichever of the two layers goes inside (%o)', (options) => {
  const [leader, follower] = [add('Leader'), add('Follower')]
  turn(leader)
  modify(follower, ROTATION, 'parent', { source: { layerId: leader, path: ROTATION } })
  modify(follower, WIDTH, 'parent', { source: { layerId: leader, path: ROTATION } })
  modify(follower, WIDTH, 'overshoot')
  for (const id of [leader, follower]) {
    expect(changeBy(() => actions.precompose([id], options))).toBeNull()
    actions.undo()
  }
})

it.each(WAYS.flatMap((options) => [{ ...options, type: 'audio' } as const, { ...options, type: 'video' } as const]))(
  'keeps what a sound moves, whichever of the two goes inside (%o)',
  ({ type, ...options }) => {
    const music = addSound(type)
    const dancer = add('Dancer')
    modify(dancer, ROTATION, 'audio', { layerId: music })
    modify(dancer, WIDTH, 'audio', { layerId: music, additive: options.duration !== 'trim' })
    actions.addMaskEffect(dancer)
    actions.addEffect(dancer, 'audio-spectrum', { audioLayer: { value: music, keyframes: [] } })
    for (const id of [music, dancer]) {
      expect(changeBy(() => actions.precompose([id], options))).toBeNull()
      actions.undo()
    }
  },
)

it('keeps the clocks of layers that move to the start of a shorter composition', () => {
  const [shape, text] = [add('Shape'), add('Text', 'text')]
  modify(shape, ROTATION, 'wiggle')
  modify(shape, ROTATION, 'time')
  const drift = { value: 30, keyframes: [] }
  modify(shape, 'transform.position', 'time', { axis: 'unlinked', multiplier: drift })
  modify(shape, WIDTH, 'parent', { source: { layerId: shape, path: ROTATION } })
  modify(shape, WIDTH, 'time', { multiplier: drift })
  actions.setPropertyValue(text, 'props.text.content', '<time> <frame>', 0)
  modify(text, 'props.text.content', 'textvar', { varName: 'time' })
  modify(text, 'props.text.content', 'textvar', { varName: 'frame', mode: 'frames' })
  expect(changeBy(() => actions.precompose([shape, text], { duration: 'trim' }))).toBeNull()
  actions.undo()
  const inner = actions.precompose([shape, text], { duration: 'match' })
  const trim = () => {
    actions.setWorkAreaStart(inner, 0.6)
    actions.trimCompToWorkArea(inner)
  }
  expect(changeBy(trim)).toBeNull()
})
