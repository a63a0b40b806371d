import { bench, describe } from 'vitest'
import { runStepsSync } from '../../../base/cooperative-tasks.ts'
import type { EvaluatedParams } from '../../../document/records/evaluated-types.ts'
import type { EmitterSource, ParticleSimulationRequest } from './particle-types.ts'
import { simulateParticles } from './simulation.ts'

const white = { r: 1, g: 1, b: 1, a: 1 }

/** 100,000 particles at once, for a second. */
function crowd(changes: EvaluatedParams): ParticleSimulationRequest {
  const params: EvaluatedParams = { rate: 50_000, lifetime: 60, lifeVariation: 0, spread: 360, speed: 300, ...changes }
  const all = { burst: 100_000, maxParticles: 100_000, quality: 0, ...params, rate: 0 }
  const sample = (): EmitterSource => ({
    params: all,
    pointAt: (u) => ({ x: 1920 * u, y: 540, tx: 1, ty: 0, nx: 0, ny: -1, color: white }),
  })
  return { fps: 30, duration: 1, width: 1920, height: 1080, inPoint: 0, outPoint: 1, params: all, sample }
}

describe('30 frames of 100,000 particles', () => {
  const run = (changes: EvaluatedParams) => () => void runStepsSync(simulateParticles(crowd(changes)))
  const once = { iterations: 3, warmupIterations: 1, time: 0, warmupTime: 0 }
  bench('that fall', run({}), once)
  bench('in turbulence', run({ turbulence: 300 }), once)
  bench('in a fluid', run({ turbulence: 300, fluidTurbulence: 1 }), once)
  bench('that collide with each other', run({ selfCollision: 1, size: 3 }), once)
})
