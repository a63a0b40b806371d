import { makeEvaluationContext } from '../../../document/evaluation/evaluation-context.ts'
import { strokeStyleAt } from '../../../document/evaluation/stroke-style.ts'
import { invertAffine2D } from '../../../document/geometry/affine-2d.ts'
import { layerContentCenter, layerContentSize } from '../../../document/layers/content-box.ts'
import { activeMaskPaths, collectMaskRegions } from '../../../document/layers/mask-regions.ts'
import { flattenPathToPolylines } from '../../../document/paths/flatten.ts'
import {
  mergeIntoCompoundPath,
  pathFillRegion,
  pathSetTolerance,
  polygonsToPaths,
  sourceContours,
} from '../../../document/paths/path-objects.ts'
import { intersectPolygons } from '../../../document/paths/polygon-operations.ts'
import { rectRegion } from '../../../document/paths/regions.ts'
import { strokeRegions } from '../../../document/paths/stroke-outlines.ts'
import type { Composition } from '../../../document/records/document-types.ts'
import type { Region } from '../../../document/records/geometry-types.ts'
import type { Layer } from '../../../document/records/layer-types.ts'
import { isLayerLockedInComp } from '../../../document/records/solo-and-lock.ts'
import { isConnectorOrHull, shapePropsOf } from '../../../document/records/value-predicates.ts'
import type { PathValue } from '../../../document/records/value-types.ts'
import type { StaticPathItem } from '../../state/actions/path-conversion.ts'
import { getActiveComp } from '../../state/document-lookups.ts'
import { editorStore } from '../../state/editor-store.ts'
import {
  layerPaintSnapshot,
  type LayerPlacement,
  layerToCompMatrix,
  transformPath,
} from '../../state/layers/layer-paths.ts'
import { runInUndoBatch } from '../../state/undo-history.ts'
import { canConvertToPaths } from './convert-to-paths.ts'
import { toBooleanOperand } from './path-operands.ts'
import { type ProgressReporter, runProgressTask, showCommandResult } from './progress-task.ts'

export function layerHasActiveMasks(layer: Layer, comp: Composition, time: number): boolean {
  if (layer.type === 'audio' || layer.isNull || isLayerLockedInComp(layer, comp)) return false
  return activeMaskPaths(comp, layer, time).length > 0
}

interface MaskResult {
  layer: Layer
  item: StaticPathItem
}

/** Replaces each layer by a path of what its masks leave of it. Answers how many layers it made. */
export async function masksToPath(layerIds: readonly string[]): Promise<number> {
  const { project, currentTime } = editorStore.getState()
  const comp = getActiveComp(project)
  const layers = comp?.layers.filter(
    (layer) => layerIds.includes(layer.id) && layerHasActiveMasks(layer, comp, currentTime),
  )
  if (!comp || !layers?.length) return 0
  return runProgressTask('Masks to Path', async (reporter) => {
    try {
      const results: MaskResult[] = []
      for (const [index, layer] of layers.entries()) {
        const part = reporter.slice((0.8 * index) / layers.length, (0.8 * (index + 1)) / layers.length)
        await part.step(0, 'Combining masks')
        const item = await maskedOutline(comp, layer, currentTime, part)
        if (item) results.push({ layer, item })
      }
      if (results.length === 0) {
        showCommandResult('Masks to Path: no mask geometry at the current frame', 'error')
        return 0
      }
      await reporter.step(0.8, 'Building the path layers')
      return replaceLayers(results)
    } catch (error) {
      console.error('[masks-to-path] failed', error)
      showCommandResult('Masks to Path failed', 'error')
      return 0
    }
  })
}

function replaceLayers(results: readonly MaskResult[]): number {
  const { replaceWithStaticPaths, selectLayers } = editorStore.getState()
  const created = runInUndoBatch(() => {
    const ids = results.flatMap(({ layer, item }) => replaceWithStaticPaths([layer.id], [item]))
    selectLayers(ids)
    return ids.length
  })
  const what =
    results.length === 1
      ? `on "${results[0]!.layer.name}" to one path`
      : `on ${results.length} layers to ${created} path layers`
  showCommandResult(`Converted masks ${what} (current frame, without feather)`)
  return created
}

/** Null when the layer has no outline or the masks leave nothing of it. */
async function maskedOutline(
  comp: Composition,
  layer: Layer,
  time: number,
  reporter: ProgressReporter,
): Promise<StaticPathItem | null> {
  const operand = canConvertToPaths(layer) ? await toBooleanOperand(comp, layer, time, reporter) : null
  if (canConvertToPaths(layer) && !operand) return null
  const placement: LayerPlacement = isConnectorOrHull(layer)
    ? { matrix: [1, 0, 0, 1, 0, 0] }
    : layerToCompMatrix(comp, layer, time)
  const toLayer = invertAffine2D(placement.matrix)
  if (!toLayer) return null
  const outline = operand && transformPath(operand.path, toLayer)
  const sources = [...activeMaskPaths(comp, layer, time), ...(outline ? [outline] : [])]
  const tolerance = pathSetTolerance(sources)
  const area = outline ? outlineArea(comp, layer, time, outline, tolerance) : contentArea(comp, layer, time)
  const flatten = (path: PathValue) => flattenPathToPolylines(path, tolerance)
  const masked = collectMaskRegions(comp, layer, time, area, { includeExpansion: true, flatten })
  if (!masked || masked.region.length === 0 || area.length === 0) return null
  const visible = intersectPolygons([masked.region, area])
  const path = mergeIntoCompoundPath(polygonsToPaths(visible, sourceContours(sources), tolerance))
  if (!path) return null
  return {
    name: `${layer.name} Masks`,
    path: transformPath(path, placement.matrix),
    paint: operand?.paint ?? layerPaintSnapshot(comp, layer, time),
    ...(placement.plane && { plane: placement.plane }),
  }
}

/** What a path fills, or the stroke of one that fills nothing. */
function outlineArea(comp: Composition, layer: Layer, time: number, outline: PathValue, tolerance: number): Region {
  const filled = pathFillRegion(outline, tolerance)
  const shape = shapePropsOf(layer)
  if (filled.length > 0 || !shape) return filled
  const { cap, join } = strokeStyleAt(shape, time, makeEvaluationContext(comp))
  return strokeRegions(outline, layerPaintSnapshot(comp, layer, time).strokeWidth, cap, join)
}

function contentArea(comp: Composition, layer: Layer, time: number): Region {
  const { x: width, y: height } = layerContentSize(layer, comp, editorStore.getState().project, time)
  const { x, y } = layerContentCenter(layer, time, comp)
  return rectRegion({ x: x - width / 2, y: y - height / 2 }, { x: x + width / 2, y: y + height / 2 })
}
