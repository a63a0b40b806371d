import type { Steps } from '../../../base/cooperative-tasks.ts'
import type { Color } from '../../../document/records/value-types.ts'
import type { ParticleStretch } from '../../content/particles/particle-types.ts'

const PARTICLES_PER_STEP = 1024
/** Two sets of colour settings that agree on this one are the same. */
const PROBE: Color = { r: 0.71, g: 0.23, b: 0.47, a: 1 }

interface WorkingColors {
  settings: string
  colors: Float32Array
  /** How many are converted. */
  count: number
}

const known = new WeakMap<ParticleStretch, WorkingColors>()

/** The colours in which particles were born, as colour-managed frames hold them. */
export function* workingParticleColors(
  simulation: ParticleStretch,
  toWorking: (color: Color) => Color,
): Steps<Float32Array> {
  const settings = JSON.stringify(toWorking(PROBE))
  const { count, records } = simulation
  const own = records.colors
  let converted = known.get(simulation)
  if (converted?.settings !== settings) {
    known.set(simulation, (converted = { settings, colors: own.slice(), count: 0 }))
  }
  const { colors } = converted
  for (let index = converted.count; index < count; index++) {
    const at = 4 * index
    colors[at + 3] = own[at + 3]!
    const isRepeated = index > 0 && [0, 1, 2].every((channel) => own[at + channel] === own[at - 4 + channel])
    if (isRepeated) colors.copyWithin(at, at - 4, at - 1)
    else {
      const { r, g, b } = toWorking({ r: own[at]!, g: own[at + 1]!, b: own[at + 2]!, a: 1 })
      colors.set([r, g, b], at)
    }
    if (index % PARTICLES_PER_STEP === PARTICLES_PER_STEP - 1) yield
  }
  converted.count = Math.max(converted.count, count)
  return colors
}
