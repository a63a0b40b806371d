import { lastContourEnds } from '../../../document/paths/vertex-edits.ts'
import { vertexAtIndex } from '../../../document/paths/path-model.ts'
import type { Vec2 } from '../../../document/records/value-types.ts'
import { editorStore } from '../../state/editor-store.ts'
import { compPointToPath, pathPointToComp, type ResolvedPenTarget } from '../drawing/pen-target.ts'
import type { ToolSnapOptions, ToolSnapper } from '../drawing/tool-snapper.ts'
import { lockPointToAxis } from '../../services/viewport-input-state.ts'
import type { VertexSelection } from './vertex-selection.ts'

/** What every gesture of the pen works with. */
export interface PenView {
  snapper: ToolSnapper
  selection: VertexSelection
  /** Screen pixels per composition pixel. */
  scale: number
}

/** Where a new vertex goes. With Shift it stays level with the last one, or right above or below it. */
export function placePoint(
  { snapper, scale }: PenView,
  point: Vec2,
  isLocked: boolean,
  target: ResolvedPenTarget | null,
) {
  const locked = isLocked && target ? lockToLastVertex(target, point) : null
  return snapper.snap(locked?.point ?? point, scale, { ...snapContext(target), direction: locked?.direction ?? null })
}

function lockToLastVertex(target: ResolvedPenTarget, point: Vec2): { point: Vec2; direction: Vec2 } | null {
  const ends = lastContourEnds(target.value)
  const last = ends && vertexAtIndex(target.value, ends.last)!.p
  const local = last && compPointToPath(target, point)
  const locked = local && pathPointToComp(target, lockPointToAxis(last, local))
  const from = last && pathPointToComp(target, last)
  if (!locked || !from) return null
  return { point: locked, direction: { x: locked.x - from.x, y: locked.y - from.y } }
}

/** The layer that is drawn on takes part with its own outlines only. */
function snapContext(target: ResolvedPenTarget | null): ToolSnapOptions {
  const { selectedLayerIds } = editorStore.getState()
  const layerId = target?.layer.id ?? (selectedLayerIds.length === 1 ? selectedLayerIds[0] : undefined)
  if (layerId === undefined) return {}
  return { excludedLayerIds: [layerId], context: { layerId, ...(target && { path: target.path }) } }
}
