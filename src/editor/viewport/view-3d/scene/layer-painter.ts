import { multiplyAffine2D } from '../../../../document/geometry/affine-2d.ts'
import { rectOfBounds } from '../../../../document/geometry/bounds.ts'
import type { Affine2D } from '../../../../document/records/geometry-types.ts'
import { installPageMedia } from '../../../../preview/client/page-media.ts'
import { RenderEngine } from '../../../../render/compositor/engine/render-engine.ts'
import { createGpuContext } from '../../../../render/gpu/gpu-context.ts'
import { waitForGpu } from '../../../../render/gpu/gpu-work.ts'
import { editorStore } from '../../../state/editor-store.ts'
import { flatLayer, isolated, type PictureRequest } from './isolated-layer.ts'

const LONGEST_SIDE = 1024

export interface PaintedLayer {
  /** Holds the picture until the next one is painted. */
  source: OffscreenCanvas
  /** From the layer's pixels to the source, whose sides have a length of 1. */
  toPicture: Affine2D
  isComplete: boolean
}

/** Draws single layers, one at a time. */
export interface Painter {
  /** Null when the machine has no context to give. */
  paint: (request: PictureRequest, signal: AbortSignal) => Promise<PaintedLayer | null>
  dispose: () => void
}

/** Has an engine and a context of its own from its first picture on. */
export class LayerPainter implements Painter {
  readonly #onSourceReady: () => void
  #gpu: { canvas: OffscreenCanvas; gl: WebGL2RenderingContext; engine: RenderEngine } | null = null
  #assets: PictureRequest['project']['assets'] = []

  constructor(onSourceReady: () => void) {
    this.#onSourceReady = onSourceReady
  }

  async paint(request: PictureRequest, signal: AbortSignal): Promise<PaintedLayer | null> {
    if (this.#gpu?.gl.isContextLost()) this.dispose()
    const gpu = (this.#gpu ??= this.#open())
    if (!gpu) return null
    const { canvas, gl, engine } = gpu
    const { project, comp, time } = request
    this.#forgetChangedMedia(engine, project.assets)
    const { layer, matrix, region: bounds } = flatLayer(request)
    const region = rectOfBounds(bounds)
    const width = Math.max(1, Math.round(Math.min(region.w, (LONGEST_SIDE * region.w) / Math.max(region.w, region.h))))
    const scale = width / region.w
    const height = Math.max(1, Math.round(region.h * scale))
    const alone = isolated(comp, layer)
    if (canvas.width !== width) canvas.width = width
    if (canvas.height !== height) canvas.height = height
    await engine.render({
      comp: alone,
      region,
      time,
      target: { fbo: null, width, height, flipY: true },
      assets: project.assets,
      compositions: project.compositions.map((each) => (each.id === comp.id ? alone : each)),
      hasTransparentBackground: true,
      flowCacheOnly: true,
      signal,
    })
    // Copying it sooner would hold the page until it is drawn.
    await waitForGpu(gl, signal, true)
    const [across, down] = [scale / width, scale / height]
    return {
      source: canvas,
      toPicture: multiplyAffine2D([across, 0, 0, down, -region.x * across, -region.y * down], matrix),
      isComplete: !engine.frameIncomplete && !gl.isContextLost(),
    }
  }

  dispose(): void {
    this.#gpu?.engine.destroy()
    this.#gpu?.gl.getExtension('WEBGL_lose_context')?.loseContext()
    this.#gpu = null
  }

  #open() {
    const canvas = new OffscreenCanvas(1, 1)
    const gl = createGpuContext(canvas, { preserveDrawingBuffer: true })
    if (!gl) return null
    installPageMedia(() => editorStore.getState().project)
    const engine = new RenderEngine(gl)
    engine.onSourceReady = this.#onSourceReady
    return { canvas, gl, engine }
  }

  #forgetChangedMedia(engine: RenderEngine, assets: PictureRequest['project']['assets']) {
    if (assets === this.#assets) return
    const present = new Set(assets)
    for (const asset of this.#assets) if (!present.has(asset)) engine.evictMedia(asset.id)
    this.#assets = assets
  }
}
