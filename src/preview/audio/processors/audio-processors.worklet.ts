import { Bitcrusher } from './bitcrusher.ts'
import { fanOutChannels } from './fan-out.ts'
import { PitchShifter, type PitchShifterOptions } from './pitch-shifter.ts'

type Parameters = Record<string, Float32Array>

/** Browsers run a processor for good, also without its node, until it says that it has ended. */
class EndingProcessor extends AudioWorkletProcessor {
  protected isNeeded = true

  constructor() {
    super()
    this.port.onmessage = () => (this.isNeeded = false)
  }
}

class PitchProcessor extends EndingProcessor {
  readonly #shifter: PitchShifter

  static get parameterDescriptors() {
    return [{ name: 'ratio', defaultValue: 1, minValue: 0.25, maxValue: 4, automationRate: 'k-rate' }]
  }

  constructor({ processorOptions }: { processorOptions?: PitchShifterOptions } = {}) {
    super()
    this.#shifter = new PitchShifter(processorOptions)
  }

  process([input = []]: Float32Array[][], [output = []]: Float32Array[][], { ratio }: Parameters): boolean {
    if (input.length > 0) {
      this.#shifter.process(input, output, ratio![0]!)
      fanOutChannels(output, input.length)
    }
    return this.isNeeded
  }
}

class BitcrusherProcessor extends EndingProcessor {
  readonly #crusher = new Bitcrusher()

  static get parameterDescriptors() {
    return [
      { name: 'bits', defaultValue: 8, minValue: 1, maxValue: 16, automationRate: 'k-rate' },
      { name: 'reduction', defaultValue: 4, minValue: 1, maxValue: 50, automationRate: 'k-rate' },
      { name: 'mix', defaultValue: 1, minValue: 0, maxValue: 1, automationRate: 'k-rate' },
    ]
  }

  process([input = []]: Float32Array[][], [output = []]: Float32Array[][], parameters: Parameters): boolean {
    if (input.length > 0) {
      const [bits, reduction, mix] = ['bits', 'reduction', 'mix'].map((name) => parameters[name]![0]!)
      this.#crusher.process(input, output, { bits: bits!, reduction: reduction!, mix: mix! })
      fanOutChannels(output, input.length)
    }
    return this.isNeeded
  }
}

registerProcessor('zel-pitch-processor', PitchProcessor)
registerProcessor('zel-bitcrusher-processor', BitcrusherProcessor)
