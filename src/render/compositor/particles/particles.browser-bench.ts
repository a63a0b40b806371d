import { bench, describe } from 'vitest'
import { runStepsSync } from '../../../base/cooperative-tasks.ts'
import type { EvaluatedParams } from '../../../document/records/evaluated-types.ts'
import { ParticleInstances, type ParticlePicture } from '../../content/particles/particle-instances.ts'
import type { EmitterSource } from '../../content/particles/particle-types.ts'
import { simulateParticles } from '../../content/particles/simulation.ts'
import { flushGpuWork } from '../../gpu/gpu-work.ts'
import { ProgramCache } from '../../gpu/program-cache.ts'
import { passBench } from '../../testing/pass-bench.ts'
import { ParticleRenderer } from './particle-renderer.ts'

const WIDTH = 1920
const HEIGHT = 1080

function crowd(): ParticlePicture {
  const params: EvaluatedParams = { burst: 100_000, rate: 0, quality: 0, speed: 300, spread: 360, lifetime: 60 }
  const color = { r: 1, g: 0.5, b: 0.2, a: 1 }
  const pointAt = (u: number) => ({ x: WIDTH * u, y: HEIGHT / 2, tx: 1, ty: 0, color })
  const sample = (): EmitterSource => ({ params, pointAt })
  const timing = { fps: 30, duration: 2, inPoint: 0, outPoint: 2, width: WIDTH, height: HEIGHT }
  const simulation = runStepsSync(simulateParticles({ ...timing, params, sample }))
  const { colors } = simulation.records
  return {
    simulation,
    time: 1.01,
    params,
    colors,
    matrix: [1, 0, 0, 1, 0, 0],
    width: WIDTH,
    height: HEIGHT,
    sprites: [],
  }
}

describe('a frame of 100,000 particles', () => {
  const { gl, target } = passBench()
  const picture = crowd()
  const instances = new ParticleInstances()
  const renderer = new ParticleRenderer(gl, new ProgramCache(gl))
  const output = target(WIDTH, HEIGHT, 'rgba16f')
  bench('on the processor', () => instances.fill(picture))
  bench('drawn', () => {
    runStepsSync(renderer.draw(output, picture))
    flushGpuWork(gl)
  })
})
