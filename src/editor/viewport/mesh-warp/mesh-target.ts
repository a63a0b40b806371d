import { interpolateKeyframes } from '../../../document/evaluation/keyframe-interpolation.ts'
import { layerEffectBox } from '../../../document/layers/content-box.ts'
import { type OverlayMapper, overlayMapperForLayer } from '../../../document/layers/overlay-mapper.ts'
import {
  type MeshWarpAccessor,
  type MeshWarpGrid,
  meshWarpAccessor,
  meshWarpGridOf,
} from '../../../document/paths/mesh-warp-grid.ts'
import type { Composition, Project } from '../../../document/records/document-types.ts'
import type { EffectInstance, Layer } from '../../../document/records/layer-types.ts'
import type { Rect } from '../../../document/records/value-types.ts'
import { getActiveComp } from '../../state/document-lookups.ts'
import { editorStore } from '../../state/editor-store.ts'
import { editableEffects } from '../drawing/selected-effects.ts'

/** The grid that is edited in the picture. */
export interface MeshWarpTarget {
  layer: Layer
  effectId: string
  grid: MeshWarpGrid
  /** The grid as it is at the time. */
  points: MeshWarpAccessor
  mapper: OverlayMapper
  contentRect: Rect
}

/** That of the uppermost selected effect. */
export function meshWarpTarget(
  comp: Composition,
  project: Project,
  selectedIds: readonly string[],
  time: number,
): MeshWarpTarget | null {
  const found = editableEffects(comp, selectedIds, time).find(({ effect }) => effect.effectId === 'mesh-warp')
  if (!found) return null
  const { layer, effect } = found
  const contentRect = contentRectOf(comp, project, layer, time)
  const grid = meshWarpGridOf(staticValues(effect), contentRect)
  if (!grid) return null
  const points = meshWarpAccessor(grid, (id) => {
    const param = Object.hasOwn(effect.params, id) ? effect.params[id] : undefined
    return param && interpolateKeyframes(param, time)
  })
  return { layer, effectId: effect.id, grid, points, mapper: overlayMapperForLayer(comp, layer, time), contentRect }
}

function staticValues({ params }: EffectInstance) {
  return Object.fromEntries(Object.entries(params).map(([id, { value }]) => [id, value]))
}

function contentRectOf(comp: Composition, project: Project, layer: Layer, time: number): Rect {
  const { center, size } = layerEffectBox(layer, comp, project, time)
  return { x: center.x - size.x / 2, y: center.y - size.y / 2, w: size.x, h: size.y }
}

export function currentMeshTarget(): MeshWarpTarget | null {
  const { project, selectedEffectIds, currentTime } = editorStore.getState()
  const comp = getActiveComp(project)
  return comp && meshWarpTarget(comp, project, selectedEffectIds, currentTime)
}

export interface GridPoint {
  id: string
  row: number
  col: number
}

/** Row by row. */
export function gridPoints({ rows, cols }: MeshWarpGrid): GridPoint[] {
  return Array.from({ length: (rows + 1) * (cols + 1) }, (_, index) => {
    const row = Math.floor(index / (cols + 1))
    const col = index % (cols + 1)
    return { id: `${row},${col}`, row, col }
  })
}
