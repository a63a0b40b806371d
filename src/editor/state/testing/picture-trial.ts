import { defaultEffectParams } from '../../../document/effects/effect-definitions.ts'
import { EffectRegistry } from '../../../document/effects/effect-registry.ts'
import { setAudioAnalysis } from '../../../document/evaluation/evaluation-context.ts'
import { CORNER_PIN_CORNERS } from '../../../document/geometry/corner-pin-trackers.ts'
import { installSpatialEvaluation } from '../../../document/layers/spatial-evaluation.ts'
import type { LayerType } from '../../../document/records/layer-types.ts'
import type { ModifierKind } from '../../../document/records/property-types.ts'
import { installFormulas } from '../../../formulas/install-formulas.ts'
import { installEffectCatalogue } from '../../../render/effects/catalogue/builtin-effects.ts'
import type { ModifierPatch } from '../actions/modifiers.ts'
import { editorStore } from '../editor-store.ts'
import { getPropertyAtPath } from '../properties/property-access.ts'
import { drawnLayers, firstDifference } from './drawn-layers.ts'
import { actions, layerNamed } from './test-store.ts'

// For tests that edit layers as the editor makes them, and ask whether the picture is still the same.

/** Lets values follow formulas, places in space and sound, whose level rises and falls with its time. */
export function installEvaluation(): void {
  installEffectCatalogue()
  installFormulas()
  installSpatialEvaluation()
  setAudioAnalysis({ averagedBandLevel: (_, __, ___, ____, time) => Math.abs(Math.sin(time)), isBandReady: () => true })
}

/** A layer from 1 s to the end. */
export function addNamed(name: string, type: LayerType = 'shape'): string {
  const id = actions.addLayer(type, { targetIds: [] })
  actions.renameLayer(id, name)
  actions.trimLayersToTime([id], 'in', 1)
  return id
}

export function addSound(type: 'audio' | 'video'): string {
  actions.addAsset({ id: type, name: type, type, duration: 20, width: 64, height: 64, fps: 25, hasAudio: true })
  return actions.addLayer(type, { assetId: type, assetDuration: 20, name: 'Music' })
}

/** Gives a film four trackers, which wander each in its own way. Answers their ids. */
export function trackFilm(layerId: string): string[] {
  const { width, height } = editorStore.getState().project.assets.find(({ type }) => type === 'video')!
  return Array.from({ length: 4 }, (_, index) => {
    const [x, y] = [(width! * (1 + (index & 1))) / 3, (height! * (1 + (index >> 1))) / 3]
    const id = actions.addTracker(layerId, { x, y })
    const sampleAt = (frame: number) => ({
      x: x + Math.sin(frame / 20 + index) * 5,
      y: y + frame / (30 + index),
      ok: true,
    })
    actions.writeTrackerSamples(
      layerId,
      id,
      Object.fromEntries(Array.from({ length: 150 }, (__, i) => [i, sampleAt(i)])),
    )
    return id
  })
}

/** Adds a corner pin to a layer, which follows four trackers of a film. */
export function pinToTrackers(layerId: string, filmId: string, trackers: readonly string[]): void {
  actions.addEffect(layerId, 'corner-pin', defaultEffectParams(EffectRegistry.get('corner-pin')!))
  const pin = layerNamed(layerId).effects.find(({ effectId }) => effectId === 'corner-pin')
  if (!pin) return
  actions.setCornerPinMode(layerId, pin.id, 'tracker')
  actions.setCornerPinTrackerLayer(layerId, pin.id, filmId)
  const corners = CORNER_PIN_CORNERS.map(({ id }, index) => [id, trackers[index]!])
  actions.applyCornerPinMapping(layerId, pin.id, Object.fromEntries(corners) as Record<string, string>)
}

/** Adds a modifier and makes its settings. */
export function modify(layerId: string, path: string, kind: ModifierKind, settings: ModifierPatch = {}): void {
  const known = new Set(getPropertyAtPath(layerNamed(layerId), path)!.modifiers)
  actions.addModifier(layerId, path, kind)
  const added = getPropertyAtPath(layerNamed(layerId), path)!.modifiers?.find((modifier) => !known.has(modifier))
  if (added) actions.updateModifier(layerId, path, added.id, settings)
}

/** The first place where an edit changes what the composition shows, in words; null for none. */
export function changeOfPicture(times: readonly number[], edit: () => void, tolerance = 1e-6): string | null {
  const drawn = () => drawnLayers(editorStore.getState().project, 'comp', times)
  const before = drawn()
  edit()
  return firstDifference(before, drawn(), tolerance)
}
