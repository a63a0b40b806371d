import {
  type HandleDirection,
  handleDirsAt,
  meshHandleParamId,
  meshVertexParamId,
  oppositeHandleDir,
} from '../../../document/paths/mesh-warp-grid.ts'
import type { Vec2 } from '../../../document/records/value-types.ts'
import { editorStore } from '../../state/editor-store.ts'
import { writeProperties } from '../../state/write-properties.ts'
import {
  createPointDrag,
  createPointMarquee,
  DRAG_THRESHOLD,
  pressDistance,
  wayOnLayer,
} from '../drawing/point-drags.ts'
import { PointSelection } from '../drawing/point-selection.ts'
import type { BoxDrag, PointerSample } from '../drawing/box-drag.ts'
import { currentMeshTarget, type GridPoint, gridPoints, type MeshWarpTarget } from './mesh-target.ts'

const ALL_DIRECTIONS: readonly HandleDirection[] = [0, 1, 2, 3]

export const MeshPointSelection = new PointSelection({
  scope: 'mesh',
  find() {
    const target = currentMeshTarget()
    return target && { ownerId: target.effectId, ids: gridPoints(target.grid).map(({ id }) => id) }
  },
  /** They go back to where the grid has them at rest. */
  remove(ids) {
    const target = currentMeshTarget()
    if (!target) return
    const paramIds = gridPoints(target.grid)
      .filter(({ id }) => ids.includes(id))
      .flatMap(({ row, col }) => [
        meshVertexParamId(row, col),
        ...ALL_DIRECTIONS.map((direction) => meshHandleParamId(row, col, direction)),
      ])
    editorStore.getState().resetMeshWarpPoints(target.layer.id, target.effectId, paramIds)
  },
})

interface MeshPress {
  point: Vec2
  /** Screen pixels per composition pixel. */
  scale: number
  shiftKey: boolean
  altKey: boolean
}

export function pressMesh(target: MeshWarpTarget, press: MeshPress): BoxDrag {
  return grabHandle(target, press) ?? grabGridPoint(target, press) ?? pressBesideGrid(target, press)
}

interface MovedParam {
  id: string
  value: Vec2
}

const added = (a: Vec2, b: Vec2): Vec2 => ({ x: a.x + b.x, y: a.y + b.y })

/** Parameters come into being as soon as they are moved, so that a click changes nothing. */
function moveParams(
  start: Vec2,
  params: readonly MovedParam[],
  pointer: PointerSample,
  valuesFor: (way: Vec2) => readonly MovedParam[],
) {
  const target = currentMeshTarget()
  const way = target && wayOnLayer(target.mapper, start, pointer)
  if (!target || !way) return
  const { layer, effectId } = target
  const { currentTime, ensureMeshWarpParams } = editorStore.getState()
  ensureMeshWarpParams(layer.id, effectId, params)
  const writes = valuesFor(way).map(({ id, value }) => ({ id: layer.id, path: `effects.${effectId}.${id}`, value }))
  writeProperties(writes, currentTime)
}

/** Only the handles of selected points show. */
function grabHandle({ grid, points, mapper }: MeshWarpTarget, { point, scale, altKey }: MeshPress): BoxDrag | null {
  const all = gridPoints(grid)
  const handles = MeshPointSelection.ids.flatMap((selectedId) => {
    const { row, col } = all.find(({ id }) => id === selectedId)!
    return handleDirsAt(grid, row, col).map((direction) => ({ row, col, direction }))
  })
  const grabbed = handles.find(({ row, col, direction }) => {
    const end = added(points.vertex(row, col), points.handle(row, col, direction))
    return pressDistance(mapper.toComp(end), point, scale) < Infinity
  })
  if (!grabbed) return null
  const { row, col, direction } = grabbed
  const moved: MovedParam = { id: meshHandleParamId(row, col, direction), value: points.handle(row, col, direction) }
  const across = oppositeHandleDir(direction)
  const opposite: MovedParam | null = handleDirsAt(grid, row, col).includes(across)
    ? { id: meshHandleParamId(row, col, across), value: points.handle(row, col, across) }
    : null
  const isBroken = altKey || (opposite !== null && !areMirrored(moved.value, opposite.value))
  return {
    threshold: DRAG_THRESHOLD,
    update(pointer) {
      moveParams(point, opposite ? [moved, opposite] : [moved], pointer, (way) => {
        const value = added(moved.value, way)
        if (!opposite || isBroken || pointer.altKey) return [{ id: moved.id, value }]
        return [
          { id: moved.id, value },
          { id: opposite.id, value: { x: -value.x, y: -value.y } },
        ]
      })
      return {}
    },
  }
}

function areMirrored(a: Vec2, b: Vec2): boolean {
  return Math.abs(a.x + b.x) <= 0.001 && Math.abs(a.y + b.y) <= 0.001
}

function grabGridPoint({ grid, points, mapper }: MeshWarpTarget, press: MeshPress): BoxDrag | null {
  const all = gridPoints(grid)
  let nearest: GridPoint | null = null
  let nearestDistance = Infinity
  for (const gridPoint of all) {
    const at = mapper.toComp(points.vertex(gridPoint.row, gridPoint.col))
    const distance = pressDistance(at, press.point, press.scale)
    if (distance < nearestDistance) [nearest, nearestDistance] = [gridPoint, distance]
  }
  if (!nearest) return null
  const wasSelected = MeshPointSelection.press(nearest.id, press.shiftKey)
  const selectedIds = MeshPointSelection.ids
  const moved = all
    .filter(({ id }) => selectedIds.includes(id))
    .map(({ row, col }): MovedParam => ({ id: meshVertexParamId(row, col), value: points.vertex(row, col) }))
  return createPointDrag(MeshPointSelection, { id: nearest.id, wasSelected }, (pointer) =>
    moveParams(press.point, moved, pointer, (way) => moved.map(({ id, value }) => ({ id, value: added(value, way) }))),
  )
}

function pressBesideGrid({ grid, points, mapper }: MeshWarpTarget, { point }: MeshPress): BoxDrag {
  const places = gridPoints(grid).map(({ id, row, col }) => ({ id, at: mapper.toComp(points.vertex(row, col)) }))
  return createPointMarquee(MeshPointSelection, point, places, () => MeshPointSelection.select([]))
}
