import { bench, describe } from 'vitest'
import { runStepsSync } from '../../base/cooperative-tasks.ts'
import { createLayer, staticProperty } from '../../document/layers/layer-factory.ts'
import type { Composition } from '../../document/records/document-types.ts'
import type { EffectInstance, Layer } from '../../document/records/layer-types.ts'
import { createGpuContext } from '../gpu/gpu-context.ts'
import { flushGpuWork, waitForGpu } from '../gpu/gpu-work.ts'
import { measureFrame } from '../testing/frame-costs.ts'
import { effect } from '../testing/layer-effects.ts'
import { box, inSpace, lensCamera, nested, scene } from '../testing/scene-bench.ts'
import { reachableDocument } from './engine/reachable-document.ts'
import { RenderEngine } from './engine/render-engine.ts'
import { splicedFrameSteps } from './engine/spliced-layers.ts'

const WIDTH = 1920
const HEIGHT = 1080
const size = { width: WIDTH, height: HEIGHT }

/** Shapes all over the frame, each moving and turning in its own way. */
function shapes(count: number): Layer[] {
  return Array.from({ length: count }, (_unused, index) => {
    const at = { x: (index * 397) % 1700, y: (index * 211) % 900 }
    const color = { r: (index % 7) / 7, g: (index % 5) / 5, b: (index % 3) / 3, a: 1 }
    const layer = box(size, { at, size: { x: 160, y: 120 }, color, opacity: 80 })
    const key = (id: string, time: number, value: number) => ({ id, time, value, easing: 'linear' as const })
    const rotation = { value: 0, keyframes: [key('a', 0, 0), key('b', 10, 90 + index)] }
    return { ...layer, transform: { ...layer.transform, rotation } }
  })
}

function texts(comp: Composition, count: number): Layer[] {
  return Array.from({ length: count }, (_unused, index) => {
    const layer = createLayer('text', comp, { defaultTextStyle: { fontSize: 40 } })
    if (layer.props.type === 'text') layer.props.text.content = staticProperty(`Line ${index}`)
    const position = staticProperty({ x: (index * 397) % 1700, y: (index * 211) % 900 })
    return { ...layer, inPoint: 0, outPoint: 10, transform: { ...layer.transform, position } }
  })
}

/** Each level shows the one below, with layers of its own over it. */
function levels(count: number): Composition[] {
  const comps = [scene(WIDTH, HEIGHT, shapes(40))]
  while (comps.length < count) comps.unshift(scene(WIDTH, HEIGHT, [...shapes(40), nested(size, comps[0]!)]))
  return comps
}

function withEffects(layers: Layer[], ...effects: EffectInstance[]): Layer[] {
  return layers.map((layer) => ({ ...layer, effects }))
}

/** Goes across the frame while it turns. */
function moving(layer: Layer, index: number): Layer {
  const key = (id: string, time: number, x: number) => ({
    id,
    time,
    value: { x, y: 50 * index },
    easing: 'linear' as const,
  })
  const position = { value: { x: 0, y: 0 }, keyframes: [key('a', 0, 0), key('b', 10, 1900)] }
  return { ...layer, motionBlur: true, transform: { ...layer.transform, position } }
}

const blurAndShadow = [effect('gaussian-blur', { radius: 20 }), effect('drop-shadow', { distance: 10, softness: 20 })]
const motionBlur = { enabled: true, shutterAngle: 180, shutterPhase: 0, samples: 16 }
const background = box(size, { size: { x: WIDTH, y: HEIGHT }, color: { r: 0.2, g: 0.3, b: 0.4, a: 1 } })
const smallShape = box(size, { size: { x: 60, y: 60 }, color: { r: 0.9, g: 0.7, b: 0.3, a: 1 } })

/** Cards at all depths, turned in all directions, some of them through each other. */
function cards(count: number): Layer[] {
  return shapes(count).map((layer, index) => {
    const z = ((index * 397) % 2000) - 500
    return inSpace(
      { ...layer, transform: { ...layer.transform, scale: staticProperty({ x: 300, y: 300 }) } },
      {
        z,
        yRotation: (index * 37) % 80,
      },
    )
  })
}

const documents: Record<string, Composition[]> = {
  '20 shapes with blur and shadow': [scene(WIDTH, HEIGHT, withEffects(shapes(20), ...blurAndShadow))],
  '20 shapes with motion blur': [scene(WIDTH, HEIGHT, shapes(20).map(moving), { motionBlur })],
  '20 colour-corrected shapes with motion blur': [
    scene(WIDTH, HEIGHT, withEffects(shapes(20), effect('hue-saturation', { hue: 40 })).map(moving), { motionBlur }),
  ],
  '40 copies of a small shape with motion blur': [
    scene(WIDTH, HEIGHT, withEffects([moving(smallShape, 9)], effect('radial-array', { copies: 40, radius: 400 })), {
      motionBlur,
    }),
  ],
  'an adjustment layer over a background': [
    scene(WIDTH, HEIGHT, [
      { ...background, adjustment: true, effects: [effect('hue-saturation', { hue: 40 }), blurAndShadow[0]!] },
      background,
    ]),
  ],
  '200 shapes': [scene(WIDTH, HEIGHT, shapes(200))],
  '200 shapes over a background': [
    scene(WIDTH, HEIGHT, [
      ...shapes(200),
      box(size, { size: { x: WIDTH, y: HEIGHT }, color: { r: 0, g: 0, b: 0, a: 1 } }),
    ]),
  ],
  '100 shapes and 100 texts': [scene(WIDTH, HEIGHT, [...shapes(100), ...texts(scene(WIDTH, HEIGHT, []), 100)])],
  '5 nested levels of 40 shapes': levels(5),
  '30 layers in space': [scene(WIDTH, HEIGHT, cards(30))],
  '30 layers in space with depth of field': [
    scene(WIDTH, HEIGHT, [
      lensCamera(size, { focusDistance: staticProperty(2600), fStop: staticProperty(4) }),
      ...cards(30),
    ]),
  ],
}

const canvas = new OffscreenCanvas(WIDTH, HEIGHT)
const gl = createGpuContext(canvas)!
const engine = new RenderEngine(gl)
let frame = 0

async function drawNext(
  compositions: readonly Composition[],
  scale: number,
  signal = new AbortController().signal,
): Promise<void> {
  const target = { fbo: null, width: WIDTH * scale, height: HEIGHT * scale, flipY: true }
  await engine.render({ comp: compositions[0]!, compositions, assets: [], time: (frame++ % 250) / 25, target, signal })
  flushGpuWork(gl)
}

/** How long a frame goes on when it is stopped on its way: until the engine is free, and until the GPU is. */
async function stopMs(compositions: readonly Composition[]): Promise<{ engine: number; gpu: number }> {
  const stop = new AbortController()
  const frameDone = drawNext(compositions, 1, stop.signal).catch(() => {})
  await new Promise((resolve) => setTimeout(resolve, 10))
  const start = performance.now()
  stop.abort()
  await frameDone
  const engineFree = performance.now()
  await waitForGpu(gl, undefined, true)
  return { engine: engineFree - start, gpu: performance.now() - start }
}

/** What the thread spends on a frame, whatever the GPU takes. */
async function threadMs(compositions: readonly Composition[]): Promise<number> {
  const target = { fbo: null, width: WIDTH, height: HEIGHT, flipY: true }
  let total = 0
  for (let count = 0; count < 10; count++) {
    const start = performance.now()
    await engine.render({ comp: compositions[0]!, compositions, assets: [], time: count / 25, target })
    total += performance.now() - start
    flushGpuWork(gl)
  }
  return total / 10
}

function evaluationMs(compositions: readonly Composition[]): number {
  const comp = compositions[0]!
  const document = reachableDocument(comp, compositions, [])
  const start = performance.now()
  for (let time = 0; time < 2; time += 0.1) {
    runStepsSync(splicedFrameSteps({ comp, time, depth: 0, open: [comp.id], compositions: document.compositions }))
  }
  return (performance.now() - start) / 20
}

const millions = (count: number) => `${(count / 1e6).toFixed(2)} M`

for (const [name, compositions] of Object.entries(documents)) {
  for (let warmUp = 0; warmUp < 5; warmUp++) await drawNext(compositions, 1)
  const costs = await measureFrame(gl, () => drawNext(compositions, 1))
  const thread = await threadMs(compositions)
  const stopped = await stopMs(compositions)
  console.log(
    `${name}: evaluation ${evaluationMs(compositions).toFixed(2)} ms of ${thread.toFixed(2)} ms on the thread, ${costs.passes} passes over ` +
      `${millions(costs.drawnPixels)} pixels, ${millions(costs.copiedPixels)} copied, ${millions(costs.clearedPixels)} ` +
      `cleared, ${costs.allocatedBytes} bytes allocated, ${costs.uploads} uploads, ${costs.readBacks - 1} read-backs, ` +
      `stopped within ${stopped.engine.toFixed(1)} ms, the GPU ${stopped.gpu.toFixed(1)} ms`,
  )
}

// Without a GPU a frame can take a second.
const FEW = { iterations: 5, time: 500, warmupIterations: 1, warmupTime: 0 }

describe.each(Object.entries(documents))('%s', (_name, compositions) => {
  bench('1080p', () => drawNext(compositions, 1), FEW)
  bench('a quarter', () => drawNext(compositions, 0.25), FEW)
})
