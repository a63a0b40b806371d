import { afterEach, describe, expect, it, vi } from 'vitest'
import { bytesAt, passBench, picture, pixelAt } from '../testing/pass-bench.ts'
import { GpuMemoryError } from './gpu-memory-error.ts'
import {
  beginDeferredAllocations,
  countDrawnPixels,
  flushGpuWork,
  gpuWork,
  onGpuMemoryPressure,
  waitForGpu,
} from './gpu-work.ts'
import { FROM_LOCAL_GLSL, TO_LOCAL_GLSL, UBLOCK_PRELUDE_GLSL } from './pass-glsl.ts'
import { ProgramCache } from './program-cache.ts'
import { RenderTargetPool } from './render-target-pool.ts'
import { createRenderTarget } from './render-target.ts'
import { trackedPools } from './target-pool-registry.ts'
import { evictRetainedTextures, LONGEST_REST } from './texture-retention.ts'

const { gl, pass, read, run, upload } = passBench()
const HEAD = `#version 300 es
${UBLOCK_PRELUDE_GLSL}
uniform sampler2D uTex0;
out vec4 outColor;
`
const FILL = `${HEAD}void main() { outColor = U_COLOR1; }`
const COPY = `${HEAD}void main() { outColor = texelFetch(uTex0, ivec2(gl_FragCoord.xy), 0); }`
const none = new Float32Array(32)
const red = new Float32Array(32).fill(1, 12, 13).fill(1, 15, 16)

afterEach(() => vi.restoreAllMocks())

describe('a pass', () => {
  it('reads its inputs and uniforms pixel by pixel, in bytes and in floats', () => {
    const image = picture(3, 2, (x, y) => [x / 2, y, 0.2, 1])
    expect(bytesAt(run({ glsl: COPY, inputs: [image] }), 1, 1)).toEqual([128, 255, 51, 255])
    const bright = run({ glsl: FILL, width: 1, height: 1, format: 'rgba32f', uniforms: { 12: 4.5, 13: -1, 15: 1 } })
    expect(pixelAt(bright, 0, 0)).toEqual([4.5, -1, 0, 1])
  })

  it('maps positions to layer pixels and back', () => {
    const glsl = `${HEAD}${TO_LOCAL_GLSL}${FROM_LOCAL_GLSL}
      void main() { outColor = vec4(toLocal(vec2(1, 2)), fromLocal(toLocal(vec2(1, 2)))); }`
    const size = { width: 1, height: 1, format: 'rgba32f' } as const
    const mapped = run({ glsl, ...size, uniforms: { 0: 2, 1: 1, 2: 0, 3: 3, 4: 10, 5: 20 } })
    expect(pixelAt(mapped, 0, 0)).toEqual([12, 27, 1, 2])
    expect(pixelAt(run({ glsl, ...size }), 0, 0)).toEqual([0, 0, -1e6, -1e6])
  })

  it('draws only its region, and tells where the target is covered', () => {
    const target = createRenderTarget(gl, 4, 4)
    pass(target, FILL, FILL, red, [], { region: { x: 1, y: 2, w: 2, h: 9 } })
    expect(target.drawn).toEqual({ x: 1, y: 2, w: 2, h: 2 })
    const image = read(target)
    expect([bytesAt(image, 1, 1), bytesAt(image, 1, 2)]).toEqual([
      [0, 0, 0, 0],
      [255, 0, 0, 255],
    ])
  })
})

it('compiles one program a key and reports what the compiler says', () => {
  const programs = new ProgramCache(gl)
  expect(programs.get('a', FILL)).toBe(programs.get('a', COPY))
  expect(() => programs.get('b', `${HEAD}void main() { outColor = nothing; }`)).toThrow(
    /^Shader compile failed: .*nothing/,
  )
  expect(programs.get('b', FILL).uBlock).toBeTruthy()
  programs.destroy()
})

describe('a pool', () => {
  it('hands out transparent targets, the last released first', () => {
    const pool = new RenderTargetPool(gl)
    pool.setSize(4, 4)
    const [first, second] = [pool.acquire(), pool.acquire()]
    pass(second, FILL, FILL, red, [])
    pool.release(first)
    pool.release(second)
    pool.release(second)
    const again = pool.acquire()
    expect(again).toBe(second)
    expect(again.drawn).toBeNull()
    pass(again, FILL, FILL, red, [], { region: { x: 0, y: 0, w: 1, h: 1 } })
    const image = read(again)
    expect([bytesAt(image, 0, 0), bytesAt(image, 1, 0), bytesAt(image, 3, 3)]).toEqual([
      [255, 0, 0, 255],
      [0, 0, 0, 0],
      [0, 0, 0, 0],
    ])
    expect(pool.usedCount).toBe(1)
    pool.setSize(4, 4)
    expect(pool.allocatedBytes).toBe(128)
    pool.setSize(2, 2)
    expect(pool.allocatedBytes).toBe(0)
  })

  it('keeps at most 64 MiB free in a context, the earliest pools giving first, but all that recent frames used', () => {
    const pools = [0, 1, 2].map(() => {
      const pool = new RenderTargetPool(gl)
      pool.setSize(1619, 1619) // about 10 MiB a target
      for (let count = 0; count < 4; count++) pool.acquire()
      return pool
    })
    for (const pool of pools) pool.releaseAll()
    expect(pools.map((pool) => pool.freeBytes / pool.targetBytes)).toEqual([4, 4, 4])
    for (let frame = 0; frame < 3; frame++) evictRetainedTextures(gl)
    pools[2]!.releaseAll()
    expect(pools.map((pool) => pool.freeBytes / pool.targetBytes)).toEqual([0, 2, 4])
    expect(trackedPools(gl).has(pools[0]!)).toBe(false)
    for (const pool of pools) pool.destroy()
  })

  it('keeps no target that very many frames did not need', () => {
    const pool = new RenderTargetPool(gl)
    pool.setSize(4, 4)
    for (let count = 0; count < 3; count++) pool.acquire()
    pool.releaseAll()
    for (let frame = 0; frame < LONGEST_REST; frame++) evictRetainedTextures(gl)
    expect(pool.freeBytes).toBe(192)
    evictRetainedTextures(gl)
    pool.acquire()
    pool.releaseAll()
    expect(pool.freeBytes).toBe(64)
    pool.destroy()
  })
})

describe('an allocation', () => {
  function failOnce(times: number) {
    let left = times
    vi.spyOn(gl, 'getError').mockImplementation(() => (left-- > 0 ? gl.OUT_OF_MEMORY : gl.NO_ERROR))
  }

  it('is tried again after others gave back memory', () => {
    const asked: number[] = []
    const unregister = onGpuMemoryPressure('test', (bytes) => asked.push(bytes))
    failOnce(1)
    createRenderTarget(gl, 8, 8).delete()
    expect(asked).toEqual([256, 2 ** 53 - 1])
    unregister()
  })

  it('fails with a sentence when that did not help', () => {
    failOnce(9)
    expect(() => createRenderTarget(gl, 8, 8)).toThrow(new GpuMemoryError('GPU render-target allocation failed.'))
  })
})

describe('waiting for the GPU', () => {
  it('only happens when much is pending, and leaves the GPU the newest work meanwhile', async () => {
    const close = beginDeferredAllocations(gl)
    const work = gpuWork(gl)
    Object.assign(work, { bytes: 0, pixels: 0, passes: 0, pixelLimit: 32 * 1024 * 1024 })
    expect(waitForGpu(gl, undefined)).toBeUndefined()
    const draw = () => countDrawnPixels(gl, 8192, 8192)
    draw()
    await waitForGpu(gl, undefined)
    expect(work.pixels).toBe(0)
    draw()
    await waitForGpu(gl, undefined)
    expect([work.waiting, work.handedOver]).toEqual([0, expect.anything()])
    await waitForGpu(gl, undefined, true)
    expect(work.handedOver).toBeNull()
    close()
  })

  it('is not upset by an upload or another wait that comes in between', async () => {
    const first = waitForGpu(gl, undefined, true)
    flushGpuWork(gl)
    const waits = [first!, waitForGpu(gl, undefined, true)!, waitForGpu(gl, undefined, true)!]
    await expect(Promise.all(waits)).resolves.toHaveLength(3)
  })

  it('ends at once when it is aborted', async () => {
    const abort = new AbortController()
    const wait = waitForGpu(gl, abort.signal, true)
    abort.abort(new Error('newer frame'))
    await expect(wait).rejects.toThrow('newer frame')
    expect(gpuWork(gl).waiting).toBe(0)
  })
})

it('reads a picture back as it was uploaded', () => {
  const target = upload(
    picture(2, 1, (x) => [x, 0.5, 0, 0.25]),
    'rgba16f',
  )
  pass(target, COPY, COPY, none, [], { region: null })
  expect(pixelAt(read(target), 1, 0)).toEqual([1, 0.5, 0, 0.25])
  target.delete()
})
