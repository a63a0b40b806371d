import { latticeHash, latticeWeight, modifierSeed, smoothNoise } from '../document/evaluation/modifiers/smooth-noise.ts'
import { isColor } from '../document/records/value-predicates.ts'
import type { FormulaSite } from './formula-site.ts'
import {
  type FormulaArray,
  type FormulaValue,
  isFormulaArray,
  isFormulaTruthy,
  toFormulaInteger,
  toFormulaNumber,
  toFormulaNumbers,
  unwrapHostValue,
} from './formula-values.ts'

const RANDOM_SALT = 7
/** Of random numbers, so that neighbouring frames have nothing in common. */
const FRAME_STRIDE = 1013
const SEED_FACTOR = 0x9e3779b1

interface Wave {
  frequency: number
  amplitude: number
  octaves: number
  multiplier: number
  time: number
}

function waveAt({ frequency, amplitude, octaves, multiplier, time }: Wave, id: string, salt: number): number {
  let sum = 0
  let weight = 1
  for (let octave = 0; octave < octaves; octave++) {
    const x = time * frequency * 2 ** octave + 31.7 * octave
    sum += weight * smoothNoise(x, modifierSeed(id, salt + octave))
    weight *= multiplier
  }
  return amplitude * sum
}

/** `value`, shaken. The alpha of a colour stays as it is. */
export function formulaWiggle(site: FormulaSite, value: FormulaValue, args: FormulaArray, salt: number): FormulaValue {
  const [frequency = 1, amplitude = 0, octaves = 1, multiplier = 0.5, time = site.t] = args
  const wave = {
    frequency: toFormulaNumber(frequency, 'frequency'),
    amplitude: toFormulaNumber(amplitude, 'amplitude'),
    octaves: Math.max(1, Math.min(8, Math.round(toFormulaNumber(octaves)))),
    multiplier: toFormulaNumber(multiplier),
    time: toFormulaNumber(time, 'time'),
  }
  const { id } = site.modifier
  const plain = unwrapHostValue(value)
  if (!isFormulaArray(plain)) return toFormulaNumber(plain) + waveAt(wave, id, salt)
  const kept = isColor(site.localValue) ? 3 : -1
  return toFormulaNumbers(plain).map((number, index) =>
    index === kept ? number : number + waveAt(wave, id, salt + 13 * index),
  )
}

function draw({ random, t, fps, modifier }: FormulaSite): number {
  const frame = random.isTimeless ? 0 : Math.round(t * fps)
  random.seed ??= modifierSeed(modifier.id, RANDOM_SALT)
  random.draws++
  return (latticeHash(FRAME_STRIDE * frame + random.draws, random.seed) + 1) / 2
}

/** From 0, or the first of two limits, up to the last; arrays give one number for each item. */
export function randomValue(site: FormulaSite, args: FormulaArray): FormulaValue {
  if (args.length === 0) return draw(site)
  const [min, max] = args.length === 1 ? [0, unwrapHostValue(args[0])] : args.map(unwrapHostValue)
  if (!isFormulaArray(min) && !isFormulaArray(max)) {
    const start = toFormulaNumber(min)
    return start + (toFormulaNumber(max) - start) * draw(site)
  }
  const starts = args.length === 1 ? [] : toFormulaNumbers(min)
  const ends = toFormulaNumbers(max)
  return Array.from({ length: Math.max(starts.length, ends.length) }, (_, index) => {
    const start = starts[index] ?? 0
    return start + ((ends[index] ?? 0) - start) * draw(site)
  })
}

/** For the rest of the run. */
export function seedRandom({ random }: FormulaSite, [seed, isTimeless]: FormulaArray): undefined {
  random.seed = Math.imul(toFormulaInteger(seed, 'seed'), SEED_FACTOR)
  random.isTimeless = isFormulaTruthy(isTimeless)
  random.draws = 0
}

/** Between the whole numbers on both sides of it, as smoothly as noise goes from one to the next. */
function betweenRows(place: number, rowAt: (row: number) => number): number {
  const row = Math.floor(place)
  const share = latticeWeight(place - row)
  const value = rowAt(row)
  return share === 0 ? value : value + share * (rowAt(row + 1) - value)
}

/** The same landscape everywhere, over up to three dimensions. Each whole row and layer of it is noise of its own. */
export function noiseAt(place: FormulaValue): number {
  const [a = 0, b = 0, c = 0] = toFormulaNumbers(place)
  const noise = betweenRows(c, (layer) => betweenRows(b, (row) => smoothNoise(a + 57.31 * row + 113.7 * layer, 0)))
  // The sum turns -0 into 0.
  return Math.max(-1, Math.min(1, noise)) + 0
}
