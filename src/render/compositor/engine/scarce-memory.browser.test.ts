import { afterEach, expect, it } from 'vitest'
import { createGpuContext } from '../../gpu/gpu-context.ts'
import { GpuMemoryError } from '../../gpu/gpu-memory-error.ts'
import { readPixels } from '../../gpu/read-pixels.ts'
import { createFrameTarget, createRenderTarget } from '../../gpu/render-target.ts'
import { effect } from '../../testing/layer-effects.ts'
import { box, scene } from '../../testing/scene-bench.ts'
import { RenderEngine } from './render-engine.ts'

const size = { width: 32, height: 32 }
const blurred = (x: number) =>
  box(size, {
    at: { x, y: 4 },
    size: { x: 12, y: 20 },
    color: { r: 1, g: 0.5, b: 0, a: 1 },
    effects: [effect('gaussian-blur', { radius: 3 })],
  })
const comp = scene(32, 32, [blurred(2), blurred(18)])

const contexts: WebGL2RenderingContext[] = []
afterEach(() => {
  for (const gl of contexts.splice(0)) gl.getExtension('WEBGL_lose_context')!.loseContext()
})

/** A context with too little memory for some of its targets, which are told by their number. */
function createScarceContext(isFailing: (allocation: number) => boolean) {
  const gl = createGpuContext(new OffscreenCanvas(1, 1))!
  contexts.push(gl)
  const asked = { allocations: 0, answers: 0 }
  let isOutOfMemory = false
  const texImage2D = gl.texImage2D.bind(gl) as (...args: unknown[]) => void
  const getError = gl.getError.bind(gl)
  const checkFramebufferStatus = gl.checkFramebufferStatus.bind(gl)
  Object.assign(gl, {
    texImage2D(...args: unknown[]) {
      if (args.at(-1) === null && isFailing(++asked.allocations)) isOutOfMemory = true
      else texImage2D(...args)
    },
    getError() {
      asked.answers++
      if (!isOutOfMemory) return getError()
      isOutOfMemory = false
      return gl.OUT_OF_MEMORY
    },
    checkFramebufferStatus(target: number) {
      asked.answers++
      return checkFramebufferStatus(target)
    },
  })
  return { gl, asked }
}

/** Draws frames into targets of their own, as the preview does. */
async function drawFrames(gl: WebGL2RenderingContext, count: number): Promise<Uint8Array[]> {
  const engine = new RenderEngine(gl)
  const frames = []
  for (let frame = 0; frame < count; frame++) {
    const target = createFrameTarget(gl, 32, 32)
    await engine.render({ comp, time: 0, assets: [], target: { fbo: target.fbo, ...size } })
    frames.push(readPixels(gl, target, { x: 0, y: 0, w: 32, h: 32 }))
  }
  engine.destroy()
  return frames
}

it('asks the GPU once a frame whether there was room, and draws what there was none for again', async () => {
  const plenty = createScarceContext(() => false)
  const [expected, ...others] = await drawFrames(plenty.gl, 3)
  const { allocations, answers } = plenty.asked
  expect([others, answers]).toEqual([[expected, expected], 3])
  expect(allocations).toBeGreaterThan(6)
  for (let failing = 1; failing <= allocations; failing++) {
    const { gl } = createScarceContext((allocation) => allocation === failing)
    expect(await drawFrames(gl, 3), `without target ${failing}`).toEqual([expected, expected, expected])
    contexts.pop()!.getExtension('WEBGL_lose_context')!.loseContext()
  }
})

it('fails with a sentence when no memory can be freed', async () => {
  const { gl } = createScarceContext((allocation) => allocation > 4)
  await expect(drawFrames(gl, 1)).rejects.toThrow(new GpuMemoryError('GPU render-target allocation failed.'))
  expect(() => createRenderTarget(gl, 8, 8)).toThrow(GpuMemoryError)
})
