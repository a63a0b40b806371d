/*
 * Looks a formula up again from its ids and path, so callers can hold a place instead of a record
 * that may go stale.
 */
import { resolvePropertyPath } from '../../../document/evaluation/resolve-property.ts'
import type { Project } from '../../../document/records/document-types.ts'
import { findActiveLayer } from '../../state/document-lookups.ts'

/** A formula modifier in the active composition. */
export interface FormulaPlace {
  layerId: string
  path: string
  modifierId: string
}

/** Null when it is gone. */
export function findFormula(project: Project, { layerId, path, modifierId }: FormulaPlace) {
  const layer = findActiveLayer(project, layerId)
  const property = layer && resolvePropertyPath(layer, path)
  const modifier = property?.modifiers?.find(({ id }) => id === modifierId)
  // An id that now belongs to another type of modifier counts as gone too.
  return layer && property && modifier?.type === 'formula' ? { layer, property, modifier } : null
}
