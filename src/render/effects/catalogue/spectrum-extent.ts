import type { EffectPlace, PictureReach } from '../../../document/effects/effect-types.ts'
import { averageAffineScale } from '../../../document/geometry/affine-2d.ts'
import { type Bounds, EVERYWHERE, growBounds, mapBounds, uniteBounds } from '../../../document/geometry/bounds.ts'
import { exactPathBounds } from '../../../document/paths/path-bounds.ts'
import type { EvaluatedEffect, EvaluatedParams } from '../../../document/records/evaluated-types.ts'
import { numberParam } from '../../../document/records/number-param.ts'
import { isPathValue } from '../../../document/records/value-predicates.ts'
import type { PathValue } from '../../../document/records/value-types.ts'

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

/** Where the loudest sound would show; null when the layer lacks the spectrum's mask. */
function spectrumBounds(params: EvaluatedParams, { effects, matrix, scale }: EffectPlace): Bounds | null {
  const path = spectrumPath(effects, params)
  const line = path && exactPathBounds(path)
  if (!line) return null
  // The matrix holds the scale of a collapsed composition, which the bars grow with.
  const largest = Math.max(scale, averageAffineScale(matrix))
  const reach = (Math.abs(spectrumHeight(params)) + Math.max(1, spectrumThickness(params))) * largest
  return growBounds(mapBounds(matrix, line), reach, reach)
}

export const SPECTRUM_REACH: readonly PictureReach[] = [
  {
    shows: ({ before, params, place }) => {
      const spectrum = spectrumBounds(params, place)
      return spectrum ? uniteBounds(before, spectrum) : EVERYWHERE
    },
  },
]
