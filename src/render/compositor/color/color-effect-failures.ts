import { errorMessage } from '../../../base/error-message.ts'
import { interpolateKeyframes } from '../../../document/evaluation/keyframe-interpolation.ts'
import type { Composition, Project } from '../../../document/records/document-types.ts'
import type { EffectInstance } from '../../../document/records/layer-types.ts'
import { OCIO_EFFECT_IDS } from '../../effects/catalogue/lut-and-ocio.ts'
import { reachableDocument } from '../engine/reachable-document.ts'
import { colorManagementConfig, loadColorConfig } from './color-configs.ts'
import { ocioEffectTransformSpec } from './color-effects.ts'
import { deleteTransform } from './color-transforms.ts'

// Frames are drawn without a colour effect whose transform can't be built. Whoever shows or delivers them says so.

/** By the key of the transform, so that no table is read twice. */
const failures = new Map<string, string | null>()

/** Why an effect is left out of the picture at a time; null when it isn't. */
export async function colorEffectFailure(
  { colorManagement, lutFiles = [] }: Pick<Project, 'colorManagement' | 'lutFiles'>,
  { effectId, enabled, params }: EffectInstance,
  time: number,
): Promise<string | null> {
  if (!enabled || !OCIO_EFFECT_IDS.has(effectId)) return null
  const values = Object.entries(params).map(([id, property]) => [id, interpolateKeyframes(property, time)])
  let key: string | undefined
  try {
    const loaded = await loadColorConfig(colorManagementConfig(colorManagement))
    const spec = ocioEffectTransformSpec(loaded, colorManagement, effectId, Object.fromEntries(values), lutFiles)
    if (!spec) return null
    key = spec.key
    if (!failures.has(key)) {
      deleteTransform(spec.build())
      failures.set(key, null)
    }
    return failures.get(key) ?? null
  } catch (error) {
    const reason = errorMessage(error)
    if (key !== undefined) failures.set(key, reason)
    return reason
  }
}

/** The names of the layers, in a composition and those that it shows, that are drawn without a colour effect. */
export async function layersWithFailedColorEffects(project: Project, comp: Composition): Promise<string[]> {
  const names = new Set<string>()
  for (const { layers } of reachableDocument(comp, project.compositions, project.assets).shown) {
    for (const { name, visible, effects, inPoint } of layers) {
      for (const effect of visible ? effects : [])
        if (await colorEffectFailure(project, effect, inPoint)) names.add(name)
    }
  }
  return [...names]
}
