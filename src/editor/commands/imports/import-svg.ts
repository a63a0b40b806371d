import { runAsTask } from '../../../base/task-list.ts'
import { defaultBackgroundColor, staticProperty } from '../../../document/layers/layer-factory.ts'
import type { LayeredSvg } from '../../../media/svg/svg-layers.ts'
import { cutSvgPart } from '../../../media/svg/svg-parts.ts'
import { LayeredImport, type ImportedItem } from './imported-item.ts'
import { createQuestionQueue } from './question-queue.ts'

export const SvgQuestions = createQuestionQueue<{ fileName: string; layerCount: number }, 'layered' | 'flat'>()

/** A composition with a vector image for each layer of the drawing. */
export function importLayeredSvg(drawing: LayeredSvg, importKey: string): Promise<ImportedItem> {
  return runAsTask(`Importing ${drawing.name} as composition`, async (task) => {
    const items = new LayeredImport(drawing, importKey)
    items.root.bgColor = defaultBackgroundColor()
    for (const [index, source] of drawing.layers.entries()) {
      const { blob, box } = await cutSvgPart(drawing, source)
      const layer = items.addPicture(source.name, blob, box, { vector: true })
      layer.blendMode = source.blendMode
      layer.transform.opacity = staticProperty(source.opacity)
      items.root.layers.unshift(layer)
      task.update((0.8 * (index + 1)) / drawing.layers.length)
    }
    const item = await items.finish(`${drawing.name} Layers`, (progress) => task.update(0.8 + 0.2 * progress))
    return { ...item, isBesideFolder: true }
  })
}
