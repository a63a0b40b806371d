import { expect, it, vi } from 'vitest'
import type { RenderEngine } from '../../render/compositor/engine/render-engine.ts'
import { isCalculatingParticles, publishParticleStatus } from '../../render/content/particles/particle-statuses.ts'
import { renderUntilComplete } from './export-frames.ts'

it('a frame that was drawn just before its sound was analysed is drawn again', async () => {
  let isCalculating = true
  const engine = { frameIncomplete: true, render: async () => {} }
  engine.render = async () => {
    engine.frameIncomplete = isCalculating
    isCalculating = false
  }
  expect(await renderUntilComplete(engine as unknown as RenderEngine, {} as never, 0, () => isCalculating)).toBe(true)
})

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
