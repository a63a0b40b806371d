import type { Composition } from '../../../document/records/document-types.ts'
import type { Layer } from '../../../document/records/layer-types.ts'
import { findLayer, getActiveComp } from '../../state/document-lookups.ts'
import { editorStore } from '../../state/editor-store.ts'
import { changesPicture, isPathLayer } from '../../state/layers/effect-order.ts'
import { layerPathInComp } from '../../state/layers/layer-paths.ts'
import { animatedPropertiesOf } from '../../state/properties/animated-properties.ts'
import { type ProgressReporter, runProgressTask, showCommandFailure, showCommandResult } from './progress-task.ts'
import { traceTextByPaint } from './text-tracing.ts'

export function isTextToTrace({ type, adjustment }: Layer): boolean {
  return type === 'text' && !adjustment
}

/** What the layer does now or later that a path doesn't show. */
export function lossesOf(layer: Layer): string[] {
  const isMoving =
    Boolean(layer.parentId) ||
    [...animatedPropertiesOf(layer)].some(({ property }) => property.keyframes.length > 0 || property.modifiers?.length)
  return [isMoving ? 'motion' : [], layer.effects.some(changesPicture) ? 'effects and masks' : []].flat()
}

/** The end of a message about the paths that took the place of these layers. */
export function withoutLost(...layers: readonly Layer[]): string {
  const lost = new Set(layers.flatMap(lossesOf))
  return lost.size > 0 ? `, without its ${[...lost].join(', ')}` : ''
}

export function canConvertToPaths(layer: Layer): boolean {
  return isPathLayer(layer) || isTextToTrace(layer)
}

/** Replaces a text, shape, connector or hull by a plain path that looks like it now. Answers whether it did. */
export async function convertToPaths(layerId: string): Promise<boolean> {
  const { project, currentTime } = editorStore.getState()
  const comp = getActiveComp(project)
  const layer = comp && findLayer(comp, layerId)
  if (!layer || !canConvertToPaths(layer)) return false
  const convert = isTextToTrace(layer) ? convertText : convertOutline
  return runProgressTask(`Convert "${layer.name}" to paths`, async (reporter) => {
    try {
      return await convert(comp, layer, currentTime, reporter)
    } catch (error) {
      const area = convert === convertText ? 'text-to-paths' : 'convert-to-paths-static'
      showCommandFailure(area, 'Convert to Paths failed', error)
      return false
    }
  })
}

async function convertText(comp: Composition, layer: Layer, time: number, reporter: ProgressReporter) {
  const traced = await traceTextByPaint(comp, layer, time, reporter.slice(0, 0.97))
  if (!traced) return false
  const items = traced.map(({ path, paint, plane }) => ({ name: layer.name, path, paint, ...(plane && { plane }) }))
  const created = editorStore.getState().replaceWithStaticPaths([layer.id], items)
  if (created.length > 0) {
    const points = traced.reduce((sum, part) => sum + part.points, 0)
    const layers = created.length > 1 ? `, one layer for each of ${created.length} colors or strokes` : ''
    showCommandResult(
      `Traced "${layer.name}" to ${points} points at ${Number(traced[0]!.scale.toFixed(2))}x${layers}${withoutLost(layer)}`,
    )
  }
  return created.length > 0
}

async function convertOutline(comp: Composition, layer: Layer, time: number, reporter: ProgressReporter) {
  await reporter.step(0.2, 'Evaluating the geometry')
  const outline = layerPathInComp(comp, layer, time)
  if (!outline) {
    showCommandResult('Convert to Paths: this layer has no geometry at the current frame', 'error')
    return false
  }
  await reporter.step(0.8, 'Building the path layer')
  const created = editorStore.getState().replaceWithStaticPaths([layer.id], [{ name: layer.name, ...outline }])
  reporter.report(1)
  if (created.length > 0) showCommandResult(`Converted "${layer.name}" to a path${withoutLost(layer)}`)
  return created.length > 0
}
