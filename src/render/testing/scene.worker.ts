/*
 * Gives each message a canvas, context and engine of its own, renders time 0 to the canvas itself
 * and posts the frame back as an ImageBitmap.
 */
import type { Composition } from '../../document/records/document-types.ts'
import { RenderEngine } from '../compositor/engine/render-engine.ts'
import { createGpuContext } from '../gpu/gpu-context.ts'

// Draws the composition that it is sent, and answers with its picture.
self.onmessage = async ({ data: comp }: MessageEvent<Composition>) => {
  const canvas = new OffscreenCanvas(comp.width, comp.height)
  const engine = new RenderEngine(createGpuContext(canvas)!)
  const target = { fbo: null, width: comp.width, height: comp.height, flipY: true }
  await engine.render({ comp, time: 0, assets: [], target, signal: new AbortController().signal })
  const picture = canvas.transferToImageBitmap()
  // Transferred, not copied: the bitmap can't be used here afterwards.
  self.postMessage(picture, { transfer: [picture] })
}
