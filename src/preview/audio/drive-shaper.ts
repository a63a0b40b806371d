import type { GraphMoment } from './graph-moments.ts'

/** How much later sound leaves a shaper that works at four times the rate, in samples. */
export const SHAPER_DELAY = 192

/** Saturates what comes from `input`. Another curve at once would click, so two shapers take turns. */
export class DriveShaper {
  readonly #sides: { shaper: WaveShaperNode; fader: GainNode }[]
  readonly #fadeSeconds: number
  #builtFor = Number.NaN
  #nextChange = -Infinity
  #heard = 1

  constructor(input: AudioNode, output: AudioNode) {
    const { context } = input
    // So long after a shaper got its first curve, its sound is whole.
    this.#fadeSeconds = (2 * SHAPER_DELAY) / context.sampleRate
    this.#sides = [0, 1].map(() => {
      // The second one has no curve, and costs nothing, until the drive changes.
      const shaper = new WaveShaperNode(context, { oversample: '4x' })
      const fader = new GainNode(context, { gain: 0 })
      input.connect(shaper).connect(fader).connect(output)
      return { shaper, fader }
    })
  }

  /** `drive` goes from 0 to 100. */
  update(drive: number, { time, run }: GraphMoment): void {
    const key = Math.round(2 * drive)
    if (key === this.#builtFor || time < this.#nextChange) return
    const isFirst = Number.isNaN(this.#builtFor)
    this.#builtFor = key
    if (!isFirst) this.#nextChange = time + 2 * this.#fadeSeconds
    run(() => this.#turnTo(distortionCurve(drive), isFirst ? null : time + this.#fadeSeconds))
  }

  dispose(): void {
    for (const { shaper, fader } of this.#sides) {
      shaper.disconnect()
      fader.disconnect()
    }
  }

  #turnTo(curve: Float32Array<ArrayBuffer>, fadeFrom: number | null) {
    const before = this.#sides[this.#heard]!.fader.gain
    this.#heard = 1 - this.#heard
    const { shaper, fader } = this.#sides[this.#heard]!
    shaper.curve = curve
    if (fadeFrom === null) fader.gain.value = 1
    else {
      const end = fadeFrom + this.#fadeSeconds
      before.setValueAtTime(1, fadeFrom).linearRampToValueAtTime(0, end)
      fader.gain.setValueAtTime(0, fadeFrom).linearRampToValueAtTime(1, end)
    }
  }
}

function distortionCurve(drive: number): Float32Array<ArrayBuffer> {
  const amount = (drive / 100) * 60
  return Float32Array.from({ length: 2048 }, (_, index) => {
    const x = (index / 2047) * 2 - 1
    return ((1 + amount) * x) / (1 + amount * Math.abs(x))
  })
}
