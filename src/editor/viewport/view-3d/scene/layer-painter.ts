import { isConnectorOrHull } from '../../../../document/records/value-predicates.ts'
import type { Rect } from '../../../../document/records/value-types.ts'
import { installPageMedia } from '../../../../preview/client/page-media.ts'
import { RenderEngine } from '../../../../render/compositor/engine/render-engine.ts'
import { createGpuContext } from '../../../../render/compositor/gpu/gpu-context.ts'
import { waitForGpu } from '../../../../render/compositor/gpu/gpu-work.ts'
import { editorStore } from '../../../state/editor-store.ts'
import { isolateLayer, type PictureRequest } from './isolated-layer.ts'

const LONGEST_SIDE = 1024

export interface PaintedLayer {
  /** Holds the picture until the next one is painted. */
  source: OffscreenCanvas
  /** Where the layer's content rectangle lies on the source. It may reach beyond it. */
  area: Rect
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
    const { project, layer, time, box } = request
    this.#forgetChangedMedia(engine, project.assets)
    const comp = isolateLayer(request)
    const scale = Math.min(1, LONGEST_SIDE / Math.max(comp.width, comp.height))
    const width = Math.max(1, Math.round(comp.width * scale))
    const height = Math.max(1, Math.round(comp.height * scale))
    if (canvas.width !== width) canvas.width = width
    if (canvas.height !== height) canvas.height = height
    await engine.render({
      comp,
      time,
      target: { fbo: null, width, height, flipY: true },
      assets: project.assets,
      compositions: project.compositions.map((each) => (each.id === comp.id ? comp : each)),
      hasTransparentBackground: true,
      flowCacheOnly: true,
      signal,
    })
    // Copying it sooner would hold the page until it is drawn.
    await waitForGpu(gl, signal, true)
    const { center, size } = box
    const corner = isConnectorOrHull(layer) ? { x: center.x - size.x / 2, y: center.y - size.y / 2 } : { x: 0, y: 0 }
    const [across, down] = [width / comp.width, height / comp.height]
    return {
      source: canvas,
      area: { x: corner.x * across, y: corner.y * down, w: size.x * across, h: size.y * down },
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
