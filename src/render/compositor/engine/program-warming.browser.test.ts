import { afterEach, describe, expect, it, vi } from 'vitest'
import { effectPrograms } from '../../effects/effect-programs.ts'
import { createGpuContext } from '../../gpu/gpu-context.ts'
import { ProgramCache } from '../../gpu/program-cache.ts'
import { effect } from '../../testing/layer-effects.ts'
import { box, scene } from '../../testing/scene-bench.ts'
import { RenderEngine } from './render-engine.ts'

const SIZE = { width: 32, height: 32 }
const RED = { r: 1, g: 0, b: 0, a: 1 }

afterEach(() => vi.restoreAllMocks())

describe('programs of effects', () => {
  const gl = createGpuContext(new OffscreenCanvas(32, 32))!
  const compiled: string[] = []
  const shaderSource = gl.shaderSource.bind(gl)
  gl.shaderSource = (shader, source) => {
    compiled.push(source)
    shaderSource(shader, source)
  }
  const engine = new RenderEngine(gl)
  const target = { fbo: null, ...SIZE }

  it.each([
    ['glow', {}],
    ['distance-to-edge', {}],
    ['lens-blur', { radius: 5 }],
    ['vignette', {}],
    ['linear-wipe', { completion: 50 }],
    ['turing-pattern', { iterations: 1 }],
  ])('are compiled before playback comes to the layer: %s', async (effectId, params) => {
    // The layer shows from 5 seconds on. Without its effect, everything else that it needs gets compiled.
    const layer = { ...box(SIZE, { size: { x: 20, y: 20 }, color: RED }), inPoint: 5 }
    const comps = [[effect('drop-shadow')], [effect(effectId, params)]].map((effects) =>
      scene(32, 32, [{ ...layer, effects }]),
    )
    await engine.render({ comp: comps[0]!, time: 6, target, assets: [] })
    await engine.render({ comp: comps[1]!, time: 0, target, assets: [] })
    const needed = effectPrograms(effectId, false).map(({ glsl }) => glsl)
    await vi.waitFor(() => expect(compiled).toEqual(expect.arrayContaining(needed)))
    const count = compiled.length
    await engine.render({ comp: comps[1]!, time: 6, target, assets: [] })
    expect(compiled.slice(count).map((source) => source.slice(-200))).toEqual([])
  })
})

describe('a driver that compiles while it draws', () => {
  const COMPLETION_STATUS = 0x91b1
  const source = '#version 300 es\nprecision highp float;\nout vec4 c;\nvoid main() { c = vec4(1.0); }'

  function slowDriver() {
    const gl = createGpuContext(new OffscreenCanvas(1, 1))!
    const state = { isFinished: false }
    const read = gl.getProgramParameter.bind(gl)
    vi.spyOn(gl, 'getExtension').mockReturnValue({ COMPLETION_STATUS_KHR: COMPLETION_STATUS } as never)
    vi.spyOn(gl, 'getProgramParameter').mockImplementation((program, name) =>
      name === COMPLETION_STATUS ? state.isFinished : (read(program, name) as unknown),
    )
    return { programs: new ProgramCache(gl), state }
  }

  it('is waited for by frames that can pause', async () => {
    const { programs, state } = slowDriver()
    programs.prepare('a', source)
    expect([programs.isCompiling('a'), [...programs.ready('a')].length]).toEqual([true, 1])
    let hasWaited = false
    const wait = programs.waitForAwaited()!.then(() => (hasWaited = true))
    await new Promise((resolve) => setTimeout(resolve, 20))
    expect(hasWaited).toBe(false)
    state.isFinished = true
    await wait
    expect([programs.waitForAwaited(), [...programs.ready('a')].length]).toEqual([undefined, 0])
  })

  it('gives programs at once to those that cannot', () => {
    const { programs } = slowDriver()
    programs.prepare('a', source)
    expect(programs.get('a', source).program).toBeTruthy()
    expect(programs.isCompiling('a')).toBe(false)
    programs.prepare('b', 'nonsense')
    expect(() => programs.get('b', source)).toThrow(/^Shader compile failed: /)
  })
})
