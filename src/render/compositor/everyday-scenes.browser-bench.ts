import { bench, describe } from 'vitest'
import { createGpuContext } from '../gpu/gpu-context.ts'
import { flushGpuWork } from '../gpu/gpu-work.ts'
import { EVERYDAY_SCENES } from '../testing/everyday-scenes.ts'
import { measureFrame } from '../testing/frame-costs.ts'
import { RenderEngine } from './engine/render-engine.ts'

const target = { fbo: null, width: 1920, height: 1080, flipY: true }
const gl = createGpuContext(new OffscreenCanvas(target.width, target.height))!
const engine = new RenderEngine(gl)
const { signal } = new AbortController()
// Without a GPU a frame can take a second.
const FEW = { iterations: 5, time: 500, warmupIterations: 1, warmupTime: 0 }

for (const [name, create] of Object.entries(EVERYDAY_SCENES)) {
  const { compositions, assets = [] } = await create()
  let frame = 0
  /** Goes round the last second of the film. */
  const drawNext = async () => {
    const time = 2 + (frame++ % 30) / 30
    await engine.render({ comp: compositions[0]!, compositions, assets, time, target, mode: 'export', signal })
    flushGpuWork(gl)
  }
  for (let warmUp = 0; warmUp < 3; warmUp++) await drawNext()
  const { passes, drawnPixels } = await measureFrame(gl, drawNext)
  console.log(`${name}: ${passes} passes over ${(drawnPixels / 1e6).toFixed(1)} million pixels`)
  describe(`a frame of ${name}`, () => {
    bench('1080p', drawNext, FEW)
  })
}
