import { clamp } from '../../base/clamp.ts'
import { seededRandom } from '../../render/content/particles/seeded-random.ts'
import type { GraphMoment } from './graph-moments.ts'

interface RoomSettings {
  roomSize: number
  decay: number
  damping: number
}

const IMPULSE_SEED = 1
/** Each room is a convolution of its own while it rings, so rooms follow each other no faster than this allows. */
const MOST_RINGING = 8

/** Rings with what comes from `input`. When its settings change, what rang before dies away as it would have. */
export class ReverbRoom {
  readonly #input: AudioNode
  readonly #output: AudioNode
  #open: { convolver: ConvolverNode; seconds: number } | null = null
  #closed: { convolver: ConvolverNode; silentFrom: number }[] = []
  #builtFor = ''
  #nextChange = 0

  constructor(input: AudioNode, output: AudioNode) {
    this.#input = input
    this.#output = output
  }

  update(settings: RoomSettings, { time, run }: GraphMoment): void {
    const { roomSize, decay, damping } = settings
    const key = `${Math.round(roomSize)}|${Math.round(100 * decay)}|${Math.round(damping)}`
    if (key === this.#builtFor || time < this.#nextChange) return
    this.#builtFor = key
    this.#nextChange = time + ringingSeconds(settings) / MOST_RINGING
    run(() => this.#enter(settings, time))
  }

  dispose(): void {
    this.#open?.convolver.disconnect()
    for (const { convolver } of this.#closed) convolver.disconnect()
  }

  #enter(settings: RoomSettings, time: number) {
    for (const { convolver, silentFrom } of this.#closed) if (silentFrom <= time) convolver.disconnect()
    this.#closed = this.#closed.filter(({ silentFrom }) => silentFrom > time)
    const { context } = this.#input
    const convolver = new ConvolverNode(context, { buffer: createImpulse(context, settings) })
    if (this.#open) {
      this.#input.disconnect(this.#open.convolver)
      this.#closed.push({ convolver: this.#open.convolver, silentFrom: time + this.#open.seconds })
    }
    this.#input.connect(convolver).connect(this.#output)
    this.#open = { convolver, seconds: ringingSeconds(settings) }
  }
}

const ringingSeconds = ({ roomSize, decay }: RoomSettings) => clamp(decay * (0.4 + (roomSize / 100) * 1.6), 0.02, 12)

/** Noise that dies away, the darker the more it is damped. It is the same noise in the preview and in every render. */
function createImpulse(graph: BaseAudioContext, settings: RoomSettings): AudioBuffer {
  const length = Math.max(1, Math.floor(graph.sampleRate * ringingSeconds(settings)))
  const impulse = graph.createBuffer(2, length, graph.sampleRate)
  const dark = clamp(settings.damping / 100, 0, 1)
  const openness = 1 - 0.995 * dark ** 0.35
  for (let channel = 0; channel < 2; channel++) {
    const samples = impulse.getChannelData(channel)
    const random = seededRandom(IMPULSE_SEED + channel)
    for (let i = 0, value = 0; i < length; i++) {
      value += openness * (random() * 2 - 1 - value)
      samples[i] = value * (1 - i / length) ** (2 + 2 * (1 - dark))
    }
  }
  return impulse
}
