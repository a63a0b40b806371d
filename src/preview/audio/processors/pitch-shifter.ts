const BUFFER_SIZE = 32_768
const MASK = BUFFER_SIZE - 1
/** How many samples two places are compared by, and how far apart these are. */
const COMPARED = 640
const STRIDE = 4

export interface PitchShifterOptions {
  /** How far the output may fall behind, in samples. */
  reach?: number
  /** In how many samples a jump looks for its place. Lower tones need more. */
  search?: number
  /** Keeps high tones as loud as they are. */
  isSmooth?: boolean
}

/**
 * Shifts the pitch and keeps the length: the sound is read at another speed than it is written. What is read comes too
 * close or falls behind, and then jumps to a place where the wave goes on alike.
 */
export class PitchShifter {
  readonly #reach: number
  readonly #search: number
  readonly #isSmooth: boolean
  readonly #buffers: Float32Array[] = []
  #writeIndex = 0
  /** How far behind the newest sample the sound is read. */
  #distance = 0
  /** The same of the place that is faded out. */
  #oldDistance = 0
  /** Samples that a jump fades for, and how many of them are left. */
  #fade = 1
  #fadeLeft = 0

  constructor({ reach = 2048, search = 512, isSmooth = false }: PitchShifterOptions = {}) {
    this.#reach = reach
    this.#search = search
    this.#isSmooth = isSmooth
  }

  /** One block. All channels are read at the same place, so that the stereo image stays. */
  process(input: readonly Float32Array[], output: readonly Float32Array[], ratio: number): void {
    const channels = Math.min(input.length, output.length)
    while (this.#buffers.length < channels) this.#buffers.push(new Float32Array(BUFFER_SIZE))
    for (let i = 0; i < (output[0]?.length ?? 0); i++) {
      for (let channel = 0; channel < channels; channel++) {
        this.#buffers[channel]![this.#writeIndex] = input[channel]![i]!
      }
      if (ratio !== 1) this.#keepWithinReach(ratio)
      const old = this.#fadeLeft / this.#fade
      for (let channel = 0; channel < channels; channel++) {
        output[channel]![i] = ratio === 1 ? input[channel]![i]! : this.#read(this.#buffers[channel]!, old)
      }
      this.#distance += 1 - ratio
      this.#oldDistance += 1 - ratio
      if (this.#fadeLeft > 0) this.#fadeLeft--
      this.#writeIndex = (this.#writeIndex + 1) & MASK
    }
    // A shift that begins later goes on from what passes now.
    if (ratio === 1) this.#distance = this.#fadeLeft = 0
  }

  #read(buffer: Float32Array, old: number): number {
    const sample = this.#readBehind(buffer, this.#distance)
    return old > 0 ? sample + (this.#readBehind(buffer, this.#oldDistance) - sample) * old : sample
  }

  #readBehind(buffer: Float32Array, distance: number): number {
    const position = this.#writeIndex - Math.max(1, distance)
    const index = Math.floor(position)
    const part = position - index
    const [a, b] = [buffer[index & MASK]!, buffer[(index + 1) & MASK]!]
    if (!this.#isSmooth) return a + (b - a) * part
    const [before, after] = [buffer[(index - 1) & MASK]!, buffer[(index + 2) & MASK]!]
    const curve = 2 * before - 5 * a + 4 * b - after + (3 * (a - b) + after - before) * part
    return a + ((b - before + curve * part) * part) / 2
  }

  #keepWithinReach(ratio: number) {
    if (this.#fadeLeft > 0) return
    const drift = Math.abs(1 - ratio)
    const fade = Math.ceil(Math.min(512, this.#reach / 4 / drift))
    const isTooClose = ratio > 1 && this.#distance <= fade * drift
    if (!isTooClose && this.#distance < this.#reach) return
    this.#oldDistance = this.#distance
    this.#distance = this.#alikeDistance(isTooClose ? this.#reach - this.#search : 0)
    this.#fade = this.#fadeLeft = fade
  }

  /** Where the sound is most like that which is read now. */
  #alikeDistance(from: number): number {
    const part = this.#oldDistance % 1
    let [best, bestLikeness] = [from, -Infinity]
    for (let distance = from; distance <= from + this.#search; distance += STRIDE) {
      const likeness = this.#likeness(distance)
      if (likeness > bestLikeness) [best, bestLikeness] = [distance, likeness]
    }
    return best + part
  }

  #likeness(distance: number): number {
    const here = this.#writeIndex - Math.floor(this.#oldDistance)
    const there = this.#writeIndex - distance
    let [product, energy] = [0, 1e-9]
    for (const buffer of this.#buffers) {
      for (let back = 0; back < COMPARED; back += STRIDE) {
        const sample = buffer[(there - back) & MASK]!
        product += sample * buffer[(here - back) & MASK]!
        energy += sample * sample
      }
    }
    return product / Math.sqrt(energy)
  }
}
