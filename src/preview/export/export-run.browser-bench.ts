import { bench, describe } from 'vitest'
import { createProject } from '../../document/layers/layer-factory.ts'
import type { Composition } from '../../document/records/document-types.ts'
import type { Layer } from '../../document/records/layer-types.ts'
import { RenderEngine } from '../../render/compositor/engine/render-engine.ts'
import { createGpuContext } from '../../render/gpu/gpu-context.ts'
import { waitForGpu } from '../../render/gpu/gpu-work.ts'
import { box, scene } from '../../render/testing/scene-bench.ts'
import { runExport, type ExportJob } from './export-run.ts'

// How much longer a render takes than drawing its frames: what is left is encoding, and nothing may wait for the display.

const FRAMES = 30
const FPS = 30

/** Boxes that go across the frame. */
function movingBoxes(width: number, height: number, count: number): Layer[] {
  return Array.from({ length: count }, (_unused, index) => {
    const y = (index * height) / count
    const color = { r: (index % 7) / 7, g: (index % 5) / 5, b: 0.5, a: 1 }
    const layer = box({ width, height }, { size: { x: width / 8, y: height / 8 }, color, opacity: 80 })
    const key = (id: string, time: number, x: number) => ({ id, time, value: { x, y }, easing: 'linear' as const })
    const position = { value: { x: 0, y }, keyframes: [key('a', 0, 0), key('b', 1, width)] }
    return { ...layer, transform: { ...layer.transform, position } }
  })
}

function createComp(width: number, height: number, layers: number): Composition {
  const bgColor = { r: 0.1, g: 0.1, b: 0.2, a: 1 }
  return scene(width, height, movingBoxes(width, height, layers), { bgColor, fps: FPS, duration: FRAMES / FPS })
}

async function drawAll(comp: Composition) {
  const { width, height } = comp
  const gl = createGpuContext(new OffscreenCanvas(width, height))!
  const engine = new RenderEngine(gl)
  for (let frame = 0; frame < FRAMES; frame++) {
    const target = { fbo: null, width, height, flipY: true }
    await engine.render({ comp, time: frame / FPS, assets: [], target, mode: 'export' })
    await waitForGpu(gl, undefined, true)
  }
  engine.destroy()
  gl.getExtension('WEBGL_lose_context')?.loseContext()
}

async function exportAll(comp: Composition, format: ExportJob['format']) {
  HTMLAnchorElement.prototype.click = () => {}
  const { width, height } = comp
  const job: ExportJob = {
    ...{ comp, width, height, format, fps: FPS, mode: 'video', baseName: 'film', metadata: {}, guides: null },
    project: { ...createProject(), compositions: [comp] },
    range: { start: 0, end: comp.duration },
    location: { dirPath: null, pageFolder: null },
    disableEffects: false,
    cache: () => null,
    ...{ videoBitrateMbps: 8, audioBitrateKbps: 192, jpegQuality: 92 },
  }
  await runExport(job, { progress: () => {}, status: () => {}, showFrame: () => {} }, new AbortController().signal)
}

const once = { iterations: 3, time: 0, warmupIterations: 1, warmupTime: 0 }

for (const [width, height, layers] of [
  [320, 180, 4],
  [1280, 720, 40],
  [1920, 1080, 120],
] as const) {
  describe(`${FRAMES} frames of ${width} × ${height} with ${layers} layers`, () => {
    const comp = createComp(width, height, layers)
    bench('drawn', () => drawAll(comp), once)
    bench('rendered as MP4', () => exportAll(comp, 'mp4'), once)
    bench('rendered as JPG sequence', () => exportAll(comp, 'jpg'), once)
  })
}
