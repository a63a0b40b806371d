import { expect, it, vi } from 'vitest'
import type { RenderEngine } from '../../render/compositor/engine/render-engine.ts'
import { isCalculatingParticles, publishParticleStatus } from '../../render/content/particles/particle-statuses.ts'
import { renderUntilComplete } from './export-frames.ts'

it.each(['before', 'during'])(
  'a frame is drawn again whose sound was being analysed %s a long drawing',
  async (start) => {
    let isAnalysed = false
    const engine = { frameIncomplete: true, render: async () => {} }
    engine.render = async () => {
      engine.frameIncomplete = !isAnalysed
      isAnalysed = true
    }
    const isAnalysing = () => start === 'before' && !isAnalysed
    expect(await renderUntilComplete(engine as unknown as RenderEngine, {} as never, -1, isAnalysing)).toBe(true)
  },
)

it('no frame goes out without particles that are still being calculated', async () => {
  const engine = { frameIncomplete: true, render: vi.fn<() => Promise<void>>(async () => {}) }
  const draw = () => renderUntilComplete(engine as unknown as RenderEngine, {} as never, -1, isCalculatingParticles)
  expect(await draw()).toBe(false)
  publishParticleStatus('emitter', { state: 'calculating', progress: 0.5, count: 0, limited: false })
  const frame = draw()
  await vi.waitFor(() => expect(engine.render.mock.calls.length).toBeGreaterThan(3))
  engine.frameIncomplete = false
  publishParticleStatus('emitter', null)
  expect(await frame).toBe(true)
})
