/** How far the filter reaches on each side, in samples. A longer one lets more of the highest tones through. */
const REACH = 24
/** Places between two samples at which the filter is known: the usual sample rates need no others. */
const PLACES = 3840
/** Shape of the filter's window: what it shuts out is 80 dB quieter. */
const KAISER_BETA = 8

interface Filter {
  length: number
  places: number
  /** A row for each place. */
  weights: Float32Array
}

const filters = new Map<number, Filter>()

/**
 * Fast reading needs a longer filter, which leaves out the tones that would come back as false ones. A few lengths do
 * for all speeds.
 */
function stretchOf(step: number): number {
  const speed = Math.abs(step)
  return speed <= 1 ? 1 : 2 ** (Math.ceil(8 * Math.log2(speed) - 1e-6) / 8)
}

/** How many samples before and behind those that are read at this step have a part in the result. */
export const resamplingReach = (step: number): number => Math.ceil(REACH * stretchOf(step)) + 1

/** Fills the target with what lies at a position of the source, and then every `step` samples on; it may be negative. */
export function resample(source: Float32Array, position: number, step: number, target: Float32Array): void {
  if (Math.abs(step - 1) < 1e-8) {
    // Less than a sample early or late, and otherwise as it is. Halves are always taken the same way.
    const start = Math.round(position - 1e-4)
    target.set(source.subarray(start, start + target.length))
    return
  }
  const { length, places, weights } = filterFor(stretchOf(step))
  for (let index = 0; index < target.length; index++) {
    const at = position + index * step
    const sample = Math.floor(at)
    const first = sample + 1 - length / 2
    const row = Math.round((at - sample) * places) * length
    let sum = 0
    for (let i = 0; i < length; i++) sum += source[first + i]! * weights[row + i]!
    target[index] = sum
  }
}

function filterFor(stretch: number): Filter {
  let filter = filters.get(stretch)
  if (!filter) filters.set(stretch, (filter = createFilter(stretch)))
  return filter
}

function createFilter(stretch: number): Filter {
  const half = Math.ceil(REACH * stretch)
  const length = 2 * half
  const places = Math.round(PLACES / stretch)
  const weights = new Float32Array((places + 1) * length)
  for (let place = 0; place <= places; place++) {
    const row = weights.subarray(place * length, (place + 1) * length)
    let sum = 0
    for (let i = 0; i < length; i++) {
      const distance = i + 1 - half - place / places
      row[i] = sinc(distance / stretch) * kaiser(distance / half)
      sum += row[i]!
    }
    for (let i = 0; i < length; i++) row[i]! /= sum
  }
  return { length, places, weights }
}

const sinc = (x: number) => (x === 0 ? 1 : Math.sin(Math.PI * x) / (Math.PI * x))

function kaiser(x: number): number {
  return Math.abs(x) >= 1 ? 0 : bessel(KAISER_BETA * Math.sqrt(1 - x * x)) / bessel(KAISER_BETA)
}

/** The modified Bessel function of order 0. */
function bessel(x: number): number {
  let [sum, term] = [1, 1]
  for (let k = 1; term > 1e-9 * sum; k++) {
    term *= (x / (2 * k)) ** 2
    sum += term
  }
  return sum
}
