import type { Layer } from '../../../document/records/layer-types.ts'
import { editorStore } from '../../state/editor-store.ts'
import { beginUndoBatch, endUndoBatch } from '../../state/undo-history.ts'
import { convertVectorToPaths, drawingOf } from './convert-drawing.ts'
import { canConvertToPaths, convertToPaths } from './convert-to-paths.ts'
import { runProgressTask } from './progress-task.ts'

const isDrawing = (layer: Layer) => drawingOf(layer, editorStore.getState().project.assets) !== undefined

export const hasPaths = (layer: Layer): boolean => isDrawing(layer) || canConvertToPaths(layer)

async function convertLayer(layer: Layer): Promise<boolean> {
  return isDrawing(layer) ? (await convertVectorToPaths(layer.id)) > 0 : convertToPaths(layer.id)
}

/** Replaces each of the layers by paths, all as one undo step, and selects those. */
export async function convertLayers(layers: readonly Layer[]): Promise<void> {
  const [first, ...others] = layers
  if (first && others.length === 0) {
    await convertLayer(first)
    return
  }
  await runProgressTask(`Convert ${layers.length} layers to paths`, async (reporter) => {
    const selected: string[] = []
    beginUndoBatch()
    try {
      for (const [index, layer] of layers.entries()) {
        const isConverted = await convertLayer(layer)
        selected.push(...(isConverted ? editorStore.getState().selectedLayerIds : [layer.id]))
        await reporter.step((index + 1) / layers.length)
      }
      editorStore.getState().selectLayers(selected)
    } finally {
      endUndoBatch()
    }
  })
}
