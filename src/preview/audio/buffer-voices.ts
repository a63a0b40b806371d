import { audioChainSignature, buildAudioEffectChain, type AudioEffectChain } from './effect-chain.ts'
import type { AudioStage, AudioVoice } from './audio-voices.ts'
import { connectInOrder, createShelf } from './effect-units.ts'
import { presentMoment } from './graph-changes.ts'
import { dbToGain, smoothParamWriter, type ParamWriter } from './param-writers.ts'

const GLIDE_SECONDS = 0.03

/** Where voices meet. */
export interface VoiceGraph<Graph extends BaseAudioContext = AudioContext> {
  graph: Graph
  limiter: AudioNode
}

/** Shelves, volume and effects of one voice, whatever plays it. */
export class VoiceStrip {
  readonly #host: VoiceGraph<BaseAudioContext>
  #write: ParamWriter
  readonly #bass: BiquadFilterNode
  readonly #treble: BiquadFilterNode
  readonly #gain: GainNode
  #effects: AudioEffectChain | null = null

  constructor(host: VoiceGraph<BaseAudioContext>, source: AudioNode) {
    this.#host = host
    this.#write = smoothParamWriter(host.graph, GLIDE_SECONDS)
    this.#bass = createShelf(host.graph, 'lowshelf')
    this.#treble = createShelf(host.graph, 'highshelf')
    // Silent until it is told how loud it is.
    this.#gain = new GainNode(host.graph, { gain: 0 })
    connectInOrder(source, this.#bass, this.#treble, this.#gain, host.limiter)
  }

  update({ volumeDb, bassDb, trebleDb, audioStages }: AudioVoice): void {
    this.#write(this.#bass.gain, bassDb)
    this.#write(this.#treble.gain, trebleDb)
    this.#updateEffects(audioStages)
    this.#write(this.#gain.gain, dbToGain(volumeDb))
  }

  /** After a pause: the next values are set at once, and don't glide from those of another time. */
  restart(): void {
    this.#write = smoothParamWriter(this.#host.graph, GLIDE_SECONDS)
  }

  dispose(): void {
    this.#gain.disconnect()
    this.#effects?.dispose()
  }

  #updateEffects(stages: readonly AudioStage[]) {
    const { graph, limiter } = this.#host
    if (this.#effects && (stages.length === 0 || this.#effects.signature !== audioChainSignature(stages, graph))) {
      this.#effects.dispose()
      this.#effects = null
      this.#reconnect(limiter)
    }
    if (stages.length > 0 && !this.#effects) {
      this.#effects = buildAudioEffectChain(graph, stages)
      if (this.#effects) {
        this.#effects.output.connect(limiter)
        this.#reconnect(this.#effects.input)
      }
    }
    this.#effects?.update(stages, this.#write, presentMoment(graph))
  }

  #reconnect(next: AudioNode) {
    this.#gain.disconnect()
    this.#gain.connect(next)
  }
}

interface BufferVoice {
  source: AudioBufferSourceNode
  strip: VoiceStrip
  url: string
  rate: number
  /** Where in the medium the voice was at a time of the graph. */
  mediaTime: number
  graphTime: number
  lastMediaTime: number
}

/** Voices that play decoded sound, forwards or (from reversed buffers) backwards. */
export class BufferVoices {
  readonly #host: VoiceGraph
  readonly #direction: 1 | -1
  readonly #voices = new Map<string, BufferVoice>()

  constructor(host: VoiceGraph, direction: 1 | -1) {
    this.#host = host
    this.#direction = direction
  }

  /** Keeps the voice where the timeline is; beyond the medium's ends it is silent. */
  sync(voice: AudioVoice, buffer: AudioBuffer, speed: number, tolerance: number): void {
    const offset = this.#direction === 1 ? voice.mediaTime : buffer.duration - voice.mediaTime
    if (offset < 0 || offset >= buffer.duration) return this.stop(voice.key)
    const now = this.#host.graph.currentTime
    const rate = Math.min(16, speed)
    if (this.#hasLostItsPlace(voice, now, tolerance * Math.max(1, speed))) this.stop(voice.key)
    const playing = this.#voices.get(voice.key) ?? this.#start(voice, buffer, offset, rate)
    if (Math.abs(playing.rate - rate) > 0.001) {
      playing.mediaTime += this.#direction * (now - playing.graphTime) * playing.rate
      playing.graphTime = now
      playing.rate = rate
      playing.source.playbackRate.setTargetAtTime(rate, now, GLIDE_SECONDS)
    }
    playing.lastMediaTime = voice.mediaTime
    playing.strip.update(voice)
  }

  /** Those that aren't heard any more. */
  stopExcept(heard: ReadonlySet<string>): void {
    for (const key of [...this.#voices.keys()]) if (!heard.has(key)) this.stop(key)
  }

  stop(key: string): void {
    const voice = this.#voices.get(key)
    if (!voice) return
    this.#voices.delete(key)
    voice.source.stop()
    voice.source.disconnect()
    voice.strip.dispose()
  }

  #hasLostItsPlace({ key, url, mediaTime }: AudioVoice, now: number, tolerance: number): boolean {
    const playing = this.#voices.get(key)
    if (!playing) return false
    const expected = playing.mediaTime + this.#direction * (now - playing.graphTime) * playing.rate
    const hasTurned = this.#direction * (mediaTime - playing.lastMediaTime) < -0.0001
    return playing.url !== url || hasTurned || Math.abs(expected - mediaTime) > tolerance
  }

  #start({ key, url, mediaTime }: AudioVoice, buffer: AudioBuffer, offset: number, rate: number): BufferVoice {
    const { graph } = this.#host
    const source = new AudioBufferSourceNode(graph, { buffer, playbackRate: rate })
    const strip = new VoiceStrip(this.#host, source)
    source.start(0, offset)
    const voice = { source, strip, url, rate, mediaTime, graphTime: graph.currentTime, lastMediaTime: mediaTime }
    this.#voices.set(key, voice)
    return voice
  }
}
