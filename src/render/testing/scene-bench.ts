import { runStepsSync, type Steps } from '../../base/cooperative-tasks.ts'
import { defaultCameraZoom } from '../../document/geometry/camera-projection.ts'
import { createComposition, createLayer, staticProperty } from '../../document/layers/layer-factory.ts'
import type { Composition, Asset } from '../../document/records/document-types.ts'
import type { CameraProps, Layer } from '../../document/records/layer-types.ts'
import type { Color, Vec2, PropertyValue } from '../../document/records/value-types.ts'
import { setUpFrame } from '../compositor/engine/create-engine-context.ts'
import type { EngineContext } from '../compositor/engine/engine-context.ts'
import { evaluatedIn } from '../compositor/engine/evaluation-steps.ts'
import { reachableDocument } from '../compositor/engine/reachable-document.ts'
import { RenderEngine, type RenderJob } from '../compositor/engine/render-engine.ts'
import type { RenderTarget } from '../gpu/gpu-types.ts'
import { passBench, type Picture } from './pass-bench.ts'

// Small compositions, drawn whole, for tests that compare pixels.

const CLEAR: Color = { r: 0, g: 0, b: 0, a: 0 }

/** Transparent behind its layers, index 0 on top. */
export function scene(width: number, height: number, layers: Layer[], changes: Partial<Composition> = {}): Composition {
  return { ...createComposition({ width, height, fps: 25, duration: 10 }), bgColor: CLEAR, layers, ...changes }
}

export interface BoxOptions extends Partial<Layer> {
  /** Of the top left corner. */
  at?: Vec2
  size: Vec2
  color: Color
  /** Percent. */
  opacity?: number
}

/** A plain rectangle. */
export function box(comp: Pick<Composition, 'width' | 'height'>, options: BoxOptions): Layer {
  const { at = { x: 0, y: 0 }, size, color, opacity = 100, ...changes } = options
  const layer = createLayer('shape', { ...createComposition(), ...comp }, { shapeKind: 'rectangle', shapeSize: size })
  if (layer.props.type !== 'shape') throw new TypeError(layer.type)
  const shape = { ...layer.props.shape, fill: staticProperty(color), strokeWidth: staticProperty(0) }
  const position = { x: at.x + size.x / 2, y: at.y + size.y / 2 }
  const transform = { ...layer.transform, position: staticProperty(position), opacity: staticProperty(opacity) }
  return { ...layer, inPoint: 0, outPoint: 10, transform, props: { type: 'shape', shape }, ...changes }
}

/** A layer that shows a composition, in the middle of another. */
export function nested(comp: Pick<Composition, 'width' | 'height'>, child: Composition, changes: Partial<Layer> = {}) {
  return { ...centered('precomp', comp, { compId: child.id }), ...changes }
}

/** A layer of any type that lasts as long as scenes do, in the middle of the composition. */
export function centered(
  type: Layer['type'],
  comp: Pick<Composition, 'width' | 'height'>,
  options: Parameters<typeof createLayer>[2] = {},
): Layer {
  const layer = createLayer(type, { ...createComposition(), ...comp }, options)
  return transformed(
    { ...layer, inPoint: 0, outPoint: 10 },
    { position: staticProperty({ x: comp.width / 2, y: comp.height / 2 }) },
  )
}

export function transformed(layer: Layer, changes: Partial<Layer['transform']>): Layer {
  return { ...layer, transform: { ...layer.transform, ...changes } }
}

/** Goes evenly from one value to another. */
export function ramp<Value extends PropertyValue>(from: Value, to: Value, duration: number, start = 0) {
  const key = (id: string, time: number, value: Value) => ({ id, time, value, easing: 'linear' as const })
  return { value: from, keyframes: [key('from', start, from), key('to', start + duration, to)] }
}

export function textLayer(comp: Pick<Composition, 'width' | 'height'>, content: string, fontSize: number): Layer {
  const layer = centered('text', comp, { defaultTextStyle: { fontSize }, defaultFill: { r: 1, g: 1, b: 1, a: 1 } })
  if (layer.props.type === 'text') layer.props.text.content = staticProperty(content)
  return layer
}

/** A PNG file with what `paint` draws. */
export async function paintedImage(
  id: string,
  { width, height }: Pick<Composition, 'width' | 'height'>,
  paint: (context: OffscreenCanvasRenderingContext2D) => void,
): Promise<Asset> {
  const canvas = new OffscreenCanvas(width, height)
  paint(canvas.getContext('2d', { willReadFrequently: true })!)
  return { id, name: id, type: 'image', width, height, objectUrl: URL.createObjectURL(await canvas.convertToBlob()) }
}

export interface PlaceInSpace {
  z?: number
  yRotation?: number
}

/** The layer in space, with its middle where it was. */
export function inSpace(layer: Layer, { z = 0, yRotation = 0 }: PlaceInSpace): Layer {
  const { x, y } = layer.transform.position.value
  const transform = { ...layer.transform, position: staticProperty({ x, y, z }), yRotation: staticProperty(yRotation) }
  return { ...layer, threeD: true, transform }
}

/** A camera where the composition's own one stands, with depth of field. */
export function lensCamera(comp: Pick<Composition, 'width' | 'height'>, changes: Partial<CameraProps> = {}): Layer {
  const layer = createLayer('camera', { ...createComposition(), ...comp })
  if (layer.props.type !== 'camera') throw new TypeError(layer.type)
  const zoom = defaultCameraZoom(comp.width)
  const camera = { ...layer.props.camera, depthOfField: true, zoom: staticProperty(zoom), ...changes }
  const position = staticProperty({ x: comp.width / 2, y: comp.height / 2, z: -zoom })
  const transform = { ...layer.transform, position }
  return { ...layer, inPoint: 0, outPoint: 10, transform, props: { type: 'camera', camera } }
}

let shared: { gl: WebGL2RenderingContext; engine: RenderEngine } | undefined

/** The engine of this thread. Another context, after the first one was lost, needs another engine. */
export function sharedEngine(gl: WebGL2RenderingContext): RenderEngine {
  if (shared?.gl !== gl) shared = { gl, engine: new RenderEngine(gl) }
  return shared.engine
}

/** Draws a frame, by default at the composition's own size and at time 0. The picture is premultiplied. */
export async function renderScene(
  comp: Composition,
  job: Partial<RenderJob> & { width?: number; height?: number } = {},
): Promise<Picture> {
  const bench = passBench()
  const engine = sharedEngine(bench.gl)
  const { width = comp.width, height = comp.height, ...rest } = job
  const surface = bench.target(width, height)
  try {
    await engine.render({ comp, time: 0, assets: [], target: { fbo: surface.fbo, width, height }, ...rest })
    return bench.read(surface)
  } finally {
    surface.delete()
  }
}

/**
 * Frames of one size, below each other in one picture. The GPU, which other tests use meanwhile, is waited for only
 * once.
 */
export async function renderStrip(
  jobs: readonly (Pick<RenderJob, 'comp' | 'time'> & Partial<RenderJob>)[],
  { width, height }: Pick<Composition, 'width' | 'height'>,
): Promise<Picture> {
  const { gl, target, read } = passBench()
  const engine = sharedEngine(gl)
  const [surface, strip] = [target(width, height), target(width, height * jobs.length)]
  try {
    for (const [index, job] of jobs.entries()) {
      await engine.render({ assets: [], target: { fbo: surface.fbo, width, height }, ...job })
      const top = index * height
      gl.bindFramebuffer(gl.READ_FRAMEBUFFER, surface.fbo)
      gl.bindFramebuffer(gl.DRAW_FRAMEBUFFER, strip.fbo)
      gl.blitFramebuffer(0, 0, width, height, 0, top, width, top + height, gl.COLOR_BUFFER_BIT, gl.NEAREST)
    }
    return read(strip)
  } finally {
    surface.delete()
    strip.delete()
  }
}

/** The steps that draw a frame, for tests that stop them or look at the picture before it is presented. */
export function frameSteps(
  engine: EngineContext,
  comp: Composition,
  { compositions = [comp], time = 0 }: { compositions?: readonly Composition[]; time?: number } = {},
): Steps<RenderTarget> {
  const document = reachableDocument(comp, compositions, [])
  const { width, height } = comp
  setUpFrame(engine, { comp, document, width, height, mode: 'scrub', isColorManaged: false })
  return evaluatedIn({ compositions, assets: [] }, engine.parts.compositing.composite(comp, time))
}

/** The picture in straight alpha. */
export function drawFrame(...frame: Parameters<typeof frameSteps>): Picture {
  const target = runStepsSync(frameSteps(...frame))
  const image = passBench().read(target)
  frame[0].targets.release(target)
  return image
}
