import type { Steps } from '../../../base/cooperative-tasks.ts'
import type { Color } from '../../../document/records/value-types.ts'
import type { ParticleSimulationResult } from '../../content/particles/particle-types.ts'

const PARTICLES_PER_STEP = 1024
/** Two sets of colour settings that agree on this one are the same. */
const PROBE: Color = { r: 0.71, g: 0.23, b: 0.47, a: 1 }

interface WorkingColors {
  settings: string
  colors: Float32Array
}

const known = new WeakMap<ParticleSimulationResult, WorkingColors>()

/** The colours in which particles were born, as colour-managed frames hold them. */
export function* workingParticleColors(
  simulation: ParticleSimulationResult,
  toWorking: (color: Color) => Color,
): Steps<Float32Array> {
  const settings = JSON.stringify(toWorking(PROBE))
  const earlier = known.get(simulation)
  if (earlier?.settings === settings) return earlier.colors
  const { count, colors: own } = simulation
  const colors = own.slice()
  for (let index = 0; index < count; index++) {
    const at = 4 * index
    const isRepeated = index > 0 && [0, 1, 2].every((channel) => own[at + channel] === own[at - 4 + channel])
    if (isRepeated) colors.copyWithin(at, at - 4, at - 1)
    else {
      const { r, g, b } = toWorking({ r: own[at]!, g: own[at + 1]!, b: own[at + 2]!, a: 1 })
      colors.set([r, g, b], at)
    }
    if (index % PARTICLES_PER_STEP === PARTICLES_PER_STEP - 1) yield
  }
  known.set(simulation, { settings, colors })
  return colors
}
