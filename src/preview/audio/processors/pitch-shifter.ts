const BUFFER_SIZE = 32_768
const MASK = BUFFER_SIZE - 1

/** Shifts the pitch and keeps the length: overlapping grains are read at another speed than they are written. */
export class PitchShifter {
  readonly #grain: number
  readonly #taps: number
  readonly #buffers: Float32Array[] = []
  #writeIndex = 0
  #phase = 0

  constructor(grain = 2048, taps = 2) {
    this.#grain = grain
    this.#taps = taps
  }

  /** One block. All channels keep the same phase, so that the stereo image stays. */
  process(input: readonly Float32Array[], output: readonly Float32Array[], ratio: number): void {
    const start = { index: this.#writeIndex, phase: this.#phase }
    for (let channel = 0; channel < Math.min(input.length, output.length); channel++) {
      this.#writeIndex = start.index
      this.#phase = start.phase
      const buffer = (this.#buffers[channel] ??= new Float32Array(BUFFER_SIZE))
      if (ratio === 1) this.#pass(buffer, input[channel]!, output[channel]!)
      else this.#shift(buffer, input[channel]!, output[channel]!, ratio)
    }
  }

  /** The grains of a shift that begins later are read from what passes now. */
  #pass(buffer: Float32Array, input: Float32Array, output: Float32Array) {
    output.set(input)
    for (const sample of input) {
      buffer[this.#writeIndex] = sample
      this.#writeIndex = (this.#writeIndex + 1) & MASK
    }
  }

  #shift(buffer: Float32Array, input: Float32Array, output: Float32Array, ratio: number) {
    const step = (1 - ratio) / this.#grain
    for (let i = 0; i < output.length; i++) {
      buffer[this.#writeIndex] = input[i]!
      let sum = 0
      for (let tap = 0; tap < this.#taps; tap++) {
        const phase = (this.#phase + tap / this.#taps) % 1
        const weight = 0.5 - 0.5 * Math.cos(2 * Math.PI * phase)
        if (weight > 0) sum += weight * this.#readBehind(buffer, phase * this.#grain)
      }
      output[i] = (sum * 2) / this.#taps
      this.#phase = (((this.#phase + step) % 1) + 1) % 1
      this.#writeIndex = (this.#writeIndex + 1) & MASK
    }
  }

  #readBehind(buffer: Float32Array, distance: number): number {
    const position = this.#writeIndex - distance
    const index = Math.floor(position)
    const part = position - index
    return buffer[index & MASK]! * (1 - part) + buffer[(index + 1) & MASK]! * part
  }
}
