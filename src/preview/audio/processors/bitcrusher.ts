interface CrushSettings {
  bits: number
  /** Every so many samples one is heard. */
  reduction: number
  /** 0 to 1. */
  mix: number
}

/** Fewer bits and fewer samples. */
export class Bitcrusher {
  readonly #channels: { held: number; countdown: number }[] = []

  process(input: readonly Float32Array[], output: readonly Float32Array[], settings: CrushSettings): void {
    const levels = 2 ** (Math.max(1, Math.round(settings.bits)) - 1)
    const reduction = Math.max(1, Math.round(settings.reduction))
    output.forEach((channel, index) => {
      const source = input[index]
      if (!source) return
      const state = (this.#channels[index] ??= { held: 0, countdown: 0 })
      for (let i = 0; i < channel.length; i++) {
        const x = source[i]!
        if (state.countdown <= 0) {
          state.held = Math.round(x * levels) / levels
          state.countdown = reduction
        }
        state.countdown--
        channel[i] = x + (state.held - x) * settings.mix
      }
    })
  }
}
