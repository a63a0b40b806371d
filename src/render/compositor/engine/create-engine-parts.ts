import { createEffectRenderers } from '../../effects/renderers/create-effect-renderers.ts'
import { OcioGpuProcessor } from '../color/ocio-gpu-processor.ts'
import { createDeformations } from '../deformation/create-deformations.ts'
import { createVideoFrames } from '../footage/video-frames.ts'
import { createEffectStack } from '../layer-effects/effect-stack.ts'
import { createMapLayers } from '../layer-effects/map-layers.ts'
import { createMotionBlur } from '../layer-effects/motion-blur.ts'
import { createPaddedLayers } from '../layer-effects/padded-layers.ts'
import { createTimeEffects } from '../layer-effects/time-effects.ts'
import { createParticles } from '../particles/create-particles.ts'
import { GradientShapeCache } from '../raster/gradient-shape-cache.ts'
import { ImageTextureCache } from '../raster/image-texture-cache.ts'
import { MaskRasterCache } from '../raster/mask-raster-cache.ts'
import { ShapeRasterCache } from '../raster/shape-raster-cache.ts'
import { createDepthCuts } from '../space-3d/depth-cuts.ts'
import { createProjection3D } from '../space-3d/projection-3d.ts'
import { createAudioSpectra } from './audio-spectra.ts'
import type { EngineContext } from './engine-context.ts'
import type { EngineParts } from './engine-parts.ts'
import { createCompositing } from './frame-compositing.ts'
import { createTextRasters } from './text-layers.ts'
import { NestedPictures } from './nested-pictures.ts'
import { StillGroundFinder } from './still-ground.ts'
import { StillLayerCache } from './still-layers.ts'

/** Every part of an engine. They may use each other as soon as all are here. */
export function createEngineParts(engine: EngineContext): EngineParts {
  const { gl } = engine
  return {
    compositing: createCompositing(engine),
    nested: new NestedPictures(engine.targets),
    stills: new StillLayerCache(engine),
    ground: new StillGroundFinder(engine),
    color: new OcioGpuProcessor(gl),
    shapes: new ShapeRasterCache(gl),
    gradientShapes: new GradientShapeCache(gl),
    masks: new MaskRasterCache(gl),
    images: new ImageTextureCache(gl),
    texts: createTextRasters(engine),
    videos: createVideoFrames(engine),
    effects: createEffectStack(engine),
    padding: createPaddedLayers(engine),
    motionBlur: createMotionBlur(engine),
    timeEffects: createTimeEffects(engine),
    projection: createProjection3D(engine),
    depthCuts: createDepthCuts(engine),
    maps: createMapLayers(engine),
    particles: createParticles(engine),
    spectra: createAudioSpectra(engine),
    deformations: createDeformations(engine),
    renderers: createEffectRenderers(engine),
  }
}
