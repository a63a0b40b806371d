import type { Steps } from '../../../base/cooperative-tasks.ts'
import type { LayerJob } from '../../content/raster/layer-job.ts'
import type { RenderTarget } from '../../gpu/gpu-types.ts'
import { unitePixels } from '../../gpu/pixel-rect.ts'
import { runComposite } from '../passes/composite-pass.ts'
import { runDrawing } from '../passes/drawing.ts'
import { contentDrawing, readyRaster } from './content-drawing.ts'
import { type EngineContext, withTargets } from './engine-context.ts'
import { rasterKey } from './layer-space.ts'

/**
 * Shows what is selected in a text that has effects, which would distort it: a caret over the text, a selection
 * behind it. Returns the picture itself when nothing is selected.
 */
export function drawTextSelection(engine: EngineContext, picture: RenderTarget, job: LayerJob): Steps<RenderTarget> {
  return withTargets(engine, function* (own) {
    const { layer, effects } = job.state
    const selection = layer.type === 'text' && effects.length > 0 ? engine.getTextSelection?.(layer.id) : null
    if (!selection) return picture
    yield
    const key = `${rasterKey(engine, job.state)}::selection`
    const raster = readyRaster(engine, engine.parts.texts.getSelection(key, job))
    const drawing = raster && contentDrawing(engine, job, raster)
    if (!drawing?.region) return picture
    const marks = own.next()
    runDrawing(engine.pass, marks, drawing)
    const isCaret = selection.start === selection.end
    const [layerOnTop, backdrop] = isCaret ? [marks, picture] : [picture, marks]
    const output = own.next()
    const region = unitePixels(marks.drawn, picture.drawn)
    runComposite(engine.pass, { layer: layerOnTop, backdrop: backdrop.texture, output, region })
    return output
  })
}
