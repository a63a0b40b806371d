import { describe, expect, it, vi } from 'vitest'
import { visitParticles } from './particle-states.ts'
import { particleStatus, setParticleStatuses } from './particle-statuses.ts'
import { type EmitterSource, type ParticleSimulationRequest, ParticleWaitError } from './particle-types.ts'
import { ParticleSimulationCache } from './simulation-cache.ts'

const point = { x: 0, y: 0, tx: 1, ty: 0, color: { r: 1, g: 1, b: 1, a: 1 } }

function request(changes: Partial<ParticleSimulationRequest> = {}): ParticleSimulationRequest {
  const { params = { rate: 10 } } = changes
  const sample = (): EmitterSource => ({ params, pointAt: () => point })
  const settings = { fps: 10, duration: 1, width: 100, height: 100, inPoint: 0, outPoint: 1, hasAnimatedRate: false }
  return { ...settings, sample, ...changes, params }
}

/** Patient with machines that do much else. */
const settled = (check: () => void) => vi.waitFor(check)
const user = () => ({ onSettled: vi.fn<() => void>() })

describe('the particles of an emitter', () => {
  it('are calculated in the background, once', async () => {
    const cache = new ParticleSimulationCache()
    const [asking, other] = [user(), user()]
    expect(cache.get('a', 'one', request(), 0, asking)).toBeNull()
    expect(particleStatus('a')).toEqual({ state: 'calculating', progress: 0, count: 0, limited: false })
    await settled(() => expect(asking.onSettled).toHaveBeenCalledOnce())
    const result = cache.get('a', 'one', request(), 0, other)
    expect(result?.count).toBe(10)
    expect(particleStatus('a')).toEqual({ state: 'ready', progress: 1, count: 10, limited: false })
    expect(cache.get('a', 'one', request(), 0, asking)).toBe(result)
    cache.release(asking)
    expect(cache.get('a', 'one', request(), 0, other)).toBe(result)
    cache.release(other)
    expect(particleStatus('a')).toBeUndefined()
  })

  it('are calculated anew when what they depend on changes, and the earlier ones given up', async () => {
    const cache = new ParticleSimulationCache()
    const asking = user()
    const plain = request().sample
    const before = vi.fn<typeof plain>(plain)
    cache.get('b', 'one', request({ sample: before }), 0, asking)
    cache.get('b', 'two', request({ params: { rate: 20 } }), 0, asking)
    await settled(() => expect(particleStatus('b')?.count).toBe(20))
    expect(before).not.toHaveBeenCalled()
    cache.release(asking)
  })

  it('wait for audio that is still being analysed', async () => {
    const cache = new ParticleSimulationCache()
    const asking = user()
    let isWaiting = true
    const sample = () => {
      if (isWaiting) throw new ParticleWaitError()
      return request().sample(0, true)
    }
    cache.get('c', 'one', request({ sample }), 0, asking)
    await settled(() => expect(particleStatus('c')?.state).toBe('waiting'))
    isWaiting = false
    await settled(() => expect(particleStatus('c')).toMatchObject({ state: 'ready', count: 10 }))
    cache.release(asking)
  })

  it('say what went wrong', async () => {
    const cache = new ParticleSimulationCache()
    const asking = user()
    const sample = () => {
      throw new RangeError('No such path')
    }
    cache.get('d', 'one', request({ sample }), 0, asking)
    await settled(() => expect(asking.onSettled).toHaveBeenCalled())
    expect(() => cache.get('d', 'one', request({ sample }), 0, asking)).toThrow('No such path')
    setParticleStatuses([['d', { state: 'ready', progress: 1, count: 3, limited: false }]])
    expect(particleStatus('d')?.count).toBe(3)
    setParticleStatuses([])
    expect(particleStatus('d')?.error).toBe('No such path')
    cache.release(asking)
  })

  it('share a limited memory: what nobody looks at makes room', async () => {
    let now = 0
    const cache = new ParticleSimulationCache(() => now)
    const asking = user()
    // 200,000 particles at once in the end, of which a few are there at the beginning.
    const crowd = { rate: 2000, lifetime: 3000, lifeVariation: 0, maxParticles: 200_000 }
    const large = request({ duration: 1000, outPoint: 1000, params: crowd })
    const emitters = Array.from({ length: 7 }, (_unused, index) => `large${index}`)
    for (const key of emitters) cache.get(key, 'one', large, 0, asking)
    await settled(() => expect(asking.onSettled).toHaveBeenCalledTimes(7))
    for (const key of emitters) expect(cache.get(key, 'one', large, 0, asking)?.count).toBeGreaterThan(0)
    const another = () => cache.get('another', 'one', large, 0, asking)
    another()
    await settled(() => expect(asking.onSettled).toHaveBeenCalledTimes(8))
    expect(another).toThrow('Particle cache memory limit reached. Reduce particle budgets or lifetimes.')
    expect(particleStatus('another')).toMatchObject({ state: 'error', limited: true })
    now = 9_000
    cache.get('large0', 'one', large, 0, asking)
    now = 11_000
    expect(another()).toBeNull()
    expect([particleStatus('large0')?.state, particleStatus('large1')]).toEqual(['ready', undefined])
    cache.release(asking)
  })

  it('of a long film are soon there wherever it is looked at', async () => {
    const cache = new ParticleSimulationCache()
    const asking = user()
    const snow = request({
      fps: 30,
      duration: 600,
      outPoint: 600,
      params: { rate: 600, lifetime: 300, lifeVariation: 0 },
    })
    const aliveAt = (frame: number) => {
      const stretch = cache.get('snow', 'one', snow, frame, asking)
      let count = 0
      if (stretch) visitParticles(stretch, frame, false, () => count++)
      return stretch && count
    }
    expect(aliveAt(0)).toBeNull()
    await settled(() => expect(aliveAt(0)).toBe(20))
    expect(aliveAt(15_000)).toBeNull()
    expect(particleStatus('snow')?.state).toBe('calculating')
    await settled(() => expect(aliveAt(15_000)).toBe(6000))
    // Playback goes on without a gap.
    for (let frame = 15_001; frame < 15_050; frame++) expect(aliveAt(frame)).toBe(6000)
    await settled(() =>
      expect(particleStatus('snow')).toMatchObject({ state: 'ready', count: 360_000, limited: false }),
    )
    cache.release(asking)
  })

  it('are as many for each of several equal emitters with a keyed rate', async () => {
    const cache = new ParticleSimulationCache()
    const asking = user()
    const keyed = request({ duration: 10, params: { rate: 300, lifetime: 90 }, hasAnimatedRate: true })
    const emitters = ['f', 'g', 'h', 'i', 'j']
    for (const key of emitters) cache.get(key, 'one', keyed, 0, asking)
    await settled(() => expect(asking.onSettled).toHaveBeenCalledTimes(5))
    expect(emitters.map((key) => cache.get(key, 'one', keyed, 0, asking)?.count)).toEqual([300, 300, 300, 300, 300])
    cache.release(asking)
  })

  it('get the room that their rate may need at other times', async () => {
    const cache = new ParticleSimulationCache()
    const asking = user()
    const rateAt = (time: number) => ({ rate: time < 0.5 ? 0 : 100 })
    const sample = (time: number): EmitterSource => ({ params: rateAt(time), pointAt: () => point })
    cache.get('e', 'one', request({ params: rateAt(0), hasAnimatedRate: true, sample }), 0, asking)
    await settled(() => expect(particleStatus('e')).toMatchObject({ count: 50, limited: false }))
    cache.release(asking)
  })
})
