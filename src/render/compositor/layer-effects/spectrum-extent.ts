import type { EvaluatedEffect, EvaluatedParams } from '../../../document/evaluation/frame-types.ts'
import { numberParam } from '../../../document/evaluation/number-param.ts'
import { exactPathBounds } from '../../../document/paths/path-bounds.ts'
import { isPathValue } from '../../../document/records/value-predicates.ts'
import type { PathValue } from '../../../document/records/value-types.ts'
import { averageAffineScale } from '../raster/raster-scale.ts'
import { type Bounds, growBounds, mapBounds } from '../../../document/geometry/bounds.ts'
import type { EffectSpace } from './distorted-bounds.ts'

/** The mask among a layer's effects that an audio spectrum stands on. */
export function spectrumPath(effects: readonly EvaluatedEffect[], params: EvaluatedParams): PathValue | null {
  const mask = effects.find(({ effectId, instanceId }) => effectId === 'mask' && instanceId === params['path'])
  const path = mask?.params['path']
  return isPathValue(path) && path.vertices.length >= 2 ? path : null
}

/** How far a full level reaches to one side. */
export function spectrumHeight(params: EvaluatedParams): number {
  return numberParam(params, 'maximumHeight', 480) / 2
}

export function spectrumThickness(params: EvaluatedParams): number {
  return numberParam(params, 'thickness', 3)
}

/** Where the loudest sound would show; null when the space doesn't tell of the spectrum's mask. */
export function spectrumBounds(params: EvaluatedParams, { effects = [], matrix, scale }: EffectSpace): Bounds | null {
  const path = spectrumPath(effects, params)
  const line = path && exactPathBounds(path)
  if (!line) return null
  // The matrix holds the scale of a collapsed composition, which the bars grow with.
  const largest = Math.max(scale, averageAffineScale(matrix))
  const reach = (Math.abs(spectrumHeight(params)) + Math.max(1, spectrumThickness(params))) * largest
  return growBounds(mapBounds(matrix, line), reach, reach)
}
