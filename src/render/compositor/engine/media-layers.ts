import type { Asset } from '../../../document/records/document-types.ts'
import { setTextureFilter } from '../gpu/texture-filter.ts'
import type { Drawing } from '../passes/drawing.ts'
import { texturedDrawing } from '../passes/textured-passes.ts'
import { baseUniforms, bufferMatrix, footprintOf, inverseForPass } from './buffer-space.ts'
import { contentDrawing, readyRaster } from './content-drawing.ts'
import type { EngineContext } from './engine-context.ts'
import type { LayerJob } from './layer-job.ts'
import { rasterKey, rasterScale } from './layer-space.ts'

function assetOf(engine: EngineContext, { state }: LayerJob): Asset | undefined {
  return engine.frame.assets.get(String(state.values['assetId']))
}

/** EXR pictures hold linear light; without colour management they are shown with a gamma of 2.2. */
function needsGamma(engine: EngineContext, isLinear: boolean | undefined): boolean {
  return Boolean(isLinear) && !engine.frame.isColorManaged
}

export function imageLayerDrawing(engine: EngineContext, job: LayerJob): Drawing | null {
  const asset = assetOf(engine, job)
  if (!asset) return null
  const { layer } = job.state
  const image = readyRaster(
    engine,
    engine.parts.images.get({
      assetId: asset.id,
      url: asset.objectUrl,
      isHighResolution: Boolean(asset.vector && layer.continuousRaster),
      isExr: asset.hdr?.format === 'exr',
      onReady: () => engine.onSourceReady?.(),
    }),
  )
  if (!image) return null
  return contentDrawing(engine, job, image, {
    isNearest: !asset.vector && layer.rasterize === false,
    hasMipmaps: image.hasMipmaps,
    isLinear: needsGamma(engine, image.isLinear),
  })
}

export function videoLayerDrawing(engine: EngineContext, job: LayerJob): Drawing | null {
  const asset = assetOf(engine, job)
  if (!asset) return null
  const { state, comp } = job
  const texture = readyRaster(engine, engine.parts.videos.frameAt(state.layer.id, footageTime(engine, job)))
  if (!texture) return null
  const width = asset.width ?? comp.width
  const height = asset.height ?? comp.height
  const toBuffer = bufferMatrix(engine.scope, state.matrix)
  const region = footprintOf(engine.scope, toBuffer, { center: { x: 0, y: 0 }, width, height })
  if (!region) return null
  const uniforms = baseUniforms(inverseForPass(toBuffer), width, height, comp)
  uniforms[20] = 1
  uniforms[21] = needsGamma(engine, asset.hdr?.format === 'exr') ? 1 : 0
  if (state.stabilizeSample) {
    uniforms.set(inverseForPass(state.stabilizeSample), 24)
    uniforms[30] = 1
  }
  setTextureFilter(engine.gl, texture, { isNearest: state.layer.rasterize === false, hasMipmaps: true })
  return texturedDrawing(texture, uniforms, region)
}

/** The time under which the frames of footage were decoded, in the composition that owns the layer. */
function footageTime({ scope }: EngineContext, { state, time, contentTime }: LayerJob): number {
  const asked = contentTime ?? scope.compositeTime ?? time
  if (!state.spliced) return asked
  return contentTime === undefined ? state.spliced.remapToFrame(asked) : state.spliced.remap(asked)
}

export function textLayerDrawing(engine: EngineContext, job: LayerJob): Drawing | null {
  const { state } = job
  const text = engine.parts.texts.get(rasterKey(engine, state), job, rasterScale(engine, state.matrix))
  const raster = readyRaster(engine, text)
  return raster && contentDrawing(engine, job, raster, { isNearest: state.layer.rasterize === false })
}
