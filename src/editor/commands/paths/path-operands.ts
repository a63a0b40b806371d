import { sourceContours } from '../../../document/paths/path-objects.ts'
import type { Composition } from '../../../document/records/document-types.ts'
import type { Mat4 } from '../../../document/records/geometry-types.ts'
import type { Layer } from '../../../document/records/layer-types.ts'
import { isLayerLockedInComp } from '../../../document/records/solo-and-lock.ts'
import type { PathValue } from '../../../document/records/value-types.ts'
import { getActiveComp } from '../../state/document-lookups.ts'
import type { EditorState } from '../../state/editor-store.ts'
import { layerPathInComp, paintForOtherOutline, type StaticPathPaint } from '../../state/layers/layer-paths.ts'
import { canConvertToPaths, isTextToTrace } from './convert-to-paths.ts'
import type { ProgressReporter } from './progress-task.ts'
import { traceTextLayer } from './text-tracing.ts'

/** A layer as an operation on paths takes it. */
export interface BooleanOperand {
  layer: Layer
  name: string
  /** In pixels of the composition, or of the plane of a 3D layer. */
  path: PathValue
  paint: StaticPathPaint
  plane?: Mat4
}

/** The selected layers that have an outline and may be changed, the topmost first. */
export function selectedPathLayers({ project, selectedLayerIds }: EditorState): Layer[] {
  const comp = getActiveComp(project)
  if (!comp) return []
  return comp.layers.filter(
    (layer) => selectedLayerIds.includes(layer.id) && canConvertToPaths(layer) && !isLayerLockedInComp(layer, comp),
  )
}

/** Null for layers without an outline at that time. */
export async function toBooleanOperand(
  comp: Composition,
  layer: Layer,
  time: number,
  reporter: ProgressReporter,
): Promise<BooleanOperand | null> {
  const { name } = layer
  if (isTextToTrace(layer)) {
    const traced = await traceTextLayer(comp, layer, time, reporter)
    if (!traced) return null
    const { path, paint, plane } = traced
    return { layer, name, path, paint, ...(plane && { plane }) }
  }
  const outline = layerPathInComp(comp, layer, time)
  if (!outline || sourceContours([outline.path]).length === 0) return null
  return { layer, name, ...outline, paint: paintForOtherOutline(outline.paint) }
}
